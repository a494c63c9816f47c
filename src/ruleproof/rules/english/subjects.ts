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

/** A word of a sentence at which a subject may begin. */
interface Place {
  words: Token[];
  /** The shape of the sentence, from `readShape`. */
  shape: string;
  at: number;
  /** The previous word in the same clause. */
  before: string | undefined;
  lexicon: Lexicon;
}

/**
 * Returns the shape of a sentence, in which patterns find subjects and verbs: "the boy who lived above the shops was
 * asleep" gives "dnwvpdnxa". The letters are those of `readClasses`, and four more: h for "he", "they" and other
 * subjects, w for "who", "which" and "that" after a noun, "&" for "and", and the comma.
 */
export function readShape(words: Token[], classes: string, lexicon: Lexicon): string {
  const letters = words.map(({ lower }, index) => {
    if (lower === 'and') return '&';
    if (lower === ',') return ',';
    if (/^(?:i|you|he|she|it|we|they)$/.test(lower)) return 'h';
    const [before, letter] = [classes[index - 1], classes[index]!];
    if (/^(?:who|which|that)$/.test(lower) && (before === 'n' || words[index - 1]?.lower === ',')) return 'w';
    // "The degree to which people are bored."
    if (/^(?:wh(?:ich|at|om|ose|y|ere|en)|how)$/.test(lower)) return 's';
    // "Her fingers moves": nothing is named after several things, so this is a verb.
    const isAfterMany = letter === 'n' && before === 'n' && lexicon.isPlural(words[index - 1]!.lower);
    return isAfterMany && lexicon.isVerb(lower.replace(/s$/, '')) ? 'v' : letter;
  });
  // "The far side", "the square": a thing must follow its article.
  return letters.join('').replace(/(?<=dr?)[va](?=[pxv,&.]|$)/g, 'n');
}

/** "The old man", "men", "a burning house". */
const thing = '(?:d{1,2}r?)?(?:a|v(?=a*n)){0,3}n+';
/** "In the yard", "of bread and ale", "with him". */
const place = `p+(?:${thing}(?:&a*n+)?|[oh])`;
/** A verb with its auxiliaries: "had slept". */
const action = 'r?(?:x+r?v|x+(?!r?[xv])|v)';
/** "Who lived above the shops", "that he had borrowed", "she remembered". */
const clause = `(?:w${action}(?:${thing}|[oh])?r?(?:${place})*|w(?:h|d{1,2}a*n+)${action}[rp]?(?:${place})*|h${action}[rp]?)`;
const details = `(?:${place}|${clause}|,(?:${place}|${clause})+,)*`;

const phrase = new RegExp(`^(${thing}|[da]*[ado])(${details})r?[xv]`);
const pair = new RegExp(`^(d[ar]*n+|[hn])&(${thing}|h)r?[xv]`);
const question = new RegExp(`^x(${thing}|h)`);
const placeFirst = new RegExp(`^(?:p${thing})+[xv](${thing})(?!r?[xv&])`);

/** The previous word in the same clause. The comma in "In the morning, the men ..." begins a new clause. */
function previousInClause(words: Token[], shape: string, at: number): string | undefined {
  const isLedIn = shape[at - 1] === ',' && /^[rpsc]/.test(shape) && !shape.slice(0, at - 1).includes(',');
  return isLedIn ? undefined : words[at - 1]?.lower;
}

export function readSubject(
  words: Token[],
  shape: string,
  at: number,
  lexicon: Lexicon,
): Subject | undefined {
  const found = { words, shape, at, before: previousInClause(words, shape, at), lexicon };
  return (
    readPronoun(found) ??
    readQuestion(found) ??
    (beginsClause(found) ? (readExistence(found) ?? readPair(found) ?? readPhrase(found)) : undefined)
  );
}

