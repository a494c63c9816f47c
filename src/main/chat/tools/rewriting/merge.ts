import { stretchesOf } from './stretches';
import { WORD } from './words';

/** Decides what stands where both have changed something. */
type Settle = (before: string[], added: string[], own: string[]) => string[];

/**
 * What a model and the writer have made of the same text, together: paragraph by paragraph, and word by word in those
 * that both have changed. Where they have changed the same words, the writer's stay.
 */
export function mergeTexts(known: string, written: string, present: string): string {
  const partsOf = (text: string) => text.split(/(\n\s*\n)/);
  const wordsOf = (parts: string[]): string[] => parts.join('').match(WORD) ?? [];
  const byWords: Settle = (before, added, own) =>
    merge(wordsOf(before), wordsOf(added), wordsOf(own), ownWords);
  return merge(partsOf(known), partsOf(written), partsOf(present), byWords).join('');
}

const ownWords: Settle = (before, added, own) =>
  before.length
    ? (putInPlace(own, before, added) ?? putInPlace(added, before, own) ?? own)
    : [...own, ...added];

/** One has only written beside the words that the other has changed: both have their way. Undefined if it is not so. */
function putInPlace(changed: string[], before: string[], around: string[]): string[] | undefined {
  const place = around.findIndex((_, start) => before.every((word, index) => word === around[start + index]));
  return place < 0 ? undefined : around.toSpliced(place, before.length, ...changed);
}

function merge(base: string[], theirs: string[], ours: string[], settle: Settle): string[] {
  const [inTheirs, inOurs] = [placesIn(theirs, base), placesIn(ours, base)];
  const merged: string[] = [];
  let [b, t, o] = [0, 0, 0];
  const mergeUntil = (toBase: number, toTheirs: number, toOurs: number) => {
    const [before, added, own] = [base.slice(b, toBase), theirs.slice(t, toTheirs), ours.slice(o, toOurs)];
    if (isSame(before, own)) merged.push(...added);
    else if (isSame(before, added) || isSame(own, added)) merged.push(...own);
    else merged.push(...settle(before, added, own));
  };
  for (const [index, member] of base.entries()) {
    const [their, our] = [inTheirs.get(index), inOurs.get(index)];
    if (their === undefined || our === undefined) continue;
    mergeUntil(index, their, our);
    merged.push(member);
    [b, t, o] = [index + 1, their + 1, our + 1];
  }
  mergeUntil(base.length, theirs.length, ours.length);
  return merged;
}

/** Where the members that were kept stand now, by their old places. */
function placesIn(text: string[], base: string[]): Map<number, number> {
  const places = new Map<number, number>();
  let [old, now] = [0, 0];
  for (const { isSame, before, after } of stretchesOf(base, text, (member) => member)) {
    for (const index of isSame ? before.keys() : []) places.set(old + index, now + index);
    old += before.length;
    now += after.length;
  }
  return places;
}

const isSame = (one: string[], other: string[]) =>
  one.length === other.length && one.every((member, index) => member === other[index]);
