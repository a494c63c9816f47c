import { irregularVerbs } from '../../spelling/irregular-verbs';
import type { Lexicon } from '../../spelling/lexicon';
import type { Passage, Token } from '../../text/passage';
import { readClasses } from '../../text/word-classes';
import type { Facts, Hit, Rule } from '../rule';
import { prepositionPhrase, readShape, thing } from './subjects';

export const commaBeforeAnd: Rule = {
  id: 'COMMA_BEFORE_AND',
  message: 'Consider adding a comma before "and" when joining two independent clauses.',
  category: 'GRAMMAR',
  find: findCommaBeforeAndFindings,
  wrong: [
    'She [laughed and] he left. → laughed, and',
    'She kissed [Émile and] he left. → Émile, and',
    'The old dog [barked and] the cat ran off. → barked, and',
    'She opened the [door and] the wind blew in. → door, and',
    'Then the rain [stopped and] Tom went out. → stopped, and',
    'In the yard it was [cold and] nobody spoke. → cold, and',
    'He wanted to [stay and] she wanted to go. → stay, and',
    '“I know,” she [said and] he believed her. → said, and',
  ],
  right: [
    'She laughed  and he left.',
    'She opened the door and the window.',
    // The "and" joins two subjects.
    'Tom and he had been friends.',
    'My old mother and I lived by the sea.',
    'He passed the house my mother and I had built.',
    'He knew the boy and Mary were lost.',
    // It joins two parts of a subordinate clause.
    'If she came and he left, nobody would know.',
    'She thought he was asleep and he was glad.',
    'There was a time when he sang and she danced.',
    // The second verb is a participle.
    'She washed the plates and the cups stacked beside them.',
    'The door was locked and the windows barred.',
    'He stood there, his hands tied and his eyes closed.',
    'She walked on, the rain falling and the wind rising.',
    // The first part is a condition.
    'One more word and he would scream.',
    // The words are repeated for their sound.
    'He ran and he ran.',
    // People seldom pause there when they speak.
    '“I asked him and he said no.”',
  ],
};

/** Words that open a subordinate clause, in which "and" needs no comma. After "between" it joins no clauses either. */
const subordinates =
  /^(?:when|whenever|while|if|because|although|though|once|unless|until|whether|that|than|what|whatever|where|wherever|how|why|who|whom|whose|which|between)$/;
/** Verbs before a clause without "that", as in "He knew the boy and Mary were lost." */
const takesClause =
  /^(?:(?:think|know|say|believe|hope|wish|feel|hear|see|watch|find|let|make|mean|imagine|remember|dream|swear|fear|guess|realise|realize)s?|thought|knew|said|believed|hoped|wished|felt|heard|saw|watched|found|made|told|meant|showed|imagined|remembered|dreamed|dreamt|swore|feared|guessed|realised|realized)$/;

const subject = `[heo]|${thing}(?:${prepositionPhrase})*`;
/** The words after the first verb. Another clause must not begin there. */
const rest = `(?:${thing}(?!d|r?[xv])|[oh](?!r?[xv])|[rpatjv])*`;
/** Two main clauses with "and" between them, in the letters of `readShape`. */
const joinedClauses = new RegExp(
  `^(?:[rcj]|${prepositionPhrase})*?(?<one>${subject})r?(?<verb>x+t?r?v?|v)${rest}&(?<other>${subject})r?(?<next>[xv])`,
  'd',
);

/** Finds two main clauses that "and" joins without a comma. */
function* findCommaBeforeAndFindings(
  { text, tokens, sentences }: Passage,
  { lexicon }: Facts,
): Iterable<Hit> {
  for (const { first, end } of sentences) {
    let start = first;
    for (let index = first; index <= end; index++) {
      if (index < end && tokens[index]!.kind !== 'mark') continue;
      const words = tokens.slice(start, index);
      start = index + 1;
      const and = findJoint(words, lexicon);
      if (!and) continue;
      const [last, { from, to }] = [words[and - 1]!, words[and]!];
      // The replacement has one space, and must not change others.
      if (text.slice(last.to, from) === ' ')
        yield { from: last.from, to, replacements: [`${last.text}, and`] };
    }
  }
}

type Places = Record<'one' | 'verb' | 'other' | 'next', [from: number, to: number]>;

/** Returns the index of an "and" between two main clauses. The words have no mark between them. */
function findJoint(words: Token[], lexicon: Lexicon): number | undefined {
  if (!words.some(({ lower, spoken }) => lower === 'and' && !spoken)) return undefined;
  const shape = readShape(words, readClasses(words.map(({ text }) => text)), lexicon);
  const places = joinedClauses.exec(shape)?.indices?.groups;
  if (!places) return undefined;
  const { one, verb, other, next } = places as Places;
  const and = other[0] - 1;
  const before = words.slice(0, and);
  if (before.some(({ lower }) => subordinates.test(lower))) return undefined;
  const [first, second] = [words[one[1] - 1]!, words[other[1] - 1]!];
  // "He ran and he ran."
  if (first.lower === second.lower) return undefined;
  const [firstVerb, secondVerb] = [words[verb[0]]!, words[next[0]]!];
  // After an object, "and" may join another one.
  const followsObject = shape[and - 1] === 'n' && verb[1] < and;
  if (followsObject && before.some(({ lower }) => takesClause.test(lower))) return undefined;
  // "The door was locked and the windows barred": the second verb may be a participle after "was".
  const tellsSecond = !followsObject && !auxiliary.test(firstVerb.lower) && isPredicate(first, firstVerb);
  return tellsSecond || isPredicate(second, secondVerb) ? and : undefined;
}

const pronoun = /^(?:i|you|he|she|it|we|they|there|\p{L}+(?:body|one|thing))$/u;
const pasts = new Set(
  irregularVerbs.filter(([, past, participle]) => past !== participle).map(([, past]) => past),
);
const auxiliary = /^(?:is|are|was|were|has|had|did|could|would|will|can)(?:n't)?$/;

/** Whether a verb cannot be a participle, which "stacked" is in "the cups stacked beside them". */
function isPredicate(subject: Token, { lower: verb }: Token): boolean {
  if (pasts.has(verb) || auxiliary.test(verb)) return true;
  const isName = subject.text !== subject.lower;
  return !verb.endsWith('ing') && (isName || pronoun.test(subject.lower));
}
