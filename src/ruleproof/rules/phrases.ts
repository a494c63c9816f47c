import type { Lexicon } from '../spelling/lexicon';
import type { Passage, Token } from '../text/passage';
import type { Hit, Replacement, Rule } from './rule';

/**
 * Phrases are rules written as the words they look for. Slots are separated by spaces:
 *
 *   could|should     one of these words          <noun>    a word of this class
 *   (very|so)        the same, or nothing        !course   the next word is none of these
 *   ^  $             the clause begins, ends     [of]      the brackets hold what is marked
 *   and|$            one of these words, or the end
 *
 * A replacement names slots by number ("{1} have"); "-" joins the marked words with hyphens. All phrases of a
 * language share one index by word, so a text is read once however many there are.
 */
interface Slot {
  kind: 'token' | 'not' | 'begin' | 'end';
  /** True if the end of the clause matches as well: "$|and". */
  orEnd: boolean;
  words: Set<string>;
  classes: string[];
  optional: boolean;
  marked: boolean;
}

interface CompiledPhrase {
  rule: Rule;
  slots: Slot[];
  replacement?: Replacement;
}

const classes: Record<string, (token: Token, lexicon: Lexicon) => boolean> = {
  word: ({ kind }) => kind === 'word',
  name: ({ text }) => /^\p{Lu}\p{Ll}/u.test(text),
  noun: ({ lower }, lexicon) => lexicon.isNoun(lower),
  plural: ({ lower }, lexicon) => lexicon.isPlural(lower),
  /** A plural that is not also the name of a single thing. */
  things: ({ text, lower }, lexicon) =>
    text === lower && !oneThing.has(lower) && (manyThings.has(lower) || lexicon.isPlural(lower)),
  adjective: ({ lower }, lexicon) => lexicon.isAdjective(lower),
  /** An adjective that is not also a verb: "cold", but not "warm". */
  quality: ({ lower }, lexicon) => lexicon.isAdjective(lower) && !lexicon.isVerb(lower),
  comparative: ({ lower }, lexicon) => lexicon.isComparative(lower),
  gerund: ({ lower }, lexicon) => lexicon.isGerund(lower),
  past: ({ lower }, lexicon) => lexicon.baseOf(lower) !== undefined,
  misplaced: ({ lower }, lexicon) => lexicon.baseOfMisplaced(lower) !== undefined,
  /** A past tense that is not also a participle: "went". */
  preterite: ({ lower }, lexicon) => lexicon.participleOf(lower) !== undefined,
  year: ({ text }) => /^1\d{3}$|^20\d\d$/.test(text),
};

export const oneThing = new Set(
  'news series species means gallows barracks headquarters crossroads physics politics mathematics athletics measles'.split(
    ' ',
  ),
);

export const manyThings = new Set(
  'things people men women children brothers sisters feet teeth mice geese wives knives leaves wolves lives clothes scissors'.split(
    ' ',
  ),
);

/** Word lists for use in phrases. */
const lists: Record<string, string> = {
  determiner: 'a|an|the|this|that|these|those|my|your|his|her|its|our|their|some|any|every|each|another|no',
  subject: 'i|he|she|it|we|they|you',
  modal: "can|could|will|would|shall|should|may|might|must|can't|couldn't|won't|wouldn't|shouldn't|cannot",
  object: 'me|him|her|it|us|them|you',
  number:
    'two|three|four|five|six|seven|eight|nine|ten|eleven|twelve|fifteen|twenty|thirty|forty|fifty|hundred',
};

const indexes = new WeakMap<readonly Rule[], Map<string, CompiledPhrase[]>>();

export function* findPhrases(
  passage: Passage,
  rules: readonly Rule[],
  runs: (rule: Rule) => boolean,
  lexicon: Lexicon,
): Iterable<Hit & { rule: Rule }> {
  const index = indexes.get(rules) ?? buildIndex(rules);
  indexes.set(rules, index);
  for (const [position, token] of passage.tokens.entries()) {
    for (const phrase of index.get(token.lower) ?? []) {
      if (!runs(phrase.rule) || (phrase.rule.narration && token.spoken)) continue;
      const found: (Token | undefined)[] = [];
      if (matchSlots(phrase.slots, 0, passage.tokens, position, found, lexicon)) {
        yield { rule: phrase.rule, ...toHit(phrase, found, passage, lexicon) };
      }
    }
  }
}

