import { plainApostrophes } from './apostrophes';
import type { LoreEntry } from './records/lore';

export type NamedEntry = Pick<LoreEntry, 'id' | 'name' | 'aliases' | 'aiVisibility'> &
  Partial<Pick<LoreEntry, 'state'>>;

/** Both are null when no entry has a name to look for. */
export interface LoreMentionMatcher {
  /** Matches the names where they stand as whole words, in a text with plain apostrophes. */
  regex: RegExp | null;
  /** Lower-cased names and aliases to entry ids, with plain apostrophes too. */
  nameToIdMap: Map<string, string> | null;
}

export interface LoreMention {
  loreEntryId: string;
  startIndex: number;
  endIndex: number;
  matchedText: string;
}

/** In characters. Text that was pasted into the wrong field is no name, and too much for one pattern. */
const LONGEST_NAME = 200;

/** With plain apostrophes, as all that is compared with them. */
export const namesOf = ({ name = '', aliases }: NamedEntry): string[] =>
  [name, ...aliases].filter((text) => text && text.length <= LONGEST_NAME).map(plainApostrophes);

/** Names stand for themselves as whole words, in any case; of names that start at one place the first listed wins. */
export function buildLoreMentionMatcher(entries: readonly NamedEntry[]): LoreMentionMatcher {
  const nameToIdMap = new Map<string, string>();
  const names: string[] = [];
  const found = entries.filter(({ aiVisibility }) => aiVisibility !== 'manual');
  const archived = found.filter(({ state }) => state === 'archived');
  const inUse = found.filter(({ state }) => state !== 'archived');
  // An archived entry is found only where no other one can be meant.
  for (const entry of [...inUse, ...archived]) names.push(...namesOf(entry));
  for (const entry of [...archived, ...inUse])
    for (const name of namesOf(entry)) nameToIdMap.set(name.toLowerCase(), entry.id);
  if (!names.length) return { regex: null, nameToIdMap: null };
  const pattern = oneOf(names.map((name) => [...name]));
  // What stands before a name is looked at last: most places in a text begin no name, and are left at once.
  return { regex: new RegExp(`(${pattern})(?![\\p{L}-])(?<![\\p{L}-]\\1)`, 'giu'), nameToIdMap };
}

const literal = (characters: string[]) => characters.join('').replace(/[.*+?^${}()|[\]\\]/g, '\\$&');
const folded = (character: string) => character.toUpperCase().toLowerCase();

/**
 * A pattern that tries the names in their order, with common beginnings shared: a long list of plain alternatives
 * would be tried name by name at every character of the text.
 */
function oneOf(names: string[][]): string {
  if (names.length === 1) return literal(names[0]!);
  const branches: string[] = [];
  let group = new Map<string, string[][]>();
  const closeGroup = () => {
    for (const sharing of group.values()) branches.push(literal([sharing[0]![0]!]) + rest(sharing));
    group = new Map();
  };
  for (const name of names) {
    if (!name.length) {
      closeGroup();
      branches.push('');
      continue;
    }
    const key = folded(name[0]!);
    const sharing = group.get(key);
    if (sharing) sharing.push(name);
    else group.set(key, [name]);
  }
  closeGroup();
  return `(?:${branches.join('|')})`;
}

const rest = (names: string[][]) => oneOf(names.map((name) => name.slice(1)));

export function findMentions(text: string, { regex, nameToIdMap }: LoreMentionMatcher): LoreMention[] {
  if (!text || !regex || !nameToIdMap) return [];
  const mentions: LoreMention[] = [];
  for (const { 0: name, index: startIndex } of plainApostrophes(text).matchAll(regex)) {
    const loreEntryId = nameToIdMap.get(name.toLowerCase());
    // Between two names there is at least one character.
    if (!loreEntryId || (startIndex && startIndex === mentions.at(-1)?.endIndex)) continue;
    const endIndex = startIndex + name.length;
    mentions.push({ loreEntryId, startIndex, endIndex, matchedText: text.slice(startIndex, endIndex) });
  }
  return mentions;
}

export const findLoreMentions = (text: string, entries: readonly NamedEntry[]): LoreMention[] =>
  findMentions(text, buildLoreMentionMatcher(entries));
