import type { Lexicon } from '../../spelling/lexicon';
import type { Passage, Token } from '../../text/passage';
import { readClasses } from '../../text/word-classes';
import { likeOriginal } from '../phrases';
import type { Facts, Hit } from '../rule';

/**
 * Tells possessives ("its", "your", "their", "whose") from the contractions that sound like them ("it's", "you're",
 * "they're", "who's") and from "there". Two things show which one is meant:
 *
 * - the position. After a preposition or a verb like "opened" only a thing can follow, so a contraction, which begins a
 *   clause, is wrong there: "it opened it's mouth".
 * - the next words. A possessive needs a thing that belongs to somebody: "their old house". A contraction is followed by
 *   how somebody is or what he does: "they're old".
 */
interface Place {
  word: string;
  /** The word before; undefined at the beginning and after a punctuation mark. */
  before: string | undefined;
  /** The word before that one: in "it was their fault" the subject. */
  subject: string | undefined;
  /** Words that can follow the one before. After "know" comes a thing or a clause: "he knew it's time". */
  position: 'clause' | 'thing' | 'both' | 'other';
  /** Whether a comma, colon, dash or bracket comes before, and more than a call like "Look, ...". */
  isAfterPause: boolean;
  /** The next words of the sentence or the quotation. */
  next: Token[];
  /** The word classes of the next words, read as if a possessive came before them: "my ...". */
  classes: string;
  lexicon: Lexicon;
}

/** Makes a rule that finds these words in the places where another one is meant. */
const rule = (isWrong: (place: Place) => boolean) => (written: string[], meant: string) =>
  function* ({ tokens }: Passage, { lexicon }: Facts): Iterable<Hit> {
    for (const [index, { lower, text, from, to }] of tokens.entries()) {
      const place = written.includes(lower) ? readPlace(tokens, index, lexicon) : undefined;
      if (place && isWrong(place)) yield { from, to, replacements: [likeOriginal(meant, text)] };
    }
  };

const words = (list: string) => new Set(list.split(/\s+/));

const conjunctions = words(
  `and but because if when while that so or whether unless since until before after as than though although where why how
  what like for cause sure glad afraid sorry now maybe perhaps even then well yes no`,
);

/** Verbs that can be followed by a whole clause: "he knew it's time". */
const clauseVerbs = words(
  `say think know feel hope hear see mean realise realize tell wish figure decide guess fear understand find notice
  believe show admit agree swear bet learn insist explain add write read forget remember ask whisper shout promise suppose imagine
  dream pretend conclude claim argue reckon complain warn suspect joke mutter prove discover worry doubt assume check ensure`,
);

/** The base form of a verb: "know" for "knew", "knows" and "knowing". */
const baseForm = (verb: string, lexicon: Lexicon) =>
  lexicon.baseOfMisplaced(verb) ?? verb.replace(/(?<=ss|sh)es$|(?<!s)s$|ing$/, '');

const prepositions = words(
  `of with by past under behind against into without beneath inside around beyond in on at from to over onto through above
  below near across along between among upon toward towards outside beside off during despite`,
);

const be = /^(?:is|are|was|were|isn't|wasn't|what's|that's|how's|where's|be)$/;

const subordinators = /^(?:if|when|while|unless|once|because|until)$/;

