import type { LoreEntry } from './records/lore';

export type NamedEntry = Pick<LoreEntry, 'id' | 'name' | 'aliases' | 'aiVisibility'>;

/** Both are null when no entry has a name to look for. */
export interface LoreMentionMatcher {
  /** Its first group is the name; the character before it, if any, belongs to the match. */
  regex: RegExp | null;
  /** Lower-cased names and aliases to entry ids. */
  nameToIdMap: Map<string, string> | null;
}

export interface LoreMention {
  loreEntryId: string;
  startIndex: number;
  endIndex: number;
  matchedText: string;
}

const namesOf = ({ name, aliases }: NamedEntry) =>
  [name, ...(aliases ?? [])].filter((text) => !!text) as string[];

/** Names stand for themselves as whole words, in any case; of names that start at one place the first listed wins. */
export function buildLoreMentionMatcher(entries: readonly NamedEntry[]): LoreMentionMatcher {
  const nameToIdMap = new Map<string, string>();
  const names: string[] = [];
  for (const entry of entries) {
    if (entry.aiVisibility === 'manual') continue;
    for (const name of namesOf(entry)) {
      names.push(name);
      nameToIdMap.set(name.toLowerCase(), entry.id);
    }
  }
  if (!names.length) return { regex: null, nameToIdMap: null };
  const pattern = oneOf(names.map((name) => [...name]));
  return { regex: new RegExp(`(?:^|[^\\p{L}-])(${pattern})(?![\\p{L}-])`, 'giu'), nameToIdMap };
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
    group.set(key, [...(group.get(key) ?? []), name]);
  }
  closeGroup();
  return `(?:${branches.join('|')})`;
}

const rest = (names: string[][]) => oneOf(names.map((name) => name.slice(1)));

export function findMentions(text: string, { regex, nameToIdMap }: LoreMentionMatcher): LoreMention[] {
  if (!text || !regex || !nameToIdMap) return [];
  const mentions: LoreMention[] = [];
  for (const match of text.matchAll(regex)) {
    const matchedText = match[1]!;
    const loreEntryId = nameToIdMap.get(matchedText.toLowerCase());
    if (!loreEntryId) continue;
    const endIndex = match.index + match[0].length;
    mentions.push({ loreEntryId, startIndex: endIndex - matchedText.length, endIndex, matchedText });
  }
  return mentions;
}

export const findLoreMentions = (text: string, entries: readonly NamedEntry[]): LoreMention[] =>
  findMentions(text, buildLoreMentionMatcher(entries));
