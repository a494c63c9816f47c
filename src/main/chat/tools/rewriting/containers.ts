import type { DocumentNode } from '#shared/documents/index';
import { type Containers, LISTS } from './blocks';
import { STANZAS } from './stanzas';

/** The containers that Markdown shows. In plain words, a model does not see any. */
export const MARKDOWN_CONTAINERS = [...LISTS, 'listItem', 'blockquote'];

/** The containers that a text should have. */
export interface WantedContainers {
  /** Their types, from the outside. The list item of its own that each text in a list gets is left out. */
  types: string[];
  /** Those that it had. */
  own: Containers;
  /** The types that the model sees. The text has no others of them than these, and new ones where they are missing. */
  exact: string[];
}

/**
 * Finds the containers of a text that comes to a place between two others. It enters those that go on around this place. Of
 * those that end or begin there, it takes the ones that it had. If it had others, it joins the same ones as the text above.
 * When no text has stayed in a container, this comes along. `occupied` has all others.
 */
export function findContainers(
  { types, own, exact }: WantedContainers,
  above: Containers,
  below: Containers,
  occupied: ReadonlySet<DocumentNode>,
): Containers {
  const found: DocumentNode[] = [];
  const wanted = [...types];
  for (const [depth, container] of above.entries()) {
    const isWanted = container.type === wanted[0];
    if (container !== below[depth] || (!isWanted && exact.includes(container.type))) break;
    found.push(container);
    if (isWanted) wanted.shift();
  }
  const isInList = () => LISTS.includes(found.at(-1)?.type ?? '');
  for (const type of wanted) {
    if (found.at(-1)?.type === STANZAS || isInList() !== (type === 'listItem')) continue;
    const [ending, beginning] = [above, below].map((containers) => {
      const isBeside = found.every((container, depth) => container === containers[depth]);
      return isBeside && containers[found.length]?.type === type ? containers[found.length] : undefined;
    });
    const container =
      [ending, beginning].find((one) => one && own.includes(one)) ??
      own.findLast((one) => one.type === type && !occupied.has(one)) ??
      ending ??
      (exact.includes(type) ? (beginning ?? { type }) : undefined);
    if (container) found.push(container);
  }
  return isInList() ? [...found, { type: 'listItem' }] : found;
}
