import type { Lexicon } from '../../spelling/lexicon';
import type { Token } from '../../text/passage';
import { manyThings, oneThing } from '../phrases';

/** The rules that report a verb which does not agree with its subject. */
export type AgreementRule = 'BE_AGR' | 'THINGS_WAS' | 'ONE_OF_WAS' | 'EVERYONE_HAS' | 'HE_VERB_AGR';

export interface Subject {
  number: 'one' | 'many';
  /** The rule for this kind of subject. */
  ruleId: AgreementRule;
  /** The index of its verb in the sentence. */
  verb: number;
  /** True if any verb can be checked, and not only the forms of "be", "have" and "do". */
  isCertain?: boolean;
}

export interface Sentence {
  words: Token[];
  /** The shape of the sentence, from `readShape`. */
  shape: string;
  lexicon: Lexicon;
}

/** A word of a sentence at which a subject may begin. */
interface Start extends Sentence {
  at: number;
  /** The shape from here on, as far as a subject and its verb can reach. */
  ahead: string;
  /** The previous word in the same clause. */
  before: string | undefined;
}

/**
 * Returns the shape of a sentence, in which patterns find subjects and verbs: "the boy who lived above the shops was
 * asleep" gives "dnwvpdnxa". The letters are those of `readClasses`, and a few more: h for "he", "they" and other
 * subjects, w for "who", "which" and "that" after a noun, e for "there" and "here", "&" for "and", and the comma.
 */
export function readShape(words: Token[], classes: string, lexicon: Lexicon): string {
  const letters = words.map(({ lower }, index) => {
    const [before, letter] = [classes[index - 1], classes[index]!];
    if (lower === 'and') return '&';
    if (lower === ',') return ',';
    if (/^(?:i|you|he|she|it|we|they)$/.test(lower)) return 'h';
    if (/^t?here$/.test(lower)) return 'e';
    if (/^(?:who|which|that)$/.test(lower) && (before === 'n' || words[index - 1]?.lower === ',')) return 'w';
    // "The degree to which people are bored."
    if (/^(?:wh(?:ich|at|om|ose|y|ere|en)|how)$/.test(lower)) return 's';
    // "Both can do it", "these will be late".
    const isAfterSome = /^(?:both|all|th[eo]se|some|many|most)$/.test(words[index - 1]?.lower ?? '');
    if (isAfterSome && /^(?:can|will|must|may|might)$/.test(lower)) return 'x';
    // "She drank": the language model takes some past tenses for nouns.
    if (letter === 'n' && lexicon.baseOf(lower) && !lexicon.isNoun(lower)) return 'v';
    // "Her fingers moves": nothing is named after several things, so this is a verb.
    const isAfterMany = letter === 'n' && before === 'n' && lexicon.isPlural(words[index - 1]!.lower);
    return isAfterMany && lexicon.isVerb(lower.replace(/s$/, '')) ? 'v' : letter;
  });
  // "The far side", "the square": a thing must follow its article.
  return letters.join('').replace(/(?<=dr?)[va](?=[pxv,&.]|$)/g, 'n');
}

/*
 * Patterns of shapes. Their letters: n noun, a adjective or number, v verb, x auxiliary ("had"), d determiner ("the",
 * "my"), o pronoun ("him"), r adverb, p preposition, t "to" or "not", s "where", c "or", and those of `readShape`.
 */

/** "The old man", "men", "a burning house". */
export const thing = '(?:d{1,2}r?)?(?:a|v(?=a*n)){0,3}n+';
/** "In the yard", "of bread and ale", "with him". */
export const prepositionPhrase = `p+(?:${thing}(?:&a*n+)?|[oh])`;
/** A verb with its auxiliaries: "had slept". */
const action = 'r?(?:x+r?v|x+(?!r?[xv])|v)';
/** "Who lived above the shops". */
const whoLived = `w${action}(?:${thing}|[oh])?r?(?:${prepositionPhrase})*p?`;
/** "That he had borrowed". */
const thatHeBorrowed = `w(?:h|d{1,2}a*n+)${action}[rp]?(?:${prepositionPhrase})*`;
/** "She remembered", as in "the day she remembered was". */
const sheRemembered = `h${action}[rp]?(?=r?[xv])`;
const detail = `${prepositionPhrase}|${whoLived}|${thatHeBorrowed}|${sheRemembered}`;
const details = `(?:${detail}|,(?:${detail}|[arv&])+,)*`;

