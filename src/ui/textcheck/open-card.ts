import { Store } from '../kit/store';
import type { TextChecker } from './text-checker';
import type { WritingCheckItem } from './writing-check-items';

export interface OpenFinding {
  checker: TextChecker;
  item: WritingCheckItem;
  /** True if the writer has stepped to the finding, which selects its words. Enter then applies a suggestion. */
  isSelected: boolean;
}

/** The finding whose card is open on the page. */
export const openCard = new Store<OpenFinding | null>(null);
