import { useTranslate } from 'react-admin';
import type { PartKind } from '#shared/scene-labels';

/** "Chapter 3": the number by which headings, cards and outline call a part of the novel, in the page's language. */
export function usePartName() {
  const translate = useTranslate();
  return (kind: PartKind, number: number | string) => translate(`novels.parts.${kind}`, { number });
}