/** "The old man by the windows was", "one of the boys who had run away was". */
const phrase = new RegExp(`^(${thing}|[da]*[ado])(${details})r?[xv]`);
/** "The lamp and the old chair were", "he and his father were". */
const pair = new RegExp(`^(${thing}|h)&(${thing}|h)r?[xv]`);
/** "Were the windows". */
const question = new RegExp(`^x(${thing}|h)`);
/** "There were two doors", "behind the curtain were two doors". */
const inversion = new RegExp(`^(e|(?:p${thing})+)[xv]x?r?(${thing})(?!n)`);

/** Reads the subject that begins at a word, or the question or the "there was" that begins there. */
export function readSubject(sentence: Sentence, at: number): Subject | undefined {
  const { words, shape } = sentence;
  const ahead = shape.slice(at, at + 60);
  const start = { ...sentence, at, ahead, before: previousInClause(words, shape, at) };
  return (
    readPronoun(start) ??
    readQuestion(start) ??
    (beginsClause(start) ? (readInversion(start) ?? readPair(start) ?? readPhrase(start)) : undefined)
  );
}

/** The previous word in the same clause. The comma in "In the morning, the men ..." begins a new clause. */
function previousInClause(words: Token[], shape: string, at: number): string | undefined {
  const isLedIn = shape[at - 1] === ',' && /^[rpsc]/.test(shape) && !shape.slice(0, at - 1).includes(',');
  return isLedIn ? undefined : words[at - 1]?.lower;
}

