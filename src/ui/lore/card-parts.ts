import { useStore } from 'react-admin';

/** The parts of a card below the name, which the writer can hide. */
export const cardParts = ['description', 'details', 'tags'] as const;
type CardPart = (typeof cardParts)[number];

/** The hidden parts, which are the same in every list of entries and are remembered. */
export function useCardParts() {
  const [hidden, setHidden] = useStore<CardPart[]>('hiddenOnLoreCards', []);
  const toggle = (part: CardPart) =>
    setHidden(hidden.includes(part) ? hidden.filter((other) => other !== part) : [...hidden, part]);
  return { hidden, toggle };
}
