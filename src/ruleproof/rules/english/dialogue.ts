/*
 * Corrects the punctuation and capitals where a quoted speech meets the words that name its
 * speaker. The string fragments at the top describe speech verbs and speakers, and the rules
 * insert them into regular expressions. In each pattern the group `at` covers only the characters
 * to be replaced, the stretch in square brackets in the examples, while the context stands in
 * lookarounds. The patterns set no flag for ignoring case, because a capital or small letter after
 * the closing mark often decides whether the sentence goes on.
 */
import { matches, type Rule } from '../rule';

/**
 * A bare alternation, so every pattern has to put it inside a group; otherwise its bars would
 * split the whole expression.
 */
const speaks =
  'said|says|asked|asks|replied|answered|whispered|shouted|muttered|cried|murmured|yelled|called|added|snapped|sighed|growled|hissed|screamed|mumbled|exclaimed|continued|agreed|admitted|demanded|insisted|laughed|repeated|began|breathed|warned|explained|grunted|pleaded|promised|observed|remarked|protested|declared|announced|suggested|bellowed|croaked|gasped|stammered|inquired|enquired|barked|groaned|moaned|roared|shrieked|sobbed|told|begged|urged|teased|joked|wondered|mused|sneered|echoed|offered|interrupted|corrected|confessed|wailed|whined|ordered|commanded|managed|thought|lied|panted';

/**
 * Verbs that need an object or a speech. Others, such as "sigh" or "laugh", can also follow a speech as a sentence of
 * their own.
 */
const says =
  'said|asked|replied|answered|whispered|shouted|muttered|murmured|added|demanded|exclaimed|repeated|mumbled|insisted|yelled';

/**
 * Raw strings keep the backslashes that other templates must double. At least two characters are
 * needed, so “I” is no name, but any longer capitalised word passes, even “He”.
 */
const name = String.raw`(?:(?:Mr|Mrs|Miss|Ms|Dr)\.? )?\p{Lu}[\p{L}’'-]+`;
/**
 * Allows one or two small words after the determiner: “the man”, “the old man”. In “the man said”
 * the second word is given back, so that the verb can still match.
 */
const somebody = String.raw`(?:the|his|her|my|their|our|an?)(?: \p{Ll}+){1,2}`;
/** The speaker and the verb after a speech: "said Tom", "the old man said". */
const tag = `(?:(?:he|she|they|we|I|it|${name}|${somebody}) (?:${speaks})\\b|(?:${speaks}) (?:he|she|they|I|${name}|${somebody}))`;
/** The same at the end of a sentence. "Tom said nothing" begins a new one, as "Tom said" does before his next words. */
const wholeTag = `(?:${name}) (?:${says})(?: \\p{L}+ly)?[.,](?! [“"])`;

/** Capitalised words that are no names. */
const sentenceOpeners =
  "He|She|They|We|You|It|The|This|That|These|Those|There|Then|But|And|So|Never|Now|What|Why|How|Where|Who|When|If|My|Your|His|Her|No|Yes|Not|Don[’']t|Do|Is|Are|Was|Come|Go|Let|Wait|Tell|Look";