const clauseOpeners =
  /^(?:["“‘—;:]|because|when|while|where|that|if|though|although|said|knew|thought|wish|wished)$/;

const opensPlainly = (before: string | undefined) => before === undefined || clauseOpeners.test(before);

function beginsClause({ words, shape, at, before }: Place): boolean {
  const earlier = words[at - 2]?.lower;
  // "The contrast between him and his sons" joins no clauses.
  if (before === 'and') return earlier === ',' && /[vx]/.test(shape.slice(0, at));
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

const mayBeOne = ({ words, shape, at, before }: Place) =>
  !/^(?:and|or|nor)$/.test(before ?? '') &&
  !/xt?$/.test(shape.slice(0, at)) &&
  !words.slice(Math.max(0, at - 6), at).some(({ lower }) => wishes.test(lower));

function readPronoun(found: Place): Subject | undefined {
  const { words, shape, at, before } = found;
  const next = words[at + 1]?.lower;
  const many: Subject = { number: 'many', ruleId: 'BE_AGR', verb: at + 1, isCertain: true };
  const one: Subject = { ...many, number: 'one' };
  switch (words[at]!.lower) {
    case 'we':
    case 'they':
      // "Nor are they friends."
      return shape[at - 1] === 'x' ? undefined : many;
    case 'he':
    case 'she':
      return mayBeOne(found) && next !== 'and' ? one : undefined;
    case 'it':
    case 'this':
      // "He said it like a prayer."
      return mayBeOne(found) && opensPlainly(before) && next !== 'like'
        ? { ...one, isCertain: words[at]!.lower === 'it' }
        : undefined;
    case 'you':
      return opensPlainly(before) ? many : undefined;
    case 'who':
    case 'which':
      return readRelative(found);
    default:
      return undefined;
  }
}

/** Reads a relative clause: "the men who was", "Anna, who were", but not "a leader of men who was". */
function readRelative(found: Place): Subject | undefined {
  const { words, shape, at, lexicon } = found;
  const end = shape[at - 1] === ',' ? at - 1 : at;
  const who = words[end - 1];
  const earlier = words.slice(Math.max(0, at - 8), at);
  if (!who || earlier.some(({ lower }) => /^(?:one|and|or|including|like)$/.test(lower))) return undefined;
  const areMany = /(?:^|[^p])da*n$/.test(shape.slice(0, end)) && numberOf(who.lower, lexicon) === 'many';
  // "The Dalmar who have come" are a people.
  const isPeople = /dn$/.test(shape.slice(0, end));
  if (
    /(?:^|[^p])da*n$/.test(shape.slice(0, end)) &&
    numberOf(who.lower, lexicon) === 'one' &&
    words[at]!.lower === 'who' &&
    mayBeOne(found)
  )
    return { number: 'one', ruleId: 'THINGS_WAS', verb: at + 1 };
  if (!areMany && (isPeople || words[at]!.lower === 'which' || !isName(who, lexicon))) return undefined;
  return { number: areMany ? 'many' : 'one', ruleId: 'THINGS_WAS', verb: at + 1, isCertain: true };
}

/** Reads a question, in which the verb comes first: "was the windows open", "why has they gone", "do he know". */
function readQuestion({ words, shape, at, before, lexicon }: Place): Subject | undefined {
  if (!/^(?:["“‘—;:]|where|what|why|how|when)$/.test(before ?? ':') || (/^\w/.test(before ?? '') && at > 1))
    return undefined;
  const [all, subject] = question.exec(shape.slice(at)) ?? [];
  if (!all || !subject) return undefined;
  const last = words[at + all.length - 1]!.lower;
  if (subject !== 'h') {
    const number = subject.startsWith('d') ? numberOf(last, lexicon) : undefined;
    return number === 'many' ? { number, ruleId: 'THINGS_WAS', verb: at } : undefined;
  }
  if (/^(?:you|we|they)$/.test(last)) return { number: 'many', ruleId: 'BE_AGR', verb: at };
  // "Were he here, ..." is a wish.
  const isWish = words[at]!.lower === 'were';
  return /^s?he$/.test(last) && !isWish ? { number: 'one', ruleId: 'BE_AGR', verb: at } : undefined;
}

/**
 * Reads a sentence whose subject follows its verb: "there was footsteps", "there were a man", "here is the keys",
 * "behind the curtain was two doors".
 */
function readExistence(found: Place): Subject | undefined {
  const { words, shape, at, lexicon } = found;
  const [opening, door] = placeFirst.exec(shape.slice(at)) ?? [];
  const isPlace =
    /^(?:on|in|behind|under|beneath|beside|above|below|over|at|against|between|from|inside|near|around)$/.test(
      words[at]!.lower,
    );
  if (isPlace && opening && door && numberOf(words[at + opening.length - 1]!.lower, lexicon) === 'many')
    return {
      number: 'many',
      ruleId: 'THINGS_WAS',
      verb: at + opening.length - door.length - 1,
      isCertain: true,
    };
  if (!/^t?here$/.test(words[at]!.lower)) return undefined;
  const length = /^d?r?a{0,3}n+/.exec(shape.slice(at + 2, at + 12))?.[0].length ?? 0;
  const [article, thing, after] = [words[at + 2], words[at + 1 + length], words[at + 2 + length]];
  if (!length || !thing || thing.text !== thing.lower || after?.lower === "'s") return undefined;
  const number = numberOf(thing.lower, lexicon);
  const isOne = /^an?$/.test(article!.lower);
  if (isOne !== (number === 'one') || /^(?:one|every|each|many)$/.test(article!.lower)) return undefined;
  // "There were a man and a woman."
  if (
    isOne &&
    !(mayBeOne(found) && /^(?:[ps.w]|$)/.test(shape.slice(at + 2 + length)) && after?.text !== ',')
  )
    return undefined;
  return number && { number, ruleId: 'THINGS_WAS', verb: at + 1 };
}

/** Reads two subjects: "the lamp and the old chair", "he and his father". */
function readPair({ words, shape, at, before, lexicon }: Place): Subject | undefined {
  const [all, one, other] = before === 'and' ? [] : (pair.exec(shape.slice(at)) ?? []);
  if (!all || !one || !other) return undefined;
  const [first, second] = [words[at]!, words[at + one.length + 1]!];
  // Not "another moment and ..." nor "rain and ...", which may be one thing.
  const areTwo =
    one.length > 1
      ? !/^(?:every|each|no|another|one|that|this)$/.test(first.lower)
      : /^(?:he|she|i)$/.test(first.lower) || [first, second].every(({ text, lower }) => text !== lower);
  const verb = at + all.length - 1;
  // "His face and hands" are several things, "his help and support" may be one.
  if (one.length > 1 && /^[^dh]/.test(other) && numberOf(words[verb - 1]!.lower, lexicon) !== 'many')
    return undefined;
  // "Romeo and Juliet is a play."
  const isTitle =
    first.text !== first.lower && second.text !== second.lower && /^(?:is|has)/.test(words[verb]!.lower);
  return areTwo && !isTitle ? { number: 'many', ruleId: 'THINGS_WAS', verb, isCertain: true } : undefined;
}

const oneByOne = /^(?:everyone|everybody|everything|nobody|nothing|somebody|someone|something)$/;
const oneOfThem = /^(?:one|each|neither)$/;
/** "The number of ships was growing", but "a number of ships were missing". */
const isTheNumber = (words: Token[], at: number) =>
  words[at]!.lower === 'the' && words[at + 1]?.lower === 'number';
const manyOfThem = /^(?:both|several|many|few|two|three|four|five|six|seven|eight|nine|ten)$/;
const partOfThem = /^(?:some|most|all|half|rest)$/;

/** Reads a subject with its details: "the old man by the windows", "one of the boys who had run away". */
function readPhrase(found: Place): Subject | undefined {
  const { words, shape, at, before, lexicon } = found;
  const [all, own, rest] = phrase.exec(shape.slice(at)) ?? [];
  if (!all || !own || rest === undefined || /[^h]ing$/.test(words[at]!.lower)) return undefined;
  // "The sight that meets the men is ...": its "meets" may look like several.
  if (before === 'that' && shape[at] !== 'd') return undefined;
  const verb = at + all.length - 1;
  const head = words[at + own.length - 1]!;
  const isOf = words[at + own.length]?.lower === 'of';
  const ruleId = oneByOne.test(head.lower)
    ? 'EVERYONE_HAS'
    : isOf && (/^(?:one|each)$/.test(head.lower) || isTheNumber(words, at))
      ? 'ONE_OF_WAS'
      : 'THINGS_WAS';
  const parts = new RegExp(`^p${thing}`).exec(rest)?.[0].length ?? 0;
  const isManyThings = parts > 0 && numberOf(words[at + own.length + parts - 1]!.lower, lexicon) === 'many';
  const hasOwner = shape[at] === 'd';
  const isPerson = own.endsWith('n') && !hasOwner && isName(head, lexicon);
  const isCommon = head.text === head.lower || (head === words[0] && manyThings.has(head.lower));
  const number =
    ruleId !== 'THINGS_WAS' || isPerson || (isOf && oneOfThem.test(head.lower))
      ? 'one'
      : isOf && (manyOfThem.test(head.lower) || (partOfThem.test(head.lower) && isManyThings))
        ? 'many'
        : isCommon && /n$/.test(own)
          ? numberOf(head.lower, lexicon)
          : undefined;
  const isOne = hasOwner || isPerson || isOf || ruleId === 'EVERYONE_HAS';
  const areMany = /^th[eo]se$/.test(words[at]!.lower);
  if (!number || (number === 'one' && !(isOne && !areMany && mayBeOne(found)))) return undefined;
  if (before === 'and' && !(hasOwner && number === 'many')) return undefined;
  const isCertain =
    (hasOwner || (ruleId === 'EVERYONE_HAS' && rest !== '')) &&
    !/^(?:this|that|all|no|such|any)$/.test(words[at]!.lower) &&
    // "God help him", "the devil take it"; "after a while take it out".
    !/^(?:god|lord|heaven|devil)$/.test(head.lower) &&
    !/^(?:after|before|until|since|as)$/.test(before ?? '') &&
    // "The old watch he wore" is no watching.
    (number === 'many' ? /^[doprasv]/ : /^[dopras]/).test(shape.slice(verb + 1)) &&
    words[verb + 1]!.lower !== 'of';
  return { number, ruleId, verb, isCertain };
}

/** Singular nouns that can have a plural verb: "the crew were tired". */
export const groups = new Set(
  `acquaintance chief panel family group duo trio cast club choir band version crew party lot staff team pack crowd herd gang council company army guard court public majority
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
  if (noun === 'people') return 'many';
  if (groups.has(noun) || oneThing.has(noun)) return undefined;
  const isMen = noun.endsWith('men') && lexicon.knows(noun.replace(/men$/, 'man'));
  if (isMen || manyThings.has(noun) || lexicon.isPlural(noun)) return 'many';
  return lexicon.isSingular(noun) || manyThings.has(`${noun}s`) ? 'one' : undefined;
}