/** The phrases by each word that they can begin with. */
function buildIndex(rules: readonly Rule[]): Map<string, CompiledPhrase[]> {
  const index = new Map<string, CompiledPhrase[]>();
  for (const rule of rules) {
    for (const [pattern, replacement] of rule.phrases ?? []) {
      const slots = compile(pattern);
      const first = slots.find(({ kind }) => kind === 'token')!;
      if (first.optional || first.classes.length > 0)
        throw new Error(`${rule.id}: "${pattern}" begins with no word`);
      for (const word of first.words) {
        index.set(word, [...(index.get(word) ?? []), { rule, slots, replacement }]);
      }
    }
  }
  return index;
}

function compile(pattern: string): Slot[] {
  let marked = !pattern.includes('[');
  return pattern.split(' ').map((part) => {
    if (part.startsWith('[')) marked = true;
    const inside = marked;
    if (part.endsWith(']')) marked = false;
    const bare = part.replace(/^\[|\]$/g, '');
    if (bare === '^' || bare === '$') {
      const kind = bare === '^' ? 'begin' : 'end';
      return { kind, words: new Set(), classes: [], optional: false, marked: false, orEnd: false };
    }
    const optional = bare.startsWith('(');
    const choices = bare
      .replace(/^[!(]|\)$/g, '')
      .replace(/<([^>]+)>/g, (_, names: string) => `<${names.replaceAll('|', '>|<')}>`)
      .split('|')
      .flatMap((choice) => lists[choice.slice(1, -1)]?.split('|') ?? [choice]);
    return {
      kind: bare.startsWith('!') ? 'not' : 'token',
      orEnd: choices.includes('$'),
      words: new Set(choices.filter((choice) => choice !== '$' && !choice.startsWith('<'))),
      classes: choices.filter((choice) => choice.startsWith('<')).map((choice) => choice.slice(1, -1)),
      optional,
      marked: inside && !bare.startsWith('!'),
    };
  });
}

function matchSlots(
  slots: Slot[],
  at: number,
  tokens: Token[],
  position: number,
  found: (Token | undefined)[],
  lexicon: Lexicon,
): boolean {
  const slot = slots[at];
  if (!slot) return true;
  const token = tokens[position];
  const rest = (next: number) => matchSlots(slots, at + 1, tokens, next, found, lexicon);
  if (slot.kind === 'begin') return opensClause(tokens, position) && rest(position);
  const ends = token?.kind !== 'word' || token.gap === 'line';
  if (slot.kind === 'end') return ends && rest(position);
  const fits = token !== undefined && fitsSlot(slot, token, lexicon);
  if (slot.kind === 'not') return !fits && !(slot.orEnd && ends) && rest(position);
  // Only the first word of a phrase may begin a line.
  if (fits && (token.gap !== 'line' || found.every((earlier) => !earlier))) {
    found[at] = token;
    if (rest(position + 1)) return true;
    found[at] = undefined;
  }
  return (slot.optional || (slot.orEnd && ends)) && rest(position);
}

function fitsSlot(slot: Slot, token: Token, lexicon: Lexicon): boolean {
  return slot.words.has(token.lower) || slot.classes.some((name) => classes[name]!(token, lexicon));
}

function opensClause(tokens: Token[], position: number): boolean {
  const before = tokens[position - 1];
  return before === undefined || before.kind === 'mark' || tokens[position]!.gap === 'line';
}

function toHit(
  { slots, replacement }: CompiledPhrase,
  found: (Token | undefined)[],
  passage: Passage,
  lexicon: Lexicon,
): Hit {
  const marked = found.filter((token, index): token is Token => slots[index]!.marked && token !== undefined);
  const from = marked[0]!.from;
  const to = marked.at(-1)!.to;
  const original = passage.text.slice(from, to);
  const words = slots.flatMap(({ kind }, index) => (kind === 'token' ? [found[index]?.lower ?? ''] : []));
  const given =
    replacement === '-'
      ? marked.map(({ text }) => text).join('-')
      : typeof replacement === 'function'
        ? replacement(words, lexicon)
        : (replacement ?? []);
  const filled = [given]
    .flat()
    .map((text) => text.replace(/\{(\d)\}/g, (_, slot) => words[Number(slot) - 1] ?? ''));
  return {
    from,
    to,
    replacements: filled.map((text) => likeOriginal(text.replace(/ {2,}/g, ' ').trim(), original)),
  };
}

/**
 * Gives a replacement the capital of the original word. The capital of "I" is ignored, because it does not depend on
 * the place.
 */
export function likeOriginal(replacement: string, original: string): string {
  if (!/^\p{Lu}/u.test(original) || original === 'I') return replacement;
  return replacement.charAt(0).toUpperCase() + replacement.slice(1);
}
