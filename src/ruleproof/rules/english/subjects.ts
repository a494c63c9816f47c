import type { Lexicon } from '../../spelling/lexicon';
import type { Token } from '../../text/passage';
import { manyThings, oneThing } from '../phrases';

/** The kind of disagreement, which decides the rule that reports it. */
export type SubjectKind = 'pronoun' | 'thing' | 'verb';

export interface Subject {
  number: 'one' | 'many';
  kind: SubjectKind;
  /** The index of its verb in the sentence. */
  verb: number;
  /** True if any verb can be checked, and not only the forms of "be" and "have". */
  isCertain?: boolean;
}

/** A word of a sentence at which a subject may begin. */
interface Place {
  words: Token[];
  /** The classes of the words, in the letters of `readClasses`. */
  classes: string;
  at: number;
  /** The previous word in the same clause. */
  before: string | undefined;
  lexicon: Lexicon;
}

/** The previous word in the same clause. The comma in "In the morning, the men ..." begins a new clause. */
function previousInClause(words: Token[], classes: string, at: number): string | undefined {
  const isLedIn =
    words[at - 1]?.text === ',' &&
    /^[rpsc]/.test(classes) &&
    !words.slice(Math.max(0, at - 20), at - 1).some(({ text }) => text === ',');
  return isLedIn ? undefined : words[at - 1]?.lower;
}

export function readSubject(
  words: Token[],
  classes: string,
  at: number,
  lexicon: Lexicon,
): Subject | undefined {
  const place = { words, classes, at, before: previousInClause(words, classes, at), lexicon };
  return (
    readPronoun(place) ??
    (beginsClause(place) ? (readExistence(place) ?? readPair(place) ?? readPhrase(place)) : undefined)
  );
}

