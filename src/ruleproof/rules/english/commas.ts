/*
 * Suggests missing commas after an opening clause, before “but” and “so”, after an answer and
 * before a name. Two rules work on the first run of words in each sentence, where `firstSegments`
 * gives words and class letters side by side; the other two match the plain text with a pattern.
 * The rule for “and” has a search of its own and only joins the list here. A hit covers the word
 * before the gap and replaces it by the same word with a comma.
 */
import type { Passage, Token } from '../../text/passage';
import { readClasses } from '../../text/word-classes';
import type { Hit, Rule } from '../rule';
import { matches } from '../rule';
import { commaBeforeAnd } from './comma-before-and';

/** Words without a comma or another mark between them. */
interface Segment {
  /**
   * Word n and letter n of `classes` belong together. The searches below use one index for both,
   * so neither may be shortened alone.
   */
  words: Token[];
  /** The classes of the words, in the letters of `readClasses`. */
  classes: string;
  /** True if it is the whole sentence. */
  isWhole: boolean;
}

/**
 * One such mark at the start is skipped; otherwise it would end the first segment before its first
 * word.
 */
const opensSpeech = /^["“‘']$/;
/**
 * A question mark is left out on purpose of the test for whole sentences: in “When did he say he
 * was coming?” the opening word begins a question, not a clause.
 */
const endsSentence = /^(?:[.!]|\.{2,}|…)$/;

/**
 * The first segment of each sentence. Only those in which a word after the first one matches the pattern are given,
 * because reading the classes of the words takes long.
 */
function* firstSegments({ tokens, sentences }: Passage, pattern: RegExp): Iterable<Segment> {
  for (const { first, end } of sentences) {
    const sentence = tokens.slice(opensSpeech.test(tokens[first]!.text) ? first + 1 : first, end);
    // Gives -1 if the sentence has no mark. The next line needs that case apart, because `slice(0,
    // -1)` would drop the last word.
    const mark = sentence.findIndex(({ kind }) => kind === 'mark');
    const words = mark === -1 ? sentence : sentence.slice(0, mark);
    // The first word does not count, as a comma needs something before it. This also ensures that
    // each segment has at least two words, on which the use of `words[0]!` by the searches relies.
    if (!words.slice(1).some(({ lower }) => pattern.test(lower))) continue;
    // Without a mark, or with a comma as the first one, this is false. “When he came, she left.”
    // already has its comma and is thereby left alone.
    const isWhole = endsSentence.test(sentence[mark]?.text ?? '');
    yield { words, classes: readClasses(words.map(({ text }) => text)), isWhole };
  }
}

const withComma = (word: Token): Hit => ({ from: word.from, to: word.to, replacements: [`${word.text},`] });

/**
 * “You” and “it” are missing because they look the same as objects: in “when he saw it fall” the
 * “it” begins no new clause. The words here can hardly be anything but subjects.
 */
const person = /^(?:i|he|she|we|they)$/;
const opensClause =
  /^(?:when|whenever|if|after|before|as|because|while|although|though|since|once|until|unless)$/;
/** A clause without "that" may follow: "when he thought she slept". */
const introducesClause =
  /^(?:that|who|whom|which|what|where|how|why|when|if|than|as|and|or|nor|but|because|before|after|until|while|like|whatever|all|everything|time|way|moment|day|(?:think|know|say|believe|hope|wish|feel|realise|realize|hear|see|find|learn|guess|suppose|fear|notice)s?|thought|knew|said|believed|hoped|wished|felt|realised|realized|heard|saw|found|learned|learnt|guessed|supposed|feared|noticed|told|sure|certain|afraid|glad|sorry)$/;

/** "When the rain stopped we went outside." */
function* findOpeningClauses(passage: Passage): Iterable<Hit> {
  for (const { words, classes, isWhole } of firstSegments(passage, person)) {
    // A letter `x` or `v` in second place means that a verb follows the opening word at once, as
    // in a question.
    if (!isWhole || !opensClause.test(words[0]!.lower) || /^.[xv]/.test(classes)) continue;
    // Looks for the subject of the main clause: a verb must come before it and another right after
    // it. In “When the rain stopped we went outside.” the word “we” is at 4, “stopped” lies in the
    // slice from 1 to 4, and “went” begins the slice from 5. By the time `at - 1` and `at - 2` are
    // read, `at` is at least 2, because the slice before it was not empty.
    const subjects = [...words.keys()].filter(
      (at) =>
        person.test(words[at]!.lower) &&
        /[vx]/.test(classes.slice(1, at)) &&
        /^r?[vx]/.test(classes.slice(at + 1)) &&
        !introducesClause.test(words[at - 1]!.lower) &&
        // "If you see him tell him I came."
        !/^(?:tell|tells|told|show|shows|showed)$/.test(words[at - 2]!.lower),
    );
    // Two candidates leave open where the first clause ends, so nothing is reported. With “we” at
    // 4 the comma goes to word 3, “stopped”.
    if (subjects.length === 1) yield withComma(words[subjects[0]! - 1]!);
  }
}

/**
 * Wider than `person`: after “but” a word like “it” or “nobody” with a verb behind it is taken as
 * a subject.
 */
const clauseSubject = /^(?:i|you|he|she|it|we|they|nobody|nothing|there)$/;
/** Words after which "but" means "except". */
const precedesExcept = /^(?:nobody|none|nothing|nowhere|one|all|every\w+|any\w+|not|no|last)$/;

/** "I called her name but nobody answered." */
function* findClausesJoinedByBut(passage: Passage): Iterable<Hit> {
  for (const { words, classes } of firstSegments(passage, /^(?:but|so)$/)) {
    // Finds the first “but” or “so” after the first word. The pattern given to `firstSegments`
    // ensures that there is one, so the index is at least 1 and the word before it exists.
    const conjunctionIndex = words.findIndex(({ lower }, at) => at > 0 && /^(?:but|so)$/.test(lower));
    const [last, next, verb] = [
      words[conjunctionIndex - 1]!,
      words[conjunctionIndex + 1],
      words[conjunctionIndex + 2],
    ];
    // “He was tired but happy.” stops here, since only one word follows “but”. A sentence that
    // opens with “when” or “if” is left out as well, because the part before “but” may not stand
    // alone.
    if (!next || !verb || opensClause.test(words[0]!.lower) || precedesExcept.test(last.lower)) continue;
    // What comes first must be a clause from its very first word: a short noun phrase or a
    // pronoun, then perhaps one `r`, then a verb. A sentence with anything else in front of its
    // subject is passed over.
    const isClause = /^(?:d?a{0,2}n{1,2}|o)r?[xv]/.test(classes) && clauseSubject.test(next.lower);
    if (!isClause || !/^r?[vx]/.test(classes.slice(conjunctionIndex + 2))) continue;
    // "He left the door open so she could come in" tells what for.
    const tellsWhatFor =
      words[conjunctionIndex]!.lower === 'so' &&
      (!person.test(next.lower) ||
        classes[conjunctionIndex + 2] !== 'v' ||
        /[vx]$/.test(classes.slice(0, conjunctionIndex)));
    // “But” always gets here with false. In “It was late so we went home.” the subject is a
    // person, “went” is a plain verb and “late” is no verb, so “late” gets its comma; with “she
    // could come” the helping verb `x` shows a purpose.
    if (!tellsWhatFor) yield withComma(last);
  }
}

/**
 * Becomes part of a larger pattern, inside its named group, which keeps the bars from splitting
 * the rest. Groups added here should not capture. Case counts, so only the capitalised forms
 * match.
 */
const greeting = 'Thank you|Thanks|Hello|Hi|Hey|Goodbye|Good (?:morning|evening|afternoon|night)|Sorry|Yes';

/**
 * In the examples the brackets mark the words that a hit covers, and the text after the arrow is
 * their replacement. The sentences under `right` are near misses and show which condition keeps a
 * rule silent.
 */
export const commas: Rule[] = [
  commaBeforeAnd,
  {
    id: 'COMMA_AFTER_CLAUSE',
    message: 'A comma tells where the clause at the beginning ends.',
    category: 'PUNCTUATION',
    find: findOpeningClauses,
    wrong: [
      'When the rain [stopped] we went outside. → stopped,',
      'After he left the [room] she began to cry. → room,',
      'Because it was [cold] he lit the stove. → cold,',
    ],
    right: [
      'When he thought she slept, he left.',
      'When did he say he was coming?',
      'After the war he never spoke of it again.',
      'If only he knew.',
      'If you see him tell him I came.',
    ],
  },
  {
    id: 'COMMA_BEFORE_BUT',
    message: 'A comma parts two clauses that could stand alone.',
    category: 'PUNCTUATION',
    find: findClausesJoinedByBut,
    wrong: [
      'I called her [name] but nobody answered. → name,',
      'He wanted to [stay] but she had already gone. → stay,',
      'It was [late] so we went home. → late,',
    ],
    right: [
      'He saw nobody but she was there.',
      'He left the door open so she could come in.',
      'He was tired but happy.',
    ],
  },
  {
    id: 'COMMA_AFTER_ANSWER',
    message: 'A comma follows the answer.',
    category: 'PUNCTUATION',
    // The answer must open a line, a quotation or a sentence, and a pronoun and one more word must
    // follow. “No one came.” fails at the pronoun, “Well done” likewise. What stands around the
    // answer is only looked at, so the hit covers the answer alone. “It” is not in the list, so
    // “No it isn’t” gives no hit.
    find: (passage) =>
      matches(
        passage,
        /(?<=^|[\n"“‘]|[.!?…] )(?<at>Yes|No|Well)(?= (?:I|you|he|she|we|they)(?:['’]\p{L}+)? \p{L})/dgu,
        ({ groups }) => `${groups!.at},`,
      ),
    wrong: ['“[No] you can’t,” she said. → No,', '“[Well] I don’t know about that,” he said. → Well,'],
    right: ['No one came.', '“Well done,” he said.'],
  },
  {
    id: 'COMMA_BEFORE_NAME',
    message: 'A comma stands before the name of the person who is spoken to.',
    category: 'PUNCTUATION',
    // The name must be one capitalised word with a mark right after it, perhaps with a title in
    // front. “Hello there.” has no capital, and in “Thank you Anna Hale,” a space follows “Anna”,
    // so neither is reported. Because the pattern is built from a string, each backslash is
    // written twice.
    find: (passage) =>
      matches(
        passage,
        new RegExp(
          `(?<=^|[\\n"“‘]|[.!?…] )(?<at>${greeting})(?= (?:(?:Mr|Mrs|Ms|Dr)\\.? |Miss )?\\p{Lu}\\p{Ll}+[,.!?…])`,
          'dgu',
        ),
        ({ groups }) => `${groups!.at},`,
      ),
    wrong: ['“[Thank you] Anna,” he said. → Thank you,', '“[Good morning] Mrs. Hale.” → Good morning,'],
    right: ['“Thank you, Anna.”', '“Hello there.”'],
  },
];
