import type { DocumentNode } from '#shared/documents/index';
import { type Containers, LISTS } from './blocks';
import { STANZAS } from './stanzas';

/** The containers that Markdown shows. In plain words, a model does not see any. */
export const SHOWN = [...LISTS, 'listItem', 'blockquote'];

/** The containers that a text should have. */
export interface Wish {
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
  { types, own, exact }: Wish,
  above: Containers,
  below: Containers,
  occupied: ReadonlySet<DocumentNode>,
): Containers {
  const found: DocumentNode[] = [];
  const nextIn = (containers: Containers) =>
    found.every((container, depth) => container === containers[depth]) ? containers[found.length] : undefined;
  const findFree = (type: string) =>
    own.findLast((one) => one.type === type && !occupied.has(one) && !found.includes(one));
  const isInList = () => LISTS.includes(found.at(-1)?.type ?? '');

  const choose = (type: string): DocumentNode | undefined => {
    if (found.at(-1)?.type === STANZAS || isInList() !== (type === 'listItem')) return undefined;
    const [ending, beginning] = [above, below]
      .map(nextIn)
      .map((one) => (one?.type === type ? one : undefined));
    const former = [ending, beginning].find((one) => one && own.includes(one)) ?? findFree(type);
    return former ?? ending ?? (exact.includes(type) ? (beginning ?? { type }) : undefined);
  };

  const wanted = [...types];
  while (true) {
    const around = nextIn(above);
    const isAround = around !== undefined && around === nextIn(below);
    const isWanted = around?.type === wanted[0];
    if (isAround && (isWanted || !exact.includes(around.type))) {
      found.push(around);
      if (isWanted) wanted.shift();
    } else if (wanted.length) found.push(...[choose(wanted.shift()!)].filter((one) => one !== undefined));
    else break;
  }
  return isInList() ? [...found, findFree('listItem') ?? { type: 'listItem' }] : found;
}
