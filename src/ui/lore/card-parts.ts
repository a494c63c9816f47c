import { useStore } from 'react-admin';

/** What a card of the codex shows below the name, as long as the writer wants to see it. */
export const cardParts = ['description', 'details', 'tags'] as const;
type CardPart = (typeof cardParts)[number];

/** The same for every list of entries on the page, and after the next start. */
export function useCardParts() {
  const [hidden, setHidden] = useStore<CardPart[]>('hiddenOnLoreCards', []);
  const toggle = (part: CardPart) =>
    setHidden(hidden.includes(part) ? hidden.filter((other) => other !== part) : [...hidden, part]);
  return { hidden, toggle };
}