function readPlace(tokens: Token[], index: number, lexicon: Lexicon): Place | undefined {
  const { lower: word, gap, sentence } = tokens[index]!;
  const earlier = gap === 'line' ? [] : tokens.slice(Math.max(0, index - 6), index);
  const last = earlier.at(-1);
  const before = last?.kind === 'word' ? last.lower : undefined;
  const next = tokens.slice(index + 1, index + 40);
  const end = next.findIndex(
    ({ gap, text, ...token }) =>
      gap === 'line' ||
      token.sentence !== sentence ||
      (gap === 'none' && /^["”»]$/.test(text)) ||
      // "When your ready, knock."
      (text === ',' && subordinators.test(before ?? '')),
  );
  if (end !== -1) next.length = end;
  // "Their Majesties"; "there? No."
  if (next[0]?.kind === 'word' && next[0].text !== next[0].lower) return undefined;
  // "Your house, your land and your dead"; "here and there".
  if (/^(?:,|and|or)$/.test(last?.lower ?? '') && earlier.some(({ lower }) => lower === word))
    return undefined;
  return {
    word,
    before,
    subject: earlier.at(-2)?.lower,
    position: readPosition(earlier, lexicon),
    isAfterPause: /^[,;:—–(]$/.test(last?.text ?? '') && earlier.at(-3)?.kind === 'word',
    next,
    classes: readClasses(['my', ...next.slice(0, 7).map(({ text }) => text)]).slice(1),
    lexicon,
  };
}

function readPosition(earlier: Token[], lexicon: Lexicon): Place['position'] {
  const [addressee, last] = [earlier.at(-2)?.lower ?? '', earlier.at(-1)];
  if (last?.kind !== 'word') return 'clause';
  const before = last.lower;
  // "Tell them you're late."
  const isTold = /^(?:tell|show|promise|warn|remind|assure)$/.test(baseForm(addressee, lexicon));
  if (isTold || clauseVerbs.has(baseForm(before, lexicon))) return 'both';
  const letter = readClasses(earlier.map(({ text }) => text)).at(-1);
  const isAfterSubject = /^(?:i|you|we|they|to|would|had|has|have|.+n't)$/.test(addressee);
  // "I like your hat", but "it looks like you're late".
  if (conjunctions.has(before) && !(before === 'like' && isAfterSubject)) return 'clause';
  const isVerb =
    letter === 'v' || (isAfterSubject && lexicon.isVerb(before)) || lexicon.baseOf(before) !== undefined;
  return isVerb || prepositions.has(before) || /^(?:has|have|had)$/.test(before) ? 'thing' : 'other';
}

/** Nouns that say when something happens, and "gonna", which the language model takes for a noun. */
const notOwned = words(
  `gonna gotta time times hour hours minute minutes day days week weeks month months year years night nights morning evening today
  tomorrow yesterday tonight last next first once twice again`,
);

/** Nouns that can describe somebody or something without an article: "you're family", "it's hard work". */
const roles = words(
  `family home king queen captain heir boss president master mistress history toast proof sort kind type part people woman man
  company luck meat gold work trouble evil blood hurt set need poison material weight dinner lunch breakfast business bait`,
);

const thingsInIng =
  /^(?:.*thing|wing|ring|string|wedding|building|ceiling|painting|drawing|meeting|feeling|warning|blessing|sibling)$/;

interface Thing {
  /** Whether it is a single thing, which cannot stand without an article or a possessive. */
  isOne: boolean;
  /** The word after it, and the word classes from there on. */
  after: string;
  rest: string;
}

/** Reads the next words as a thing that can belong to somebody, such as "old farm"; undefined if they are none. */
function findThing({ next, classes, lexicon }: Place): Thing | undefined {
  const length = /^r?a{0,2}n+/.exec(classes)?.[0].length;
  if (!length) return undefined;
  const [first, thing, after] = [next[0]!.lower, next[length - 1]!.lower, next[length]?.lower ?? ''];
  // "The horse you're training."
  const isDoing = first.endsWith('ing') && !thingsInIng.test(first);
  if (isDoing || notOwned.has(first) || notOwned.has(thing) || lexicon.isAdjective(thing)) return undefined;
  return { isOne: lexicon.isSingular(thing) && !roles.has(thing), after, rest: classes.slice(length) };
}

/** Whether “it’s”, “you’re”, “they’re”, “who’s” or “there” is written before a thing that belongs to somebody. */
export const needsPossessive = rule((place) => {
  const { word, position, next, lexicon } = place;
  if (next[0]?.lower === 'own') return true;
  const thing = findThing(place);
  if (word === 'there') return !!thing && isPossessiveForThere(place, thing);
  // "Who's rights", but "who's king".
  if (word === "who's") return !!thing && (thing.isOne || /^[a-z]/.test(thing.rest));
  // "The cat arched it's back"; but "they're" may be "there" as well.
  if (position === 'thing') return !!thing || word !== "they're";
  if (!thing) return false;
  // "It's lights went out", "you're friends are here".
  if (thing.rest.startsWith('x') || lexicon.participleOf(thing.after) !== undefined) return true;
  // "Is that you're coat": one thing would have an article. But "it's winter", "you're blood".
  return thing.isOne && word !== "it's" && (position !== 'clause' || thing.rest !== '');
});

const ownedSubject = /^(?:it|this|that|he|she|what|who)$/;

/** "They left there coats", but "over there people stared". */
function isPossessiveForThere({ before = '', subject = '', position }: Place, { isOne, rest }: Thing) {
  // "It was there fault", but "why was there smoke?".
  if (be.test(before)) return isOne && (before === "that's" || ownedSubject.test(subject));
  // "The houses there cost nothing."
  if (position === 'other') return false;
  if (/^(?:over|in|out|from|near|down|up|through)$/.test(before)) return !/^r?[xv]/.test(rest);
  if (position === 'thing') return true;
  // "There lay the letter."
  if (isOne) return !rest.startsWith('d');
  return rest.startsWith('x') || ((before === 'for' || position === 'both') && /^(?:[.cp]|$)/.test(rest));
}

/** Words that can follow a possessive without a noun: "their young", "its first in years". */
const ownedAlone =
  /^(?:own|secret|good|then|once|above|most|every|worth|virtually|first|second|third|last|next|best|worst|hardest|equal|equals|due|fill|two|three|young|old|sick|wounded|kind|future|potential|new|near|outside|inside|above|after|up|off)$/;

/** The word classes of next words that contain no thing, so that a possessive before them must be wrong. */
const nothingOwned = new RegExp(
  `^(?:${[
    '[dotps]', // "its a trap", "your in my way"
    'r+(?:[dopts.]|$)', // "its just that"
    'r*v(?:[tp]|r?(?:\\.|$))', // "your dismissed"
    'r*a(?:[tsodpr]|c[dos]|\\.+$|\\.[cosdx]|$)', // "their very late, and ..."
  ].join('|')})`,
);

/**
 * Whether “its”, “your”, “their”, “whose” or “there” is written before words that cannot belong to anybody: "your
 * late".
 */
export const needsContraction = rule((place) => {
  const { word, before = '', position, next, classes, lexicon } = place;
  if (next[0]?.kind !== 'word') return false;
  const [first, second] = [next[0].lower, next[1]?.lower ?? ''];
  if (ownedAlone.test(first) || lexicon.isPlural(first) || prepositions.has(before) || before === 'for')
    return false;
  if (word === 'whose') {
    const isDoing = /^(?:t?here|back)$/.test(first) || lexicon.isGerund(first);
    return (isDoing || nothingOwned.test(classes)) && !hasVerb(next, lexicon);
  }
  // "The moment their on the road, we leave."
  if (position === 'thing' || position === 'other')
    return word !== 'there' && first !== 'all' && /^(?:[dot]|p[dot]|r+[dt])/.test(classes);
  const gerundIndex = first === 'not' || classes.startsWith('r') ? 1 : 0;
  if (next[gerundIndex] && lexicon.isGerund(next[gerundIndex].lower))
    return isContractionBeforeGerund(place, gerundIndex);
  if (word === 'there') {
    if (first === 'the' && /^(?:ones|best|worst|only|same)$/.test(second)) return true;
    // "There not your friends", "there both asleep", "there late again"; but "there the road ended".
    const isState =
      /^d?r*ar*(?:[tsp.]|$)/.test(classes) || (/^r+\.?$/.test(classes) && lexicon.isAdjective(first));
    return ((/^(?:not|only|just)$/.test(first) && classes[1] !== 'v') || isState) && !hasVerb(next, lexicon);
  }
  // "Its been years", "its like rain".
  if (/^(?:like|about|been)$/.test(first)) return !/^.[.x]/.test(classes);
  return nothingOwned.test(classes);
});

/** Whether “their” or “they’re” is written for a place or for what exists: "their was a knock", "wait their". */
export const needsThere = rule(({ word, before = '', position, next, classes }) => {
  const first = next[0]?.lower ?? '.';
  // "He sat their and waited", "in their was a ring".
  if (
    /^(?:[.,!?;:…—]|(?:is|are|was|were|has|had|would|could)(?:n't)?)$/.test(first) ||
    /^c[^d]/.test(classes)
  )
    return true;
  // "If their was a way", but "against their will".
  if (position !== 'thing' && /^r?x/.test(classes))
    return !/^(?:be|been|being|having)$/.test(next[classes.indexOf('x')]!.lower);
  // "Is their anything to eat?"
  if (be.test(before) && /^(?:[do]|ra)/.test(classes)) return word === 'their';
  const isAfterPlace = before === 'been' || (position === 'thing' && !/^(?:of|by|with)$/.test(before));
  return isAfterPlace && (/^[ps]/.test(classes) || /^(?:again|yet|already|alone|too)$/.test(first));
});

const finite =
  /^(?:(?:is|are|was|were|would|does|did|has|had)(?:n't)?|won't|will|can't|means|need|must|may|might|can|could)$/;

const hasVerb = (words: Token[], lexicon: Lexicon) =>
  words.some(({ lower }) => finite.test(lower) || lexicon.baseOf(lower) !== undefined);

/**
 * Whether a contraction is meant before a gerund: "your going to fall", but not "your going there was a mistake" or "I
 * remember your leaving".
 */
function isContractionBeforeGerund(
  { word, before = '', position, isAfterPause, next, classes, lexicon }: Place,
  gerundIndex: number,
): boolean {
  if ((isAfterPause && !/^the/.test(word)) || /^(?:after|before|than|as|like|since)$/.test(before))
    return false;
  if (
    position === 'both' &&
    !/^(?:know|think|say|guess|tell|hope|bet|swear|suppose|believe)$/.test(baseForm(before, lexicon))
  )
    return false;
  const [verb, ...rest] = next.slice(gerundIndex);
  const after = rest[0]?.lower ?? '';
  // "Their singing voices", but "their going home".
  if (/^a*n/.test(classes.slice(gerundIndex + 1)) && !/^(?:home|now|tonight)$/.test(after)) return false;
  if (/^(?:being|having)$/.test(verb!.lower)) return rest.length === 1 && lexicon.isAdjective(after);
  // "“Your coming here, my dear,” he said, “was a mistake.”"
  if (rest.at(-1)?.text === ',' && rest.slice(0, -1).some(({ text }) => text === ',')) return false;
  return !hasVerb(rest, lexicon);
}