const clauseOpeners =
  /^(?:["“‘—;:]|because|when|while|where|that|if|though|although|said|knew|thought|wish|wished|only)$/;

const opensPlainly = (before: string | undefined) => before === undefined || clauseOpeners.test(before);

function beginsClause({ words, shape, at, before }: Start): boolean {
  // "Washing dishes is hard work", but "nothing was left".
  if (/(?<!^(?:every|some|any|no)th)ing$/.test(words[at]!.lower)) return false;
  const earlier = words[at - 2]?.lower;
  // "The contrast between him and his sons" joins no clauses.
  if (before === 'and') return /[vx](?:.*,|[^p]*)&$/.test(shape.slice(0, at));
  // "All but Jane were there."
  if (before === 'but') return !/^(?:all|none|nobody|nothing|everyone)$/.test(earlier ?? '');
  // "Her questions after her sister were many."
  if (/^(?:after|before|since|until|as)$/.test(before ?? '')) return !/[nva]/.test(shape[at - 2] ?? '');
  return opensPlainly(before);
}

/**
 * Words after which the verb may have the form of a wish or a question: "if he were", "lest she fall", "should he go".
 */
const wishes =
  /^(?:if|though|although|as|wish|wished|wishes|would|should|unless|lest|until|till|before|ere|whether|suppose|that|than|were|had|did|do|does|let|may|might|can|could|will|must|whoever|whatever|(?:insist|order|ask|suggest|demand|propose|recommend)(?:s|ed|d)?)$/;

const mayBeOne = ({ words, shape, at, before }: Start) =>
  !/^(?:and|or|nor)$/.test(before ?? '') &&
  !/xt?$/.test(shape.slice(0, at)) &&
  !words.slice(Math.max(0, at - 6), at).some(({ lower }) => wishes.test(lower));

function readPronoun(start: Start): Subject | undefined {
  const { words, at, before } = start;
  const [word, next] = [words[at]!.lower, words[at + 1]?.lower];
  const many: Subject = { number: 'many', ruleId: 'BE_AGR', verb: at + 1, isCertain: true };
  if (/^wh(?:o|ich)$/.test(word)) return readRelative(start);
  if (/^(?:we|they)$/.test(word) || (word === 'you' && opensPlainly(before))) return many;
  // "He said it like a prayer."
  const isOne = /^s?he$/.test(word)
    ? next !== 'and'
    : /^(?:it|this)$/.test(word) && next !== 'like' && opensPlainly(before);
  return isOne && mayBeOne(start) ? { ...many, number: 'one', isCertain: word !== 'this' } : undefined;
}

/** Reads a relative clause: "the men who was", "Anna, who were", but not "a leader of men who was". */
function readRelative(start: Start): Subject | undefined {
  const { words, shape, at, lexicon } = start;
  const end = shape[at - 1] === ',' ? at - 1 : at;
  const [who, earlier] = [words[end - 1], words.slice(Math.max(0, at - 8), at)];
  if (!who || earlier.some(({ lower }) => /^(?:one|and|or|including|like)$/.test(lower))) return undefined;
  const isPerson = words[at]!.lower === 'who';
  // "The Dalmar who have come" are a people.
  const number = /(?:^|[^p])da*n$/.test(shape.slice(0, end))
    ? numberOf(who.lower, lexicon)
    : isPerson && isName(who, lexicon) && !/dn$/.test(shape.slice(0, end))
      ? 'one'
      : undefined;
  if (!number || (number === 'one' && !(isPerson && mayBeOne(start)))) return undefined;
  return { number, ruleId: 'THINGS_WAS', verb: at + 1, isCertain: number === 'many' };
}

/** Reads a question, in which the verb comes first: "was the windows open", "why has they gone", "do he know". */
function readQuestion({ words, at, ahead, before = ':', lexicon }: Start): Subject | undefined {
  const isAsked = at === 1 && /^(?:where|what|why|how|when)$/.test(before);
  const [all, subject] = isAsked || /^["“‘—;:]$/.test(before) ? (question.exec(ahead) ?? []) : [];
  if (!all || !subject) return undefined;
  const last = words[at + all.length - 1]!.lower;
  if (subject.startsWith('d') && numberOf(last, lexicon) === 'many')
    return { number: 'many', ruleId: 'THINGS_WAS', verb: at };
  if (/^(?:you|we|they)$/.test(last)) return { number: 'many', ruleId: 'BE_AGR', verb: at };
  // "Were he here, ..." is a wish.
  return /^s?he$/.test(last) && words[at]!.lower !== 'were'
    ? { number: 'one', ruleId: 'BE_AGR', verb: at }
    : undefined;
}

const inversionOpeners =
  /^(?:t?here|on|in|behind|under|beneath|beside|across|above|below|over|at|against|between|from|inside|near|by)$/;

/** Reads a sentence whose subject follows its verb: "there was footsteps", "behind the curtain was two doors". */
function readInversion(start: Start): Subject | undefined {
  const { words, shape, at, ahead, lexicon } = start;
  const [all, opening, subject] = inversionOpeners.test(words[at]!.lower)
    ? (inversion.exec(ahead) ?? [])
    : [];
  if (!all || !opening || !subject) return undefined;
  const end = at + all.length;
  const number = numberOf(words[end - 1]!.lower, lexicon);
  // "There were a man, a woman and a child."
  const isOne =
    opening === 'e' &&
    /^an?$/.test(words[end - subject.length]!.lower) &&
    /^(?:[ps.w]|$)/.test(shape.slice(end)) &&
    mayBeOne(start);
  if (!number || (number === 'one' && !isOne)) return undefined;
  return { number, ruleId: 'THINGS_WAS', verb: at + opening.length, isCertain: number === 'many' };
}

const kin = /^(?:mother|father|brother|sister|wife|husband|son|daughter|aunt|uncle|boy|girl)$/;

/** Reads two subjects: "the lamp and the old chair", "he and his father". */
function readPair({ words, at, ahead, before, lexicon }: Start): Subject | undefined {
  const [all, one, other] = before === 'and' ? [] : (pair.exec(ahead) ?? []);
  if (!all || !one || !other) return undefined;
  const verb = at + all.length - 1;
  const [first, second, last] = [words[at]!, words[at + one.length + 1]!, words[verb - 1]!];
  const areNames = [first, second].every(({ text, lower }) => text !== lower);
  // "Romeo and Juliet is a play."
  if (areNames && /^(?:is|has)/.test(words[verb]!.lower)) return undefined;
  // Not "another moment and ..." nor "his help and support", which may be one thing.
  const areTwo =
    /^(?:he|she|i)$/.test(first.lower) ||
    (one.length === 1
      ? areNames
      : !/^(?:every|each|no|another|one|that|this)$/.test(first.lower) &&
        (/^[dh]/.test(other) || kin.test(last.lower) || numberOf(last.lower, lexicon) === 'many'));
  return areTwo ? { number: 'many', ruleId: 'THINGS_WAS', verb, isCertain: true } : undefined;
}

/** Reads a subject with its details: "the old man by the windows", "one of the boys who had run away". */
function readPhrase(start: Start): Subject | undefined {
  const { words, shape, at, ahead, before } = start;
  const [all, own, rest] = phrase.exec(ahead) ?? [];
  if (!all || !own || rest === undefined) return undefined;
  // "The sight that meets the men is ...": its "meets" may look like several.
  if (before === 'that' && shape[at] !== 'd') return undefined;
  const verb = at + all.length - 1;
  const [number, ruleId] = readNumber(start, own, rest);
  if (!number || (number === 'one' && !mayBeOne(start))) return undefined;
  const [first, last] = [words[at]!.lower, words[at + own.length - 1]!.lower];
  // "Everybody sit down!" is an order.
  const isSomebody = ruleId === 'EVERYONE_HAS' && (rest !== '' || !first.startsWith('every'));
  // "The old watch he wore", "a night watch on the walls": only an object would show that "watch" is a verb here.
  const followers = number === 'many' || rest ? /^[doprastv]/ : /^[do]/;
  const isCertain =
    (shape[at] === 'd' || isSomebody) &&
    !/^(?:this|that|all|no|such|any)$/.test(first) &&
    // "God help him", "the devil take it".
    !/^(?:god|lord|heaven|devil)$/.test(last) &&
    followers.test(shape.slice(verb + 1));
  return { number, ruleId, verb, isCertain };
}

/** Numbers told by the first words of a subject and the word after it. */
const numbers: [opening: RegExp, Subject['number'], AgreementRule][] = [
  [/^(?:every|some|no)(?:one|body|thing)\b/, 'one', 'EVERYONE_HAS'],
  [/\b(?:one|each) of$|^the number of$/, 'one', 'ONE_OF_WAS'],
  [/\bneither of$/, 'one', 'THINGS_WAS'],
  [/\b(?:both|several|many|few|two|three|four|five|six) of$|^th[eo]se \S+$/, 'many', 'THINGS_WAS'],
];

function readNumber(
  { words, shape, at, lexicon }: Start,
  own: string,
  rest: string,
): [number: Subject['number'] | undefined, ruleId: AgreementRule] {
  const end = at + own.length;
  const opening = Array.from(words.slice(at, end + 1), ({ lower }) => lower).join(' ');
  const told = numbers.find(([pattern]) => pattern.test(opening));
  if (told) return [told[1], told[2]];
  // "The rest of the apples were", "the rest of the bread was".
  const part = /\b(?:some|most|all|half|rest) of$/.test(opening) && new RegExp(`^p${thing}`).exec(rest)?.[0];
  const noun = words[part ? end + part.length - 1 : end - 1]!;
  const number = numberOf(noun.lower, lexicon);
  const hasDeterminer = shape[at] === 'd';
  if (own.endsWith('n') && !hasDeterminer && isName(noun, lexicon)) return ['one', 'THINGS_WAS'];
  // "Man is ..."
  const isPlain = number === 'many' || (!part && hasDeterminer);
  const isNoun = part || (own.endsWith('n') && noun.text === noun.lower);
  return [isNoun && isPlain ? number : undefined, 'THINGS_WAS'];
}

/** Nouns that do not tell whether their verb is singular or plural: "the crew was tired", "the crew were tired". */
export const unclearNumber = new Set(
  `acquaintance chief panel family group duo trio cast club choir band version crew party lot staff team pack crowd herd gang council company army guard court public majority
  minority number couple pair dozen hundred thousand rest half most police variety range series quantity amount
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
  if (noun === 'news') return 'one';
  if (unclearNumber.has(noun) || oneThing.has(noun)) return undefined;
  const isMen = noun.endsWith('men') && lexicon.knows(noun.replace(/men$/, 'man'));
  if (isMen || manyThings.has(noun) || lexicon.isPlural(noun)) return 'many';
  return lexicon.isSingular(noun) || manyThings.has(`${noun}s`) ? 'one' : undefined;
}
