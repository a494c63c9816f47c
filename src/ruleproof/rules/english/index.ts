import type { Rule } from '../rule';
import { apostrophes, dashes, measures, paragraphs, quotes, spacing } from '../typography';
import { commas } from './commas';
import { compoundHyphens } from './compound-hyphens';
import { confusions } from './confusions';
import { dialogue } from './dialogue';
import { grammar } from './grammar';
import { hyphens } from './hyphens';
import { soundAlike } from './sound-alikes';
import { style } from './style';

/** If two rules mark the same words, the writer sees only the finding of the first. */
export const englishRules: Rule[] = [
  ...confusions,
  soundAlike,
  ...grammar,
  ...dialogue,
  ...commas,
  ...hyphens,
  ...compoundHyphens,
  ...style,
  ...quotes,
  ...apostrophes,
  ...dashes,
  ...spacing,
  ...paragraphs,
  ...measures,
];
