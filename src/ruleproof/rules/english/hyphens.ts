/*
 * Finds compounds with a missing, superfluous or wrong hyphen and proposes the corrected spelling.
 * The word lists at the top are spliced into the patterns further down, so a word added there
 * reaches the rule that uses the list. Some rules state their cases as phrases, in which brackets
 * mark the words to correct and the rest is context. The others search the passage or its tokens
 * themselves, because they need a dictionary or a regular expression. In each rule the wrong
 * examples show the marked text and the expected replacement, and the right ones show the near
 * misses that must stay untouched.
 */
import { matches, type Phrase, type Rule } from '../rule';

/**
 * Fills the first place of the number phrase, with "one" to "nine" in the second: "twenty one"
 * becomes "twenty-one". The words excluded after it keep "twenty one hundred" as it is.
 */
const tens = 'twenty|thirty|forty|fifty|sixty|seventy|eighty|ninety';
/**
 * First halves after which a dash can only be a slip. The pattern that takes them has no i flag,
 * so they match in lower case only.
 */
const joined =
  'well|self|half|ill|high|low|long|short|full|part|all|cross|hard|soft|two|three|four|six|old|new|good|bad|dark|light|red|blue|green|black|white';

/**
 * Second halves after "well". Their phrase also demands a determiner before and a noun or
 * adjective after, which is why "a well known fact" is marked but "The fact was well known." is
 * not.
 */
const welldone =
  'known|dressed|worn|kept|lit|built|trained|hidden|loved|read|paid|meaning|earned|fed|born|groomed|used|made|spoken|behaved|educated|placed';
/**
 * First halves for "haired", "eyed", "handed" and the like. The two lists are combined freely, so
 * one new word here covers a pair with each of those endings.
 */
const looks =
  'long|short|dark|red|grey|gray|blue|green|brown|black|white|golden|silver|fair|curly|pale|wide|sharp|broad|narrow|one|two|three|four|left|right|kind|cold|warm|hot|bad|good|thin|thick|round|bare|flat|sad|heavy';

/**
 * Combined with the units below: "a three day ride" gives "three-day". The phrase refuses "old" as
 * the next word, since ages belong to YEAR_OLD_HYPHEN, which joins all three words.
 */
const numbers =
  'two|three|four|five|six|seven|eight|nine|ten|twelve|fifteen|twenty|thirty|forty|fifty|hundred';
/**
 * Singular forms only, because a measure before its noun stands in the singular: "three day ride"
 * fits, "three days" does not.
 */
const units = 'day|night|week|month|year|hour|minute|mile|foot|inch|pound|dollar|man|room|story|storey';

/** Participles in compounds. "The" alone does not count as context: "The rain soaked coats and hats." */
const soaked =
  '[blood|tear|rain|snow|moss|ivy|dust|mud|wine|ink|sweat|water|oil|tree|book|leather|silk|smoke|grass|heart|egg|candle stained|soaked|covered|filled|lined|shaped|sized|streaked|lit]';

/**
 * Each entry becomes a phrase of its own between a determiner and a noun, so longer ones work too:
 * "heart to heart" turns into "heart-to-heart". The split needs a comma followed by white space
 * and swallows the line breaks; a comma at the very end would stay part of the last phrase.
 */
const joinedBeforeNoun = `last ditch, all night, long distance, full time, self made,
  best known, heart to heart, down to earth, jet black, blood red, pitch black, pitch dark, ice cold,
  snow white, coal black, razor sharp, paper thin, bone white, stone cold`.split(/,\s+/);

