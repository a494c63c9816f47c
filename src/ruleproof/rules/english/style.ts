/*
 * Supplies three English style rules: one driven by a table of phrases, two by generator functions
 * that walk the sentences of a passage. The phrase table is parsed once, when the module loads,
 * into pairs of wordy and short form. The generators read sentences as index ranges into the
 * shared token list, where `end` is exclusive, and yield character ranges as hits. They keep their
 * state in local variables, so one passage cannot affect the next.
 */
import type { Passage } from '../../text/passage';
import type { Facts, Hit, Phrase, Rule } from '../rule';

/** Wordy phrases and their short forms. */
const plainEnglish = `
in order to = to; at this point in time = now; at that point in time = then; due to the fact that = because;
despite the fact that = although; in spite of the fact that = although; in the event that = if; in the event of = if;
for the purpose of = for; with regard to = about; with respect to = about; in relation to = about; in close proximity to = near;
in the near future = soon; on a regular basis = regularly; on a daily basis = daily; a large number of = many;
a majority of = most; the majority of = most; a sufficient number of = enough; has the ability to = can; have the ability to = can;
is able to = can; are able to = can; it is possible that = perhaps; until such time as = until; prior to = before;
subsequent to = after; in addition to = besides; in the vicinity of = near; in the absence of = without; by means of = by;
in possession of = with; for the reason that = because; on the grounds that = because; as a consequence of = because of;
make a decision = decide; made a decision = decided; come to the conclusion = conclude; came to the conclusion = concluded;
give consideration to = consider; take into consideration = consider; utilize = use; utilizes = uses; utilized = used;
utilise = use; utilised = used; commence = begin; commenced = began; terminate = end; terminated = ended; endeavour = try;
endeavor = try; endeavoured = tried; endeavored = tried; ascertain = find out; ascertained = found out; purchase = buy;
purchased = bought; reside = live; resides = lives; resided = lived; assistance = help; sufficient = enough;
additional = more; approximately = about; facilitate = help; facilitated = helped; demonstrate = show; demonstrated = showed;
numerous = many; possess = have; possesses = has; possessed = had; inquire = ask; inquired = asked; obtain = get;
obtained = got; attempt to = try to; attempted to = tried to; absolutely essential = essential; completely finished = finished;
end result = result; final outcome = outcome; past history = history; advance planning = planning; each and every = every;
first and foremost = first; null and void = void
`
  .split(';')
  .map((line) => line.trim().split(' = ') as Phrase);

/**
 * `plainEnglish` must stay above this array, which reads it at load. The finders may stand below,
 * since function declarations are hoisted. In the `wrong` examples, brackets mark the hit and an
 * arrow leads to the replacement.
 */
export const style: Rule[] = [
  {
    id: 'EN_PLAIN_ENGLISH_REPLACE',
    message: 'A plainer wording says the same.',
    category: 'STYLE',
    picky: true,
    phrases: plainEnglish,
    wrong: [
      'He stopped [in order to] listen. → to',
      '[Due to the fact that] it rained, they stayed. → Because',
    ],
    right: ['The shelves were in order.', 'He stopped to listen.'],
  },
  {
    id: 'TOO_LONG_SENTENCE',
    message: 'This sentence is long. Two shorter ones may read better.',
    category: 'STYLE',
    picky: true,
    find: findLongSentences,
    wrong: [
      `[${'The rain fell and fell on the old roof, '.repeat(4)}and it fell on the garden too, and nobody in the house slept.]`,
    ],
    right: [
      'The rain fell on the roof. '.repeat(12).trim(),
      `${'The rain fell on the roof and ran down the wall; '.repeat(6)}nobody slept.`,
    ],
  },
  {
    id: 'ENGLISH_WORD_REPEAT_BEGINNING_RULE',
    message: 'Several sentences in a row begin with this word.',
    category: 'STYLE',
    picky: true,
    find: findRepeatedBeginnings,
    wrong: [
      'He woke. He washed. He dressed. [He] left.',
      'Perhaps he slept. Perhaps he read. [Perhaps] he wept.',
    ],
    right: [
      'He woke. He washed. He dressed. Then he left.',
      'The cat slept. The dog slept. The fire went out.',
    ],
  },
];

/** Finds long sentences. A semicolon and a colon count as an end as well. */
function* findLongSentences({ sentences, tokens }: Passage, { option }: Facts): Iterable<Hit> {
  // The limit itself is still allowed: with 40, a hit needs at least 41 tokens that are not marks.
  const limit = typeof option === 'number' ? option : 40;
  for (const { first, end } of sentences) {
    let start = first;
    for (let index = first; index <= end; index++) {
      // The loop runs one step past the last token so that the final piece is measured too. At
      // `end` the token is not read, as it lies outside the sentence. With `first` 0, `end` 9 and
      // a semicolon at 4, the pieces are 0 to 3 and 5 to 8.
      if (index < end && !/^[;:]$/.test(tokens[index]!.text)) continue;
      const sentence = tokens.slice(start, index);
      // An empty piece, as after a closing colon, has a count of 0 and so never reaches
      // `sentence[0]!`, provided the limit is not negative.
      if (sentence.filter(({ kind }) => kind !== 'mark').length > limit)
        yield { from: sentence[0]!.from, to: sentence.at(-1)!.to };
      start = index + 1;
    }
  }
}

/** Articles begin too many sentences to count as a repetition. Pronouns count only after more repetitions. */
const articles = new Set(['the', 'a', 'an']);
/**
 * Words in neither set, such as "perhaps", are reported at the third sentence.
 */
const pronouns = new Set(['i', 'you', 'he', 'she', 'it', 'we', 'they']);

function* findRepeatedBeginnings({ sentences, tokens }: Passage): Iterable<Hit> {
  let repetitions = 0;
  let previous: { word: string; paragraph: number } | undefined;
  for (const { first, end, paragraph } of sentences) {
    const firstToken = tokens[first]!;
    // A sentence that opens with something other than a word, or with a spoken word, or has fewer
    // than two tokens, gets the fallback and interrupts a run.
    const firstWord =
      firstToken.kind === 'word' && !firstToken.spoken && end - first > 1 ? firstToken.lower : '';
    // The count includes the current sentence, so a new word or a new paragraph starts at 1.
    repetitions =
      firstWord && previous?.word === firstWord && previous.paragraph === paragraph ? repetitions + 1 : 1;
    previous = { word: firstWord, paragraph };
    // Testing for equality gives one hit per run: with five sentences on "he", the fourth is
    // reported and the fifth is not.
    if (repetitions === (pronouns.has(firstWord) ? 4 : 3) && !articles.has(firstWord))
      yield { from: firstToken.from, to: firstToken.to };
  }
}
