import type { DocumentNode } from '#shared/documents/index';
import { type Containers, type Gap, joinLines, type Line } from './blocks';
import { findContainers, MARKDOWN_CONTAINERS, type WantedContainers } from './containers';
import { diffRuns } from './diff-runs';
import { addGaps } from './gaps';
import { STANZAS } from './stanzas';

/** A text of the new document. */
export interface NewText {
  block: DocumentNode;
  /** The number of the stored text that it continues or in whose place it stands. Text that was only added has none. */
  number: number | undefined;
  /** Whether it continues that text, in the same lists and quotes if the model sees these. */
  isSame: boolean;
  /** The types of the lists and quotes around it that the model has written, if it sees them. */
  lists: string[] | undefined;
  /** The list for added text with a bullet or a number that does not stand behind another item. */
  newList: string | undefined;
}

/** Builds the blocks of the new document. Texts that have kept their order keep their containers. */
export function arrange(texts: Line[], gaps: Gap[], newTexts: NewText[]): DocumentNode[] {
  const runs = diffRuns<number, NewText>([...texts.keys()], newTexts, (text) =>
    typeof text === 'number' ? String(text) : text.isSame ? String(text.number) : '',
  );
  const containersOf = (number = -1) => texts[number]?.containers ?? [];
  const occupied = new Set(
    runs.flatMap(({ isSame, before }) => (isSame ? before.flatMap(containersOf) : [])),
  );
  const lines: Line[] = [];
  for (const [at, { isSame, after }] of runs.entries()) {
    const below = containersOf(runs[at + 1]?.before[0]);
    for (const text of after) {
      const above = lines.at(-1)?.containers ?? [];
      const containers = isSame
        ? containersOf(text.number)
        : findContainers(findWanted(text, containersOf(text.number), above), above, below, occupied);
      for (const container of containers) occupied.add(container);
      lines.push({ block: text.block, containers });
    }
  }
  return joinLines(addGaps(lines, numbersOf(newTexts), gaps));
}

/** The number of the stored text to which each new one belongs. Added text belongs to the one above it. */
function numbersOf(newTexts: NewText[]): number[] {
  let last = newTexts.find(({ number }) => number !== undefined)?.number ?? 0;
  return newTexts.map(({ number = last }) => {
    last = number;
    return number;
  });
}

/** The containers that a text should have in a new place. */
function findWanted(
  { number, lists, newList }: NewText,
  stored: Containers,
  above: Containers,
): WantedContainers {
  const isAdded = number === undefined;
  const own = isAdded ? above : stored;
  const types = own.map(({ type }) => type);
  if (lists) {
    const unseen = types.filter((type) => !MARKDOWN_CONTAINERS.includes(type));
    return { types: [...unseen, ...lists], own, exact: MARKDOWN_CONTAINERS };
  }
  // Text that is added behind a list item becomes another one, but behind a quote or a poem it stands outside.
  const ended = isAdded ? ['listItem', 'blockquote', STANZAS] : ['listItem'];
  const kept = types.slice(0, types.findLastIndex((type) => !ended.includes(type)) + 1);
  const newLists = newList ? [newList] : [];
  return { types: [...kept, ...newLists], own, exact: newLists };
}
