import type { DocumentNode } from '#shared/documents/index';
import { groupBy } from '../../../records/collections';
import { type Gap, isDivider, isSeparator, type Line } from './blocks';

/**
 * Puts what a model does not see back between the lines. `numbers` has the number of the stored text to which each line
 * belongs. Dividers and blank lines that part no texts any more are left out.
 */
export function addGaps(lines: Line[], numbers: number[], gaps: Gap[]): Line[] {
  const places = new Map([...findPlacesAtEdges(lines, gaps), ...findPlacesBetween(lines, numbers, gaps)]);
  const unseen = gaps.map((gap) => {
    const place = places.get(gap) ?? findBeside(gap, numbers)[0];
    const blocks = places.has(gap) ? gap.blocks : gap.blocks.filter((block) => !isSeparator(block));
    return { place, blocks, ...findContainersLeft(gap, lines[place - 1], lines[place]) };
  });
  unseen.sort((one, other) => one.order - other.order);
  const unseenAt = groupBy(unseen, ({ place }) => String(place));
  return [...lines, undefined].flatMap((line, place) => {
    const here = unseenAt.get(String(place)) ?? [];
    const added = here.flatMap(({ blocks, containers }) => blocks.map((block) => ({ block, containers })));
    return line ? [...added, line] : added;
  });
}

/** Finds those containers of a gap that still end or begin, or go on, where it stands now. */
function findContainersLeft({ containers }: Gap, above?: Line, below?: Line) {
  const [ending, beginning] = [above, below].map((line) => {
    const around = line?.containers ?? [];
    return around.slice(0, around.findLastIndex((container) => containers.includes(container)) + 1);
  }) as [DocumentNode[], DocumentNode[]];
  // Blocks that end a container stand before those that begin another one.
  return ending.length >= beginning.length
    ? { containers: ending, order: -ending.length }
    : { containers: beginning, order: beginning.length };
}

/** Finds the places of the gaps above or below all texts of a container, unless this is gone. */
function findPlacesAtEdges(lines: Line[], gaps: Gap[]): [Gap, number][] {
  return gaps.flatMap((gap) => {
    const container = gap.containers.at(-1);
    const isInside = (line: Line) => !container || line.containers.includes(container);
    if (!gap.edge || !lines.some(isInside)) return [];
    return [[gap, gap.edge === 'start' ? lines.findIndex(isInside) : lines.findLastIndex(isInside) + 1]];
  });
}

/** The place before the text that stood below a gap, and the one behind the text above it. Deleted texts do not count. */
function findBeside({ at }: Gap, numbers: number[]): [number, number] {
  const before = numbers.indexOf(Math.min(...numbers.filter((number) => number >= at)));
  const behind = numbers.lastIndexOf(Math.max(...numbers.filter((number) => number < at))) + 1;
  return [before < 0 ? behind : before, behind];
}

/**
 * Finds the places of the gaps between texts. Each stands where two texts meet that had a gap between them: before the text
 * that it stood before or, if this has moved away, behind the one that it stood behind, or else anywhere. So a divider
 * stays between two scenes when these change places. Where gaps come together because the text between them is gone, one
 * is enough, if possible a divider.
 */
function findPlacesBetween(lines: Line[], numbers: number[], gaps: Gap[]): Map<Gap, number> {
  const places = new Map<Gap, number>();
  for (const isKind of [isDivider, isSeparator, () => true]) {
    const parting = gaps.filter(({ blocks, edge }) => !edge && blocks.some(isKind));
    /** The scene from which each line comes. The gaps parted the stored text into scenes. */
    const scenes = numbers.map((number) => parting.filter(({ at }) => at <= number).length);
    const taken = new Set(places.values());
    /** The free places, each with the innermost container that goes on there. */
    const free = new Map<number, DocumentNode | undefined>();
    for (const [place, { containers }] of lines.entries())
      if (place > 0 && scenes[place - 1] !== scenes[place] && !taken.has(place))
        free.set(
          place,
          containers.findLast((container) => lines[place - 1]!.containers.includes(container)),
        );
    for (const findOptions of [
      (gap: Gap) => findBeside(gap, numbers).slice(0, 1),
      (gap: Gap) => findBeside(gap, numbers).slice(1),
      () => [...free.keys()],
    ])
      for (const gap of parting.filter((one) => !places.has(one))) {
        const isPossible = (place: number) => free.has(place) && free.get(place) === gap.containers.at(-1);
        const place = findOptions(gap).find(isPossible);
        if (place === undefined) continue;
        places.set(gap, place);
        free.delete(place);
      }
  }
  return places;
}
