import { AFTER_APOSTROPHE, plainCharacters } from './apostrophes';
import type { LoreEntry } from './records/lore';

export type NamedEntry = Pick<LoreEntry, 'id' | 'name' | 'aliases' | 'aiVisibility'> &
  Partial<Pick<LoreEntry, 'state'>>;

/** The pattern and its names; both are null when there are no names. */
export interface LoreMentionMatcher {
  /** Matches whole words, in a text with plain apostrophes. */
  regex: RegExp | null;
  /** The entry ids by name or alias, in lower case and with plain apostrophes. */
  nameToIdMap: Map<string, string> | null;
}

export interface LoreMention {
  loreEntryId: string;
  startIndex: number;
  endIndex: number;
  matchedText: string;
}

/**
 * The maximum length of a name. A longer one is text that was pasted by mistake, and would make the pattern too large.
 */
const MAX_NAME_LENGTH = 200;

/** The name and aliases of an entry, with plain apostrophes. */
export const namesOf = ({ name = '', aliases }: NamedEntry): string[] =>
  [name, ...aliases]
    .map((text) => plainCharacters(text.trim()))
    .filter((text) => text && text.length <= MAX_NAME_LENGTH);

/**
 * Builds a pattern for all names as whole words, in any case. When several names begin at one place, the first in the
 * list wins.
 */
export function buildLoreMentionMatcher(entries: readonly NamedEntry[]): LoreMentionMatcher {
  const nameToIdMap = new Map<string, string>();
  const names: string[] = [];
  const findable = entries.filter(({ aiVisibility }) => aiVisibility !== 'manual');
  const archived = findable.filter(({ state }) => state === 'archived');
  const active = findable.filter(({ state }) => state !== 'archived');
  // An archived entry is found only when no active one has the same name.
  for (const entry of [...active, ...archived]) names.push(...namesOf(entry));
  for (const entry of [...archived, ...active])
    for (const name of namesOf(entry)) nameToIdMap.set(name.toLowerCase(), entry.id);
  if (!names.length) return { regex: null, nameToIdMap: null };
  const pattern = joinNames(names.map((name) => [...name]));
  // The character before a name is checked last, because a lookbehind at every place of a text is slow.
  const isWholeWord = `(?![\\p{L}-]|'${AFTER_APOSTROPHE})(?<!(?:[\\p{L}-]|\\p{L}'(?=${AFTER_APOSTROPHE}))\\1)`;
  return { regex: new RegExp(`(${pattern})${isWholeWord}`, 'giu'), nameToIdMap };
}

const literal = (characters: string[]) => characters.join('').replace(/[.*+?^${}()|[\]\\]/g, '\\$&');
const fold = (character: string) => character.toUpperCase().toLowerCase();

/**
 * A pattern of all names in their order, with common beginnings joined. Plain alternatives would be tried one by one at
 * every character.
 */
function joinNames(names: string[][]): string {
  if (names.length === 1) return literal(names[0]!);
  const branches: string[] = [];
  let group = new Map<string, string[][]>();
  const closeGroup = () => {
    for (const sharing of group.values()) branches.push(literal([sharing[0]![0]!]) + rest(sharing));
    group = new Map();
  };
  for (const name of names) {
    // A name that ends here stays before the longer ones that follow it in the list.
    if (!name.length) {
      closeGroup();
      branches.push('');
      continue;
    }
    const key = fold(name[0]!);
    const sharing = group.get(key);
    if (sharing) sharing.push(name);
    else group.set(key, [name]);
  }
  closeGroup();
  return `(?:${branches.join('|')})`;
}

const rest = (names: string[][]) => joinNames(names.map((name) => name.slice(1)));

export function findMentions(text: string, { regex, nameToIdMap }: LoreMentionMatcher): LoreMention[] {
  if (!text || !regex || !nameToIdMap) return [];
  const mentions: LoreMention[] = [];
  for (const { 0: name, index: startIndex } of plainCharacters(text).matchAll(regex)) {
    const loreEntryId = nameToIdMap.get(name.toLowerCase());
    // Two names must have at least one character between them.
    if (!loreEntryId || startIndex === mentions.at(-1)?.endIndex) continue;
    const endIndex = startIndex + name.length;
    mentions.push({ loreEntryId, startIndex, endIndex, matchedText: text.slice(startIndex, endIndex) });
  }
  return mentions;
}

export const findLoreMentions = (text: string, entries: readonly NamedEntry[]): LoreMention[] =>
  findMentions(text, buildLoreMentionMatcher(entries));
