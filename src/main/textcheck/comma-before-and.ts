import { irregularVerbs } from '#ruleproof';
import type { GrammarFinding } from '#shared/records/textcheck';
import { isEnglishLocale } from '#shared/textcheck/locales';
import { toFinding } from './findings';

const RULE = 'COMMA_BEFORE_AND';

const clauseJoint =
  /(?<![\p{L}\p{N}_])(?<first>(?=['’-]*[\p{L}\p{N}])[\p{L}\p{N}'’-]+)(?<gap>[ \t]+)and[ \t]+(?<subject>I|you|he|she|it|we|they|[A-Z][\p{L}\p{N}'’-]*)[ \t]+(?=(?<next>\p{L}+))/gu;

interface Annotation {
  mapSpan: (from: number, to: number) => { fromPos: number; toPos: number };
}

interface CheckedText {
  locale: string;
  rawText: string;
  /** The text without its Markdown. */
  checkedText: string;
  annotation?: Annotation;
  disabledRules?: readonly string[];
}

/** Finds two main clauses that "and" joins without a comma, as in "She laughed and he left." */
export function findCommaBeforeAndFindings(
  { locale, rawText, checkedText, annotation, disabledRules }: CheckedText,
  earlierFindings: readonly GrammarFinding[] = [],
): GrammarFinding[] {
  if (!isEnglishLocale(locale) || disabledRules?.includes(RULE)) return [];
  const findings: GrammarFinding[] = [];
  for (const { index, groups } of checkedText.matchAll(clauseJoint)) {
    const { first, gap, subject, next } = groups as Record<'first' | 'gap' | 'subject' | 'next', string>;
    const before = checkedText.slice(0, index);
    // The replacement contains one space, and must not change other ones.
    if (gap !== ' ') continue;
    if (cannotBeVerb.test(next)) continue;
    // A repeated word, as in "He ran and ran and she followed."
    if (before.endsWith(` ${first} and `)) continue;
    const clause = clauseBefore(before);
    if (opensSubordinateClause.test(clause[0] ?? first) || isCompoundSubject(clause, first, subject))
      continue;
    const end = index + `${first} and`.length;
    const { fromPos, toPos } = annotation?.mapSpan(index, end) ?? { fromPos: index, toPos: end };
    const isKnown = earlierFindings.some(
      ({ ruleId, start, end }) => ruleId === RULE && start === fromPos && end === toPos,
    );
    if (isKnown) continue;
    findings.push(
      toFinding(rawText, {
        ruleId: RULE,
        kind: 'grammar',
        start: fromPos,
        end: toPos,
        explanation: 'Consider adding a comma before "and" when joining two independent clauses.',
        replacements: [`${first}, and`],
      }),
    );
  }
  return findings;
}

/** Words that cannot be the verb of a second clause, as in "Him and Mary from the mill". */
const cannotBeVerb = /^(?:and|or|at|by|for|from|in|into|of|on|over|to|under|until|with|the|a|an)$/;

const pronoun = /^(?:I|you|he|she|it|we|they|both)$/i;
/** Words for people that can form one subject with a name, as in "her mother and Mary". */
const person =
  /^(?:me|him|her|us|them|whom|.+sel(?:f|ves)|mother|father|sister|brother|son|daughter|aunt|uncle|wife|husband|friend|cousin|cousins)$/;
const verb = /^(?:is|are|was|were|has|have|had|did|could|would|can|will|.+[^e]ed)$/;
/** Irregular past forms, as in "The man sang and she left." */
const irregularPasts = new Set(irregularVerbs.map(([, past]) => past));
const isVerb = (word: string) => verb.test(word) || irregularPasts.has(word);
const determiner = /^(?:the|a|an|my|your|his|her|its|our|their|this|that|these|those|every|some|.+['’]s)$/i;
const clauseOpener =
  /^(?:when|while|that|if|as|because|until|before|after|since|though|although|where|what|how|why|who|whom|which|and|but|or|so|then|than|with|between|of|for|to|from|like|by|about|at|now|once)$/i;

/** The "and" in such a clause joins its parts, as in "If she came and he left, nobody would know." */
const opensSubordinateClause =
  /^(?:when|whenever|while|if|as|because|until|before|after|since|though|although|once|unless|where|wherever|what|whatever|how|why|whether)$/i;
/** Verbs before a clause without "that", as in "He knew the boy and Mary were lost." */
const takesClause =
  /^(?:thought|knew|said|believed|hoped|wished|felt|realised|realized|saw|heard|found|swore|feared|guessed)$/;

/** The words since the last mark. Only the last ones are read, because the text before may be long. */
const clauseBefore = (before: string): string[] =>
  before
    .slice(-200)
    .split(/[^\p{L}\p{N}'’ -]/u)
    .at(-1)!
    .split(/ +/)
    .filter(Boolean);

/** Whether "and" joins two parts of one subject, as in "Tom and Mary", "you and I" or "my old mother and I". */
function isCompoundSubject(words: string[], first: string, subject: string): boolean {
  if (/^\p{Lu}/u.test(first) && /^[A-Z]/.test(subject)) return true;
  if (person.test(first) && /^[A-Z]./.test(subject)) return true;
  if (pronoun.test(first)) return true;
  // A noun with its article begins the subject when it begins the clause, as in "When my old mother and I arrived".
  const article = words.findLastIndex((word, index) => index >= words.length - 3 && determiner.test(word));
  if (article === -1) return false;
  if (takesClause.test(words[article - 1] ?? '')) return true;
  if ([...words.slice(-2), first].some(isVerb)) return false;
  return article === 0 || clauseOpener.test(words[article - 1]!);
}
