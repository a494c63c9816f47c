import type { Lexicon } from '../../spelling/lexicon';
import type { Passage, Token } from '../../text/passage';
import { readClasses } from '../../text/word-classes';
import { likeOriginal, manyThings } from '../phrases';
import type { Facts, Hit } from '../rule';

/**
 * Tells possessives ("its", "your", "their") from contractions ("it's", "you're", "they're") and "there" by the words
 * that follow. A possessive comes before a thing, and a contraction before a state, a place or an action.
 */
interface Place {
  word: string;
  /** The word before; undefined after a punctuation mark. */
  before: string | undefined;
  /** Whether a comma, colon, dash or bracket comes before. */
  isAfterPause: boolean;
  isAfterVerb: () => boolean;
  /** Whether a new clause may begin here, as after "I know" or "because". */
  opensClause: boolean;
  next: Token[];
  /** The word classes of the next words, read as if a possessive came before them: "my ...". */
  classes: string;
  lexicon: Lexicon;
}

const rule = (isWrong: (place: Place) => boolean) => (wrong: string[], right: string) =>
  function* ({ tokens }: Passage, { lexicon }: Facts): Iterable<Hit> {
    for (const [index, { lower, text, from, to }] of tokens.entries()) {
      const place = wrong.includes(lower) ? readPlace(tokens, index, lexicon) : undefined;
      if (place && isWrong(place)) yield { from, to, replacements: [likeOriginal(right, text)] };
    }
  };

const words = (list: string) => new Set(list.split(/\s+/));

const conjunctions = words(
  `and but because if when while that so or whether unless since until before after as than though although where why how
  what like sure glad afraid sorry now maybe perhaps even then well yes no`,
);

/** Verbs that can be followed by a whole clause: "he knew it's time". */
const clauseVerbs = words(
  `say says said think thinks thought thinking know knows knew knowing feel feels felt hope hopes hoped hear heard see saw
  mean means meant realise realize realised realized tell told wish wished figure figured decided guess guessed fear feared
  understand understood found notice noticed remember remembered forget forgot believe believed showed admit admitted
  agreed swear swore bet learned learnt insisted explained added wrote read asked whispered shouted promise promised
  suppose supposed imagined dreamed pretend pretending pretended concluded claimed argued reckon reckoned complained
  warned suspected joked muttered proves proved shows`,
);
const toldTo = /^(?:tell|told|telling|show|showed|promise|promised|warn|warned|remind|reminded)$/;

