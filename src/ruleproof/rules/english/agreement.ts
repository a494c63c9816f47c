import type { Lexicon } from '../../spelling/lexicon';
import { type Passage, withStraightApostrophes } from '../../text/passage';
import { readClasses } from '../../text/word-classes';
import { likeOriginal } from '../phrases';
import type { Facts, Hit } from '../rule';
import { type AgreementRule, readShape, readSubject, type Sentence, type Subject } from './subjects';

export const thirdPerson = (verb: string) => {
  const irregular: Record<string, string> = { have: 'has', do: 'does', go: 'goes', be: 'is' };
  if (irregular[verb]) return irregular[verb];
  if (/[^aeiou]y$/.test(verb)) return `${verb.slice(0, -1)}ies`;
  return /(?:[sxz]|[cs]h)$/.test(verb) ? `${verb}es` : `${verb}s`;
};

const pairs = 'was were|is are|has have|does do|wasn’t weren’t|isn’t aren’t|hasn’t haven’t|doesn’t don’t'
  .split('|')
  .map((pair) => pair.split(' ') as [one: string, many: string]);
const formsForMany = new Map(pairs.map(([one, many]) => [withStraightApostrophes(one), many]));
const formsForOne = new Map(pairs.map(([one, many]) => [withStraightApostrophes(many), one]));

type Disagreement = Hit & { ruleId: AgreementRule };

const foundIn = new WeakMap<Passage, Disagreement[]>();

/** Finds verbs that do not agree with their subjects. A passage is searched once for all the rules that report them. */
export const disagreements = (ruleId: AgreementRule) => (passage: Passage, facts: Facts) => {
  if (!foundIn.has(passage)) foundIn.set(passage, [...findDisagreements(passage, facts)]);
  return foundIn.get(passage)!.filter((hit) => hit.ruleId === ruleId);
};

function* findDisagreements({ tokens, sentences }: Passage, { lexicon }: Facts): Iterable<Disagreement> {
  for (const { first, end } of sentences) {
    const words = tokens.slice(first, end);
    if (words.length < 3 || words.every(({ spoken }) => spoken)) continue;
    const shape = readShape(words, readClasses(words.map(({ text }) => text)), lexicon);
    const sentence = { words, shape, lexicon };
    for (const start of words.keys()) {
      if (words[start]!.spoken) continue;
      const subject = readSubject(sentence, start);
      const correction = subject && correct(sentence, subject, subject.verb === start);
      if (!correction) continue;
      const { from, to, text } = words[subject.verb]!;
      const replacements = correction.forms.map((form) => likeOriginal(form, text));
      yield { from, to, replacements, ruleId: correction.ruleId };
    }
  }
}

/** Returns the forms that agree with the subject, and nothing if the verb has one of them. */
function correct({ words, shape, lexicon }: Sentence, subject: Subject, isQuestion: boolean) {
  const { verb, number, ruleId, isCertain } = subject;
  const [written, next] = [words[verb], words[verb + 1]?.lower ?? ''];
  if (!written) return undefined;
  const form = (number === 'many' ? formsForMany : formsForOne).get(written.lower);
  // "A fine friend have you been": the subject comes after its verb.
  const comesAfter = !isQuestion && /^(?:i|you|he|she|we|they)$/.test(next);
  if (form) return comesAfter ? undefined : { forms: [form], ruleId };
  // "The shop run by his sister."
  if (!isCertain || shape[verb] !== 'v' || (pasts[written.lower] && next === 'by')) return undefined;
  const forms = correctVerb(written.lower, number, lexicon);
  return forms && { forms, ruleId: 'HE_VERB_AGR' as const };
}

/** Verbs that have the same form in the past tense, or that are more often other words. */
const unclearVerb =
  /^(?:long|last|further|best|right|near|still|well|time|overcome|overrun|beset|need|dare|.*cast|thrust|spit|bid|rid|wed|shed|.*spread|slit|knit|miss|upset|offset)$/;

/** "He run" may be "he ran" as well as "he runs". */
const pasts: Record<string, string> = { run: 'ran', come: 'came', become: 'became' };

function correctVerb(verb: string, number: 'one' | 'many', lexicon: Lexicon): string[] | undefined {
  if (number === 'one') {
    if (!lexicon.isPlainVerb(verb) || unclearVerb.test(verb)) return undefined;
    return pasts[verb] ? [pasts[verb], thirdPerson(verb)] : [thirdPerson(verb)];
  }
  // "Walks", "watches", "cries".
  const bases = [verb.slice(0, -1), verb.slice(0, -2), `${verb.slice(0, -3)}y`];
  const base = bases.find((candidate) => thirdPerson(candidate) === verb && lexicon.isPlainVerb(candidate));
  return base === undefined ? undefined : [base];
}
