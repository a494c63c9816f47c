import { groupBy } from '../../../records/collections';
import { type Containers, type Gap, isDivider, isSeparator, type Line } from './blocks';

/**
 * Puts what a model does not see back between the lines. `numbers` has the number of the stored text to which each line
 * belongs.
 */
export function addGaps(lines: Line[], numbers: number[], gaps: Gap[]): Line[] {
  const places = choosePlaces(gaps, lines, numbers);
  const gapsAt = groupBy(gaps, (gap) => String(places.get(gap)));
  return [...lines, undefined].flatMap((line, place) => {
    const here = gapsAt.get(String(place)) ?? [];
    const needed = findNeeded(here, numbers);
    const unseen = here
      .map((gap) => ({ gap, ...findContainersLeft(gap, lines[place - 1]?.containers, line?.containers) }))
      .sort((one, other) => one.order - other.order)
      .flatMap(({ gap, containers, isBetween }) => {
        const isOutside = gap.from === gap.at || gap.at === gap.to;
        const isAtHome = containers.at(-1) === gap.containers.at(-1) && (gap.from < gap.to || !lines.length);
        const parts = isAtHome && (isBetween || isOutside) && needed.has(gap);
        return gap.blocks
          .filter((block) => parts || !isSeparator(block))
          .map((block) => ({ block, containers }));
      });
    return line ? [...unseen, line] : unseen;
  });
}

/**
 * Finds the gaps of one place whose dividers and blank lines are needed. Where several meet because the text between
 * them is gone, one is enough, if possible one with a divider.
 */
function findNeeded(gaps: Gap[], numbers: number[]): Set<Gap> {
  const needed = new Set<Gap>();
  const countAbove = ({ at }: Gap) => numbers.filter((number) => number < at).length;
  for (const test of [isDivider, isSeparator])
    for (const gap of gaps.filter(({ blocks }) => blocks.some(test)))
      if (
        [...needed].every((one) => one.containers !== gap.containers || countAbove(one) !== countAbove(gap))
      )
        needed.add(gap);
  return needed;
}

/** Finds those containers of a gap that still end or begin, or go on, where it stands now. */
function findContainersLeft({ containers }: Gap, above?: Containers, below?: Containers) {
  const findIn = (line: Containers = []) =>
    line.slice(0, line.findLastIndex((container) => containers.includes(container)) + 1);
  const [ending, beginning] = [findIn(above), findIn(below)];
  const isBetween = above !== undefined && below !== undefined && ending.at(-1) === beginning.at(-1);
  // What ends a container stands before what begins another one.
  return ending.length >= beginning.length
    ? { containers: ending, isBetween, order: -ending.length }
    : { containers: beginning, isBetween, order: beginning.length };
}

/**
 * Chooses the new places of the gaps. Each stays between the two texts beside it. If these do not meet any more, it
 * stands where it best parts the texts that it has parted before, so that a divider stays between two scenes also when
 * these change places. If there are several such places, it avoids those of other gaps.
 */
function choosePlaces(gaps: Gap[], lines: Line[], numbers: number[]): Map<Gap, number> {
  const places = new Map<Gap, number>();
  const undecided: { gap: Gap; options: number[] }[] = [];
  for (const gap of gaps) {
    const meeting = numbers.indexOf(gap.at);
    const isMeeting = meeting > 0 && numbers[meeting - 1] === gap.at - 1;
    const options = isMeeting ? [meeting] : findParting(gap, lines, numbers);
    if (options.length === 1) places.set(gap, options[0]!);
    else undecided.push({ gap, options });
  }
  for (const { gap, options } of undecided) {
    const others = gaps.filter(({ containers }) => containers === gap.containers);
    const taken = new Set(others.map((other) => places.get(other)));
    places.set(gap, options.find((place) => !taken.has(place)) ?? options[0]!);
  }
  return places;
}

/** Finds the places that best part the texts above a gap from those below it, whichever of them come first now. */
function findParting(gap: Gap, lines: Line[], numbers: number[]): number[] {
  const isLeft = numbers.some((number) => number >= gap.from && number < gap.to);
  const { from, at, to } = isLeft ? gap : { from: 0, at: gap.at, to: Infinity };
  const isAbove = (number = -1) => number >= from && number < at;
  const isBelow = (number = -1) => number >= at && number < to;
  const aboveCount = numbers.filter(isAbove).length || 1;
  const belowCount = numbers.filter(isBelow).length || 1;
  /** How many more of the texts above than of those below stand before the place, in equal shares. */
  let balance = numbers.some(isAbove) ? 0 : belowCount;
  let best = -1;
  let places: number[] = [];
  for (const [place, number] of [...numbers, undefined].entries()) {
    const previous = numbers[place - 1];
    if (isAbove(previous)) balance += belowCount;
    if (isBelow(previous)) balance -= aboveCount;
    const isBeside = [previous, number].some((one) => isAbove(one) || isBelow(one));
    // A divider splits another list or section only if no other place is half as good.
    const isInOther = lines[place - 1]?.containers.some(
      (one) => !gap.containers.includes(one) && lines[place]?.containers.includes(one),
    );
    const score = Math.abs(balance) * (isInOther ? 2 : 4) + Number(isBeside);
    if (score > best) [best, places] = [score, []];
    if (score === best) places.push(place);
  }
  return places;
}