function readPlace(tokens: Token[], index: number, lexicon: Lexicon): Place | undefined {
  const { lower: word, gap, sentence } = tokens[index]!;
  const next = tokens.slice(index + 1, index + 40);
  const end = next.findIndex((token) => token.gap === 'line' || token.sentence !== sentence);
  if (end !== -1) next.length = end;
  if (next[0]?.kind !== 'word' || next[0].text !== next[0].lower) return undefined;
  const [earlier, before] = gap === 'line' ? [] : [tokens[index - 2], tokens[index - 1]];
  // "Your house, your land, your dead."
  if (before?.text === ',' && tokens.slice(Math.max(0, index - 5), index).some(({ lower }) => lower === word))
    return undefined;
  if (word === 'there' && earlier?.lower === 'here') return undefined;
  const opensClause =
    before?.kind !== 'word' ||
    conjunctions.has(before.lower) ||
    clauseVerbs.has(before.lower) ||
    // "Tell them you're late."
    toldTo.test(earlier?.lower ?? '');
  const classes = readClasses(['my', ...next.slice(0, 7).map(({ text }) => text)]).slice(1);
  return {
    word,
    before: before?.kind === 'word' ? before.lower : undefined,
    isAfterPause: /^[,;:—–(]$/.test(before?.text ?? ''),
    isAfterVerb: () =>
      readClasses(tokens.slice(Math.max(0, index - 6), index).map(({ text }) => text)).endsWith('v'),
    opensClause,
    next,
    classes,
    lexicon,
  };
}

const prepositions = words(
  `of with by under behind against into without beneath inside around beyond in on at from to for over onto through
  above below near across along between among upon toward towards outside beside off during despite`,
);

/** Verbs that are followed by a place and not by a thing: "he stayed there nights". */
const restingVerbs = words(
  'stood sat lay lived stayed waited slept went came got been was were died worked remained ended stopped happened grew',
);

const times = words(
  `time times hour hours minute minutes day days week weeks month months year years night nights morning evening today
  tomorrow yesterday last next first once twice again`,
);

/** Nouns that can describe somebody or something without an article: "you're family", "it's hard work". */
const roles = words(
  `family home king queen captain heir boss president master mistress history toast proof sort kind type part people
  friends enemies brothers sisters twins partners lovers men women children boys girls guests strangers neighbours
  neighbors soldiers fools idiots liars cowards killers thieves woman man company luck meat gold work trouble evil poison
  material weight dinner lunch breakfast business bait crap shit rubbish`,
);

const thingsInIng =
  /^(?:.*thing|wing|ring|string|wedding|building|ceiling|painting|drawing|meeting|feeling|warning|blessing|sibling)$/;

interface Thing {
  /** The noun and the first word that describes it: "farm" and "old". */
  thing: string;
  first: string;
  /** The number of these words, and the word after them. */
  length: number;
  after: string;
  rest: string;
}

/** Reads the next words as a thing that can belong to somebody; undefined if they are none. */
function findThing({ next, classes, lexicon }: Place): Thing | undefined {
  const length = /^r?a{0,2}n+/.exec(classes)?.[0].length;
  if (!length) return undefined;
  const [first, thing, after] = [next[0]!.lower, next[length - 1]!.lower, next[length]?.lower ?? ''];
  // The lexicon has only American spellings, so an unknown word counts as a thing.
  const isThing = lexicon.isNoun(thing) || manyThings.has(thing) || !lexicon.knows(thing);
  // "The horse you're training", "who's gonna".
  const isDoing = first.endsWith('ing') && !thingsInIng.test(first);
  const isElse = isDoing || /^go(?:nna|tta)$/.test(first) || times.has(first) || times.has(thing);
  if (!isThing || isElse || lexicon.isAdjective(thing) || lexicon.baseOf(thing)) return undefined;
  return { thing, first, length, after, rest: classes.slice(length) };
}

const madeBy =
  /^(?:made|plated|soaked|stained|bound|carved|sewn|written|driven|fed|built|lined|covered|shaped|picked|eat)$/;

/** Whether “it’s”, “you’re”, “they’re”, “who’s” or “there” is written before a thing that belongs to somebody. */
export const needsPossessive = rule((place) => {
  const { word, before, isAfterVerb, opensClause, lexicon } = place;
  const found = findThing(place);
  if (!found) return false;
  const { thing, first, length, after, rest } = found;
  const isOne = lexicon.isSingular(thing) && !roles.has(thing);
  // "Who's rights", but "who's king".
  if (word === "who's") return isOne || (lexicon.isPlural(thing) && !roles.has(thing));
  // "You're local park": one thing would have an article.
  if (word === "you're" && isOne && (length > 1 || /^[vxpcdor]/.test(rest))) return true;
  if (word === 'there') {
    // "She had there run about", "over there people stared".
    if (before && opensClause && length === 1 && lexicon.isPlainVerb(first)) return false;
    if (/^(?:over|in|out|from|near|down|up|through)$/.test(before ?? '')) return !/^r?[xv]/.test(rest);
  }
  if (before && prepositions.has(before)) return !/^(?:who|that|which|like)$/.test(after);
  // "They're wolves", "it's winter".
  const mayBe = word !== 'there' && (word === "it's" || !isOne);
  if (opensClause) {
    if (rest.startsWith('x')) return !roles.has(thing);
    // "She knew there secret": no clause has begun.
    if (before && clauseVerbs.has(before) && /^(?:[.cp]|$)/.test(rest)) return !mayBe;
    // "It's hand made."
    return rest.startsWith('v') && isOne && !lexicon.isGerund(after) && !madeBy.test(after);
  }
  if (/^(?:is|are|was|were|isn't|wasn't|what's|that's|who's|where's|be)$/.test(before!))
    return word !== 'there' && !mayBe;
  return !restingVerbs.has(before!) && (/^(?:has|have|had)$/.test(before!) || isAfterVerb());
});

/** Words that can follow a possessive without a noun: "their young", "its first in years". */
const ownedAlone =
  /^(?:own|then|once|above|most|every|worth|virtually|first|second|third|last|next|best|worst|hardest|equal|equals|due|fill|two|three|young|old|sick|wounded|kind|future|potential|new|near|outside|inside|above|after|up|off)$/;

/** The word classes of next words that contain no thing, so that a possessive before them must be wrong. */
const nothingOwned = new RegExp(
  `^(?:${[
    '[dotps]', // "its a trap", "your in my way"
    'r+(?:[dopt]|\\.*$)', // "its just that"
    'r*v(?:[tp]|r?(?:\\.|$))', // "your dismissed"
    'r*a(?:[tsodpr]|c[dos]|\\.+$|\\.[cosdx]|$)', // "their very late, and ..."
  ].join('|')})`,
);

/**
 * Whether “its”, “your”, “their”, “whose” or “there” is written before words that cannot belong to anybody: "your
 * late".
 */
export const needsContraction = rule((place) => {
  const { word, before, opensClause, next, classes, lexicon } = place;
  const [first, second] = [next[0]!.lower, next[1]?.lower ?? ''];
  if (ownedAlone.test(first) || lexicon.isPlural(first)) return false;
  if (before && (prepositions.has(before) || restingVerbs.has(before))) return false;
  if (first === 'only' && !/^(?:a|the|been|me|you|him|her|us|them|because)$/.test(second)) return false;
  if (word === 'whose') return /^(?:[dp]|r+[dpta]|r*a[ptc.])/.test(classes) && !hasVerb(next, lexicon);
  if (!opensClause) return word !== 'there' && first !== 'all' && /^(?:[dot]|p[dot]|r+[dt])/.test(classes);
  const doing = first === 'not' || classes.startsWith('r') ? 1 : 0;
  if (next[doing] && lexicon.isGerund(next[doing].lower)) return isContractionBeforeGerund(place, doing);
  // "There not your friends", but "there the road ended".
  if (word === 'there') return /^(?:td|t?r*a[tsp.]|t?r*a$)/.test(classes) && !hasVerb(next, lexicon);
  if (/^(?:like|gonna|about|been)$/.test(first)) return /^[^.x]/.test(classes.slice(1));
  if (first === 'time') return /^(?:to|for|we|you|i|he|she|they)$/.test(second);
  // "I know your secret."
  if (before && clauseVerbs.has(before) && lexicon.isNoun(first) && /^a(?:\.|$)/.test(classes)) return false;
  return nothingOwned.test(classes);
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
  { before, isAfterPause, next, classes, lexicon }: Place,
  doing: number,
): boolean {
  const [verb, second, third] = next.slice(doing);
  if (verb!.lower === 'going' && second?.lower === 'to' && third?.text === third?.lower)
    return third !== undefined && lexicon.isPlainVerb(third.lower);
  // "Their singing voices."
  if (isAfterPause || /^a*n/.test(classes.slice(doing + 1))) return false;
  if (/^(?:being|having)$/.test(verb!.lower)) return !third && !!second && lexicon.isAdjective(second.lower);
  const rest = next.slice(doing + 1);
  // "If your looking for him, he has left."
  const end = rest.findIndex(({ text }) => text === ',');
  if (/^(?:if|when|while|unless|once|because)$/.test(before ?? '') && end !== -1) rest.length = end;
  else if (before && !/^(?:if|when|while|unless|because|that|know|think|sure|hope|and|but|so)$/.test(before))
    return false;
  return !hasVerb(rest, lexicon);
}
