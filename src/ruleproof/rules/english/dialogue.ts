import { matches, type Rule } from '../rule';

const speaks =
  'said|says|asked|asks|replied|answered|whispered|shouted|muttered|cried|murmured|yelled|called|added|snapped|sighed|growled|hissed|screamed|mumbled|exclaimed|continued|agreed|admitted|demanded|insisted|laughed|repeated|began';

/** The marks between what somebody says and who says it. */
export const dialogue: Rule[] = [
  {
    id: 'DIALOGUE_PERIOD',
    message: 'The sentence goes on after the speech, so the speech ends with a comma.',
    category: 'PUNCTUATION',
    find: (passage) =>
      matches(
        passage,
        new RegExp(
          `(?<=\\p{L})(?<at>\\.)(?=["”»’] (?:(?:he|she|they|we|it|${speaks})\\b|I (?:${speaks})\\b))`,
          'dgu',
        ),
        () => ',',
      ),
    wrong: ['“I know[.]” she said. → ,', '“I know[.]” said Tom. → ,'],
    right: ['“I know.” She sat down.', '“I know,” she said.', '“Why?” he asked.', '“I know.” I sat down.'],
  },
  {
    id: 'DIALOGUE_MISSING_COMMA',
    message: 'A mark is missing where the speech ends.',
    category: 'PUNCTUATION',
    find: (passage) =>
      matches(
        passage,
        new RegExp(`(?<at>[\\p{L}]+["”»])(?= (?:he|she|they|I|we) (?:${speaks})\\b)`, 'dgu'),
        ({ groups }) => {
          const spoken = groups!.at!;
          return `${spoken.slice(0, -1)},${spoken.slice(-1)}`;
        },
      ),
    wrong: ['“I am [home”] she said. → home,”'],
    right: ['“I am home,” she said.', 'The word “fool” hurt him.'],
  },
  {
    id: 'DIALOGUE_COMMA_OUTSIDE',
    message: 'The mark that ends a speech stands inside its quotation marks.',
    category: 'PUNCTUATION',
    find: (passage) =>
      matches(
        passage,
        new RegExp(
          `(?<=\\p{L})(?<at>(?<mark>["”])(?<stop>[,?!]))(?= (?:he|she|they|(?<=, )I|we) (?:${speaks})\\b)`,
          'dgu',
        ),
        ({ groups }) => `${groups!.stop}${groups!.mark}`,
      ),
    wrong: ['“I am home[”,] she said. → ,”', '“Where is it[”?] he asked. → ?”'],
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
    find: (passage) =>
      matches(
        passage,
        new RegExp(`(?<=,["”»’] )(?<at>He|She|They|We|It)(?= (?:${speaks})\\b)`, 'dgu'),
        ({ groups }) => groups!.at!.toLowerCase(),
      ),
    wrong: ['“I know,” [She] said. → she'],
    right: ['“I know,” she said.', '“I know.” She said nothing more.', '“I know,” Tom said.'],
  },
  {
    id: 'DIALOGUE_TAG_CAPITAL',
    message: 'Who says it belongs to the sentence that was said: a comma, and no capital.',
    category: 'PUNCTUATION',
    find: (passage) =>
      matches(
        passage,
        new RegExp(
          `(?<=[\\p{L}?!])(?<at>(?<stop>\\.?)(?<mark>["”»]) (?<who>He|She|They|We))(?= (?:${speaks})(?: \\p{L}+ly)?[.,])`,
          'dgu',
        ),
        ({ groups }) => `${groups!.stop && ','}${groups!.mark} ${groups!.who!.toLowerCase()}`,
      ),
    wrong: ['“Wait[.” He] said. → ,” he', '“Are you coming?[” He] asked quietly. → ” he'],
    right: ['“Wait.” He asked her to sit.', '“Stop!” She shouted his name.', '“Wait,” he said.'],
  },
  {
    id: 'DIALOGUE_COMMA_BEFORE',
    message: 'A comma leads to what is said.',
    category: 'PUNCTUATION',
    find: (passage) =>
      matches(
        passage,
        /(?<=\b(?:he|she|they|I|we) )(?<at>said|asked|replied|answered|whispered|muttered|shouted)(?= [“"]\p{Lu}[^”"]*[.!?][”"])/dgiu,
        ({ groups }) => `${groups!.at},`,
      ),
    wrong: ['He [said] “Come in.” → said,'],
    right: ['He said, “Come in.”', 'He said “yes” to everything.'],
  },
];