/** The punctuation between a speech and its speaker. */
export const dialogue: Rule[] = [
  {
    id: 'DIALOGUE_QUESTION',
    message: 'What is asked ends with a question mark.',
    category: 'PUNCTUATION',
    // The short lookahead comes first, so the long search back to the opening mark runs only at a
    // comma or period before a closing mark. The period after the tag matters: in “Do you think,”
    // she asked, “that he knows?” a comma follows, and the question is not over.
    find: (passage) =>
      matches(
        passage,
        new RegExp(
          `(?=[,.]["”])(?<=[“"](?:Who|What|Where|Why|How|Is|Are|Was|Were|Do|Does|Did|Can|Could|Will|Would|Should|Have|Has)\\b[^.,?!”"]*)(?<at>[,.])(?=["”] (?:(?:he|she|they|I|${name}|${somebody}) asked|asked (?:he|she|${name}|${somebody}))(?: (?:him|her|me|them|us|\\p{L}+ly))?\\.)`,
          'dgu',
        ),
        () => '?',
      ),
    wrong: ['“Where are you going[,]” she asked. → ?'],
    right: ['“Where are you going?” she asked.', '“Do you think,” she asked, “that he knows?”'],
  },
  {
    id: 'DIALOGUE_PERIOD',
    message: 'The sentence goes on after the speech, so the speech ends with a comma.',
    category: 'PUNCTUATION',
    // A small “he” or “said” proves that the sentence goes on. A name or “I” has its capital
    // anyway, so those need a verb from the narrower list, and a name also needs a comma or period
    // after it. The letter required before the period keeps an ellipsis untouched.
    find: (passage) =>
      matches(
        passage,
        new RegExp(
          `(?<=\\p{L})(?<at>\\.)(?=["”»’] (?:(?:he|she|they|we|it|${speaks})\\b|${wholeTag}|I (?:${says})\\b(?!,? [“"])|${somebody} (?:${speaks})\\b))`,
          'dgu',
        ),
        () => ',',
      ),
    wrong: [
      '“I know[.]” she said. → ,',
      '“I know[.]” said Tom. → ,',
      '“I know[.]” Tom said. → ,',
      '“I know[.]” the old man said. → ,',
    ],
    right: [
      '“I know.” She sat down.',
      '“I know,” she said.',
      '“Why?” he asked.',
      '“I know.” I sat down.',
      '“I know.” Tom said nothing.',
      '“I know.” Tom said, “Go home.”',
    ],
  },
  {
    id: 'DIALOGUE_MISSING_COMMA',
    message: 'A mark is missing where the speech ends.',
    category: 'PUNCTUATION',
    // Two lookaheads start at the same place: one captures the next word as `who`, the other
    // demands a full tag.
    find: (passage) =>
      matches(
        passage,
        new RegExp(`(?<at>\\p{L}+["”»])(?= (?<who>\\p{L}+))(?= ${tag})`, 'dgu'),
        ({ groups, index, input }) => {
          const { at, who } = groups as { at: string; who: string };
          // One quoted word may be no speech: the “Doctor” Lee asked for. It is one before “she” and the like, and
          // before a verb if it begins its line: “Yes” replied the captain.
          const isOneWord = /[“"«]/.test(input[index - 1] ?? '');
          // Leaves out the opening mark at `index - 1` and looks at what precedes it. Without the
          // lower limit, an index of 0 would give -1, which counts from the end of the text.
          const beginsLine = /(?:^|\n)$/.test(input.slice(0, Math.max(0, index - 1)));
          const afterSpeech = beginsLine ? `he|she|they|I|we|${says}` : 'he|she|they|I|we';
          if (isOneWord && !new RegExp(`^(?:${afterSpeech})$`).test(who)) return null;
          // A title inside a sentence is no speech: in “The Old House” he called it. Only the last 400
          // characters are searched, because the whole text would take long.
          if (/\p{L} [“"«][^“"«]*$/u.test(input.slice(Math.max(0, index - 400), index))) return null;
          // Puts the comma before the closing mark: home” becomes home,”.
          return `${at.slice(0, -1)},${at.slice(-1)}`;
        },
      ),
    wrong: [
      '“I am [home”] she said. → home,”',
      '“I am [home”] said Tom. → home,”',
      '“[Yes”] replied the captain. → Yes,”',
    ],
    right: [
      '“I am home,” she said.',
      'The word “fool” hurt him.',
      'The “friend” called twice.',
      'The “Doctor” Lee asked for.',
      'In “The Old House” he called it a dream.',
    ],
  },
  {
    id: 'DIALOGUE_COMMA_OUTSIDE',
    message: 'The mark that ends a speech stands inside its quotation marks.',
    category: 'PUNCTUATION',
    find: function* (passage) {
      const speechEnds = [
        `(?<=\\p{L})(?<at>(?<mark>["”])(?<stop>,))(?= ${tag})`,
        `(?<=\\p{L})(?<at>(?<mark>["”])(?<stop>[?!]))(?= ${tag})(?! \\p{Lu})`,
        '(?<=\\p{L})(?<at>(?<mark>”)(?<stop>\\.))(?<=, “\\p{Lu}[^”\\n]*”\\.)',
        // One mark is there already: “Stop!”, he shouted.
        `(?<=[?!])(?<at>(?<mark>["”])(?<stop>),)(?= ${tag})`,
      ];
      // Hits come pattern by pattern, not in the order of the text.
      for (const speechEnd of speechEnds)
        yield* matches(passage, new RegExp(speechEnd, 'dgu'), ({ groups }) => groups!.stop! + groups!.mark!);
    },
    wrong: [
      '“I am home[”,] she said. → ,”',
      '“I am home[”,] said Tom. → ,”',
      '“Where is it[”?] he asked. → ?”',
      '“Stop![”,] he shouted. → ”',
      'He said, “I am home[”.] → .”',
    ],
    right: [
      '“I am home,” she said.',
      'He sang “Greensleeves”, then slept.',
      'Did she say “yes”? I asked nobody.',
    ],
  },
  {
    id: 'DIALOGUE_CAPITAL',
    message: 'The sentence goes on after the comma, without a capital.',
    category: 'CASING',
    // The lookahead allows two small words before the verb, so “The old man said” is found but
    // only “The” is changed. “I” is missing from the list because it keeps its capital.
    find: (passage) =>
      matches(
        passage,
        new RegExp(
          `(?<=,["”»] )(?<at>(?:He|She|They|We|It|His|Her|My|The)(?= (?:\\p{Ll}+ ){0,2}(?:${speaks})\\b)|(?:Said|Asked|Replied|Whispered|Shouted|Cried|Answered)\\b)`,
          'dgu',
        ),
        ({ groups }) => groups!.at!.toLowerCase(),
      ),
    wrong: ['“I know,” [She] said. → she', '“I know,” [Said] Tom. → said', '“I know,” [The] man said. → the'],
    right: ['“I know,” she said.', '“I know.” She said nothing more.', '“I know,” Tom said.'],
  },
  {
    id: 'DIALOGUE_TAG_CAPITAL',
    message: 'Who says it belongs to the sentence that was said: a comma, and no capital.',
    category: 'PUNCTUATION',
    // An empty `stop` yields an empty string, so a comma appears only in place of a period: .” He
    // becomes ,” he, but after “Stop!” only the capital changes.
    find: (passage) =>
      matches(
        passage,
        new RegExp(
          `(?<=[\\p{L}?!])(?<at>(?<stop>\\.?)(?<mark>["”»]) (?<who>(?:He|She|They|We)(?= (?:${says})(?: \\p{L}+ly)?[.,])|(?:Said|Asked|Replied|Cried)(?= (?:he|she|${name}|${somebody}))))`,
          'dgu',
        ),
        ({ groups }) => `${groups!.stop && ','}${groups!.mark} ${groups!.who!.toLowerCase()}`,
      ),
    wrong: [
      '“Wait[.” He] said. → ,” he',
      '“Are you coming?[” He] asked quietly. → ” he',
      '“Stop![” Cried] the guard. → ” cried',
    ],
    right: ['“Wait.” He asked her to sit.', '“Stop!” She shouted his name.', '“Wait,” he said.'],
  },
  {
    id: 'DIALOGUE_NEW_SENTENCE',
    message: 'A new sentence begins, so the one before it ends with a period.',
    category: 'PUNCTUATION',
    // Requires an earlier speech before the tag, so a first speech after “He said,” is left alone.
    // Only listed openers count, because a name or “I” has a capital in the middle of a sentence
    // too.
    find: (passage) =>
      matches(
        passage,
        new RegExp(`(?<=[,?!]["”] ${tag}(?: \\p{L}+ly)?)(?<at>,)(?= [“"](?:${sentenceOpeners})\\b)`, 'dgu'),
        () => '.',
      ),
    wrong: ['“No,” he said[,] “Never again.” → .', '“I know,” said Tom quietly[,] “He told me.” → .'],
    right: [
      '“No,” he said, “never again.”',
      '“No,” he said. “Never again.”',
      '“If you ask me,” he said, “Tom did it.”',
      '“What I think,” she said, “I keep to myself.”',
      'He said, “He told me.”',
    ],
  },
  {
    id: 'DIALOGUE_COMMA_BEFORE',
    message: 'A comma leads to what is said.',
    category: 'PUNCTUATION',
    // After “sign” or “it” the quoted words may be an inscription. The quotation must end with its
    // own mark, and one that begins small needs two words, so “yes” is no speech.
    find: (passage) =>
      matches(
        passage,
        /(?<!\b(?:[Ii]t|sign|note|letter|card|label|poster|message|headline|screen|plaque|that|which) )\b(?<at>(?:said|asked|replied|answered|whispered|muttered|shouted|cried|added)(?: \p{Ll}+ly| to (?:him|her|me|them))?)(?= (?:[“"]\p{Lu}[^”"\n]*[.!?][”"](?! and [“"])|“\p{Ll}+ [^”\n]+[.!?]”))/dgu,
        ({ groups }) => `${groups!.at},`,
      ),
    wrong: [
      'He [said] “Come in.” → said,',
      'Tom [said] “Come in.” → said,',
      'He turned and [said] “Come in.” → said,',
      '“Go home,” she [said] “and stay there.” → said,',
    ],
    right: [
      'He said, “Come in.”',
      'He said “yes” to everything.',
      'The sign said “Keep Out.”',
      'He said “Bother!” and “Oh, blow!” and went out.',
    ],
  },
];