/** Missing and superfluous hyphens, and dashes in place of hyphens. */
export const hyphens: Rule[] = [
  {
    id: 'EN_DASH_RULE',
    message: 'A compound word takes a hyphen, not a dash.',
    category: 'TYPOGRAPHY',
    // The group "at" covers the dash alone, so the words around it stay unmarked. The lookahead
    // wants lower-case letters directly after the dash: "well–known" matches, while the spaced
    // dash in "ran – and" and a capital as in "half–French" do not.
    find: (passage) =>
      matches(passage, new RegExp(`\\b(?:${joined})(?<at>–)(?=\\p{Ll}+\\b)`, 'dgu'), () => '-'),
    wrong: ['He was a well[–]known man. → -'],
    right: ['A well-known man.', 'He ran – and fell.'],
  },
  {
    id: 'EN_COMPOUNDS',
    message: 'These words are written as one.',
    category: 'TYPOS',
    phrases: [
      ['[some|any|every thing] !was|is|that|of|in|to|he|she|i|they|we|you', (words) => words.join('')],
      ['[my|your|her|him|it self] !<noun>', (words) => words.join('')],
      ['[our|your|them selves]', (words) => words.join('')],
      ['[with out] <determiner|object>', 'without'],
      [
        '[in to] the|a|his|her|my room|house|kitchen|hall|garden|water|river|sea|street|forest|woods|darkness|dark|night|car|building|city|town|village|bones|arms|hand',
        'into',
      ],
      ['[bed room|rooms]', (words) => words.join('')],
      ['[class|bath room|rooms]', (words) => words.join('')],
      ['[fire place|places]', (words) => words.join('')],
      ['[grand mother|father|mothers|fathers|daughter|son]', (words) => words.join('')],
      ['[foot step|steps|print|prints]', (words) => words.join('')],
      ['[moon|day|sun|candle light]', (words) => words.join('')],
      ['[birth day|place]', (words) => words.join('')],
    ],
    wrong: [
      'He hurt [him self]. → himself',
      'She heard [foot steps]. → footsteps',
      'Is there [any thing] left? → anything',
      'She walked [in to] the room. → into',
    ],
    right: ['Every thing that he owned was there.', 'He knew the bed was cold.', 'Every single thing.'],
  },
  {
    id: 'EN_SPLIT_WORDS_HYPHEN',
    message: 'This hyphen looks like a leftover from the end of a line.',
    category: 'TYPOS',
    find: function* ({ tokens }, { isWord }) {
      // A hyphenated word arrives as a single token, so the finding spans the whole word and not
      // just its hyphen.
      for (const { kind, text, lower, from, to } of tokens) {
        // "to-gether" gives "to" and "gether"; a word without a hyphen gives one part,
        // "mother-in-law" three.
        const parts = lower.split('-');
        // Exactly one hyphen with at least two characters on either side. This spares stammering
        // such as "B-but" and words that begin or end with a hyphen, which leave an empty part.
        if (kind !== 'word' || parts.length !== 2 || parts.some((part) => part.length < 2)) continue;
        // The joined form must be a word while at least one half is not: "together" is one,
        // "gether" is none. Two real words may be a genuine compound, so they stay. Doublings like
        // "bon-bon", a capital after the hyphen, common prefixes and the old spellings "to-day",
        // "to-night" and "to-morrow" are exempt as well. The capital has to be looked for in the
        // original text, since the lower-case form has lost it.
        if (
          isWord(parts.join('')) &&
          parts.some((part) => !isWord(part)) &&
          parts[0] !== parts[1] &&
          !/-\p{Lu}/u.test(text) &&
          !/^(?:re|co|pre|non|un|anti|semi|demi|mid|ex|mis|trans|socio|over|under|out|inter|super|sub|post|multi)-|^to-(?:day|night|morrow)/.test(
            lower,
          )
        ) {
          // Working on the original text keeps its capitals: "To-gether" becomes "Together".
          yield { from, to, replacements: [text.replace('-', '')] };
        }
      }
    },
    wrong: ['They went [to-gether]. → together'],
    right: [
      'It was a half-open door.',
      'He came to-morrow with a bon-bon.',
      '“B-but I saw it!”',
      'They re-entered the room.',
    ],
  },
  {
    id: 'MISSING_HYPHEN',
    message: 'A hyphen is missing.',
    category: 'PUNCTUATION',
    phrases: [
      [`[${tens} one|two|three|four|five|six|seven|eight|nine] !hundred|thousand|million`, '-'],
      ['[mother|father|sister|brother|son|daughter in law] !enforcement|school', '-'],
      ['[ex wife|husband|boyfriend|girlfriend|soldier|convict|cop]', '-'],
      [
        '[self esteem|pity|control|respect|defence|defense|confidence|conscious|righteous|centred|centered|portrait]',
        '-',
      ],
      ['[passer|passers by]', '-'],
      ['[merry go round]', '-'],
      // Compounds before a noun.
      [`<determiner> [well ${welldone}] <noun|adjective>`, '-'],
      [
        `<determiner> (tall|small|thin|old|young|fat) [${looks} haired|eyed|skinned|faced|shouldered|legged|armed|handed|hearted|tempered|bearded|lipped|toothed|footed|sleeved] <noun|adjective>`,
        '-',
      ],
      ['[blood red|orange] <noun>', '-'],
      ['<determiner> [last minute|second] <noun>', '-'],
      [
        '<determiner> [half empty|full|open|eaten|finished|dead|asleep|burned|drunk|forgotten] <noun|adjective>',
        '-',
      ],
      ['<determiner> [face to face] <noun>', '-'],
      ['<determiner> [full|part time] job|work|nurse|teacher|student', '-'],
      ['<determiner> [beat up] (old) truck|car|van|pickup|piano|suitcase|jacket|chair', '-'],
      ['<determiner> [<adjective> looking|smelling|sounding|tasting] !glass|glasses <noun>', '-'],
      ['<determiner> [slow|fast|quick|swift moving|growing|flowing] <noun>', '-'],
      [`a|an|his|her|my|its|their|these|those ${soaked} <noun>`, '-'],
      [`in|on|of|through|over|with|under|by|from|across|into the ${soaked} <noun>`, '-'],
      [
        '<determiner> (very) [high|low|sharp|ill|tight|open|wide|single|double|middle|good|soft|quick|hot|cold|strong|thick pitched|ceilinged|tongued|fated|timed|advised|gotten|lipped|fitting|mouthed|eyed|minded|handed|edged|breasted|aged|natured|spoken|witted|blooded|willed|skinned] <noun>',
        '-',
      ],
      ['<determiner> [hard|long working|earned|won|boiled|lost|forgotten|awaited] <noun>', '-'],
      ['<determiner> [never|ever ending|changing|growing|present] <noun>', '-'],
      [
        `<determiner> [${numbers} ${units}] !old|high|long|wide|off|apart|soldiers|soldier|prints|paths|mates <noun>`,
        '-',
      ],
      [
        '<determiner> [life|thought|breath|heart changing|saving|threatening|provoking|taking|breaking|warming] <noun>',
        '-',
      ],
      ['a [matter of fact] voice|tone|way|manner|shrug|nod', '-'],
      ['[jet black] hair|eyes', '-'],
      ['a (cheap|old) [second hand] <noun>', '-'],
      ['a [one way|man|room] <noun>', '-'],
      ...joinedBeforeNoun.map((words): Phrase => [`<determiner> [${words}] <noun>`, '-']),
      ['[old fashioned]', '-'],
      ['[half hearted]', '-'],
      ['<determiner> [first|second class] ticket|tickets|seat|seats|carriage|cabin|compartment', '-'],
    ],
    wrong: [
      'It was a [well known] fact. → well-known',
      'A [long haired] boy opened the door. → long-haired',
      'A [half empty] glass stood there. → half-empty',
      'It was an [old fashioned] lamp. → old-fashioned',
      'She wore a [blood stained] apron. → blood-stained',
      'It was a [three day] ride. → three-day',
      'She was [twenty one]. → twenty-one',
      'His [mother in law] came. → mother-in-law',
      'He had no [self control]. → self-control',
    ],
    right: [
      'The fact was well known.',
      'The glass was half empty.',
      'They met face to face.',
      'Her hair was long.',
      'She had twenty-one cats.',
      'He studied law.',
      'His better self made him stay.',
    ],
  },
  {
    id: 'YEAR_OLD_HYPHEN',
    message: 'An age before its noun, or in place of one, takes hyphens.',
    category: 'PUNCTUATION',
    // The pattern takes a space or a hyphen in both gaps, so half-finished forms are found:
    // "12-year old" becomes "12-year-old". The callback then returns null for ages without a
    // space, which are complete already, and for first words that are no number, as in "last year
    // old Tom". The unit must be singular, which leaves "five years old" alone. A compound number
    // passes by its beginning: "twenty-five year old" starts with "twenty".
    find: (passage) =>
      matches(
        passage,
        /\b(?<at>(?:\d{1,3}|[a-z]+(?:-[a-z]+)?)(?: |-)(?:year|month|week|day)(?: |-)olds?)\b/dgi,
        ([age]) =>
          age.includes(' ') &&
          /^(?:\d|one|two|three|four|five|six|seven|eight|nine|ten|eleven|twelve|[a-z]+teen|(?:twen|thir|for|fif|six|seven|eigh|nine)ty)/i.test(
            age,
          )
            ? age.replaceAll(' ', '-')
            : null,
      ),
    wrong: ['A [five year old] boy cried. → five-year-old', 'She looked like a [12-year old]. → 12-year-old'],
    right: ['He was five years old.', 'A five-year-old boy cried.', 'The last year old Tom was alive.'],
  },
  {
    id: 'ADVERB_OR_HYPHENATED_ADJECTIVE',
    message: 'After an adverb in -ly stands no hyphen.',
    category: 'PUNCTUATION',
    find: function* ({ tokens }, { lexicon }) {
      // The ending -ly is not tested by its letters; the lexicon decides what is an adverb.
      for (const { kind, text, lower, from, to } of tokens) {
        // Without a hyphen the second part is undefined, and a third part is ignored.
        const [adverb, rest] = lower.split('-');
        // "highly-skilled" passes because the lexicon traces "highly" back to an adjective.
        // "family-owned" also has -ly before the hyphen, but no adjective behind it, so it is
        // skipped. The ending "ed" is tested on the whole word, not on the second part.
        if (kind !== 'word' || !rest || !lower.endsWith('ed') || lexicon.adjectiveOf(adverb!) === undefined)
          continue;
        // Only the first hyphen, the one after the adverb, turns into a space:
        // "newly-self-employed" would become "newly self-employed".
        yield { from, to, replacements: [text.replace('-', ' ')] };
      }
    },
    wrong: ['It was a [highly-skilled] crew. → highly skilled'],
    right: ['It was a family-owned shop.', 'A highly skilled crew.'],
  },
];