const clauseOpeners =
  /^(?:["“‘—;:]|because|when|while|where|that|if|though|although|said|knew|thought|wish|wished)$/;

function beginsClause({ words, classes, at, before }: Place): boolean {
  const earlier = words[at - 2]?.lower;
  // "The contrast between him and his sons" joins no clauses.
  if (before === 'and') return earlier === ',' && /[vx]/.test(classes.slice(0, at));
  // "All but Jane were there."
  if (before === 'but') return !/^(?:all|none|nobody|nothing|everyone)$/.test(earlier ?? '');
  // "Her questions after her sister were many."
  if (/^(?:after|before|since|until|as)$/.test(before ?? '')) return !/[nva]/.test(classes[at - 2] ?? '');
  return before === undefined || clauseOpeners.test(before);
}

/**
 * Words after which the verb may have the form of a wish or a question: "if he were", "lest she fall", "should he go".
 */
const wishes =
  /^(?:if|though|although|as|wish|wished|wishes|would|should|unless|lest|until|till|before|ere|whether|suppose|that|than|were|had|did|do|does|let|may|might|can|could|will|must|whoever|whatever|(?:insist|order|ask|suggest|demand|propose|recommend)(?:s|ed|d)?)$/;

const mayBeOne = ({ words, classes, at, before }: Place) =>
  !/^(?:and|or|nor)$/.test(before ?? '') &&
  !/xt?$/.test(classes.slice(0, at)) &&
  !words.slice(Math.max(0, at - 6), at).some(({ lower }) => wishes.test(lower));

function readPronoun(place: Place): Subject | undefined {
  const { words, at, before } = place;
  const next = words[at + 1]?.lower;
  const many: Subject = { number: 'many', kind: 'pronoun', verb: at + 1, isCertain: true };
  const one: Subject = { ...many, number: 'one' };
  switch (words[at]!.lower) {
    case 'we':
    case 'they':
      // "Nor are they friends."
      return place.classes[at - 1] === 'x' ? undefined : many;
    case 'he':
    case 'she':
      return mayBeOne(place) && next !== 'and' ? one : undefined;
    case 'it':
    case 'this':
      // "He said it like a prayer."
      return mayBeOne(place) && opensPlainly(before) && next !== 'like'
        ? { ...one, isCertain: words[at]!.lower === 'it' }
        : undefined;
    case 'you':
      return opensPlainly(before) ? many : undefined;
    case 'who':
      return readRelative(place);
    default:
      return undefined;
  }
}

/** Reads a relative clause: "the men who was", "Anna, who were", but not "a leader of men who was". */
function readRelative({ words, classes, at, before, lexicon }: Place): Subject | undefined {
  const who = before === ',' ? words[at - 2] : words[at - 1];
  const earlier = words.slice(Math.max(0, at - 8), at);
  if (!who || earlier.some(({ lower }) => /^(?:one|and|or|including|like)$/.test(lower))) return undefined;
  const areMany = /(?:^|[^p])da*n$/.test(classes.slice(0, at)) && numberOf(who.lower, lexicon) === 'many';
  // "The Dalmar who have come" are a people.
  const isPeople = /dn\.?$/.test(classes.slice(0, at));
  if (!areMany && (isPeople || !isName(who, lexicon))) return undefined;
  return { number: areMany ? 'many' : 'one', kind: 'thing', verb: at + 1, isCertain: true };
}

const opensPlainly = (before: string | undefined) => before === undefined || clauseOpeners.test(before);

/** Reads a sentence with "there" or "here": "there was footsteps", "there were a man", "here is the keys". */
function readExistence(place: Place): Subject | undefined {
  const { words, classes, at, lexicon } = place;
  if (!/^t?here$/.test(words[at]!.lower)) return undefined;
  const length = /^d?r?a{0,3}n+/.exec(classes.slice(at + 2, at + 12))?.[0].length ?? 0;
  const [article, thing, after] = [words[at + 2], words[at + 1 + length], words[at + 2 + length]];
  if (!length || !thing || thing.text !== thing.lower || after?.lower === "'s") return undefined;
  const number = numberOf(thing.lower, lexicon);
  const isOne = /^an?$/.test(article!.lower);
  if (isOne !== (number === 'one') || /^(?:one|every|each|many)$/.test(article!.lower)) return undefined;
  // "There were a man and a woman."
  if (
    isOne &&
    !(mayBeOne(place) && /^(?:[ps.]|$)/.test(classes.slice(at + 2 + length)) && after?.text !== ',')
  )
    return undefined;
  return number && { number, kind: 'thing', verb: at + 1 };
}

/** The word classes of two subjects and their verb: "the lamp and the old chair", "he and his father". */
const twoSubjects = /^(dr?a{0,2}n+(?=cd)|[no])c(?:dr?a{0,2}n+|n)r?[xv]/;

function readPair({ words, classes, at, before }: Place): Subject | undefined {
  const [all, one] = before === 'and' ? [] : (twoSubjects.exec(classes.slice(at, at + 40)) ?? []);
  if (!all || !one || words[at + one.length]!.lower !== 'and') return undefined;
  const [first, second] = [words[at]!, words[at + one.length + 1]!];
  // Not "another moment and ..." nor "rain and ...", which may be one thing.
  const areTwo =
    one.length > 1
      ? !/^(?:every|each|no|another|one|that|this)$/.test(first.lower)
      : /^(?:he|she|i)$/.test(first.lower) || [first, second].every(({ text, lower }) => text !== lower);
  const verb = at + all.length - 1;
  // "Romeo and Juliet is a play."
  const isTitle =
    first.text !== first.lower && second.text !== second.lower && /^(?:is|has)/.test(words[verb]!.lower);
  return areTwo && !isTitle ? { number: 'many', kind: 'thing', verb, isCertain: true } : undefined;
}

/**
 * The word classes of a subject and its verb, such as "the old man by the windows". The first group ends with the noun
 * that the verb must agree with.
 */
const phrase = /^((?:d{1,2}r?)?(?:a|v(?=a?n)){0,2}n+|[od](?=p))((?:pd?r?a{0,2}n+)*)r?[xv]/;

const oneByOne = /^(?:everyone|everybody|everything|nobody|nothing|somebody|someone|something|neither|each)$/;

function readPhrase(place: Place): Subject | undefined {
  const { words, classes, at, before, lexicon } = place;
  const [all, own, rest] = phrase.exec(classes.slice(at, at + 40)) ?? [];
  if (!all || !own || words[at]!.lower.endsWith('ing')) return undefined;
  // "The sight that meets the men is ...": its "meets" may look like several.
  if (before === 'that' && classes[at] !== 'd') return undefined;
  const verb = at + all.length - 1;
  const head = words[at + own.length - 1]!;
  // "The way the mill works is ...", "what the men said is ...".
  const hasClause = own.endsWith('nn') && lexicon.isVerb(head.lower.replace(/s$/, ''));
  if (hasClause || words.slice(at + 1, verb).some(({ lower }) => /^(?:what|which|that|given)$/.test(lower)))
    return undefined;
  const hasOwner = classes[at] === 'd';
  const isPerson = !hasOwner && isName(head, lexicon);
  const isOneByOne = oneByOne.test(head.lower);
  if (/^[od]$/.test(own) && !isOneByOne) return undefined;
  const isCommon = head.text === head.lower || (head === words[0] && manyThings.has(head.lower));
  const number = isPerson || isOneByOne ? 'one' : isCommon ? numberOf(head.lower, lexicon) : undefined;
  if (!number || (number === 'one' && !(mayBeOne(place) && (hasOwner || isPerson || isOneByOne))))
    return undefined;
  if (before === 'and' && !(hasOwner && number === 'many')) return undefined;
  const isCertain =
    (hasOwner || isOneByOne) &&
    !/^(?:this|these|those|that|all|no|such|any)$/.test(words[at]!.lower) &&
    // "God help him", "the devil take it"; "after a while take it out".
    !/^(?:god|lord|heaven|devil)$/.test(head.lower) &&
    !/^(?:after|before|until|since|as)$/.test(before ?? '') &&
    // "The old watch he wore" is no watching.
    /^[do]/.test(classes.slice(verb + 1)) &&
    !/^(?:i|he|she|we|they)$/.test(words[verb + 1]!.lower) &&
    (!rest || isOneByOne || (number === 'one' && words[at + own.length]!.lower === 'of'));
  return { number, kind: 'thing', verb, isCertain };
}

/** Singular nouns that can have a plural verb: "the crew were tired". */
export const groups = new Set(
  `family group duo trio cast club choir band version crew party lot staff team pack crowd herd gang council company army guard court public majority
  minority number couple pair dozen hundred thousand rest half most police people variety range series quantity amount
  village town house household congregation class committee jury press enemy clan tribe kind sort type handful bunch batch
  score remainder seconds days years hours minutes months weeks pounds dollars miles feet inches yards times cents lots thirds
  halves quarters third quarter part percent cattle fish sheep deer data media audience government world living dying`.split(
    /\s+/,
  ),
);

/** Whether a word is a name of a person and not that of a people. */
const isName = ({ text, lower }: Token, lexicon: Lexicon) =>
  text !== lower && /[aeiouy]/.test(lower) && !lexicon.knows(lower) && !/(?:s|ese|ish|x)$/.test(lower);

function numberOf(noun: string, lexicon: Lexicon): 'one' | 'many' | undefined {
  if (groups.has(noun) || oneThing.has(noun)) return undefined;
  if (manyThings.has(noun) || lexicon.isPlural(noun)) return 'many';
  return lexicon.isSingular(noun) || manyThings.has(`${noun}s`) ? 'one' : undefined;
}
