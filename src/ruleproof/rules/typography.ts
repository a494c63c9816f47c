/*
 * Gathers the rules for marks, spaces, capitals and measures into lists that a language can pick
 * from. The `find` of a rule gets a passage and yields ranges in its whole text. Pattern rules
 * leave the search to `matches`, and their callback returns null where a match is right as it
 * stands. The quotation rules share `findQuotationMarks`, which settles the direction of each mark
 * before styles or pairs are compared. The rules for sentence starts and paragraph ends walk the
 * tokens and sentences instead.
 */
import { isHeading } from '../text/headings';
import { isAbbreviated, type Passage, type Span, type Token } from '../text/passage';
import { type Hit, matches, type Rule } from './rule';

type Pair = readonly [opening: string, closing: string];

interface QuotationMark {
  mark: string;
  /**
   * Counts from the start of the whole text, not of the paragraph, so it can go into a hit
   * unchanged.
   */
  at: number;
  /** Whether a quotation begins at this place. */
  opens: boolean;
}

/** Finds quotation marks. A straight one after a digit is ignored where it may mean inches: “It was 6" long.” */
function findQuotationMarks(text: string, { from, to }: Span): QuotationMark[] {
  // Keeps the direction of the last mark for the one that touches it. In „The Weir“» the “ stands
  // behind a letter and closes, and the » takes over that answer. This works only while the marks
  // are visited from left to right.
  let opens = false;
  const marks = Array.from(text.slice(from, to).matchAll(/["“”„«»]/g), ({ 0: mark, index }) => {
    const at = from + index;
    // A mark directly after another one has the same direction.
    if (!/["“”„«»]/.test(text.charAt(at - 1))) opens = opensQuotation(text, at);
    return { mark, at, opens };
  });
  // Only marks that are kept change this, so an inch mark does not end the quotation around it.
  let isOpen = false;
  return marks.filter(({ mark, at, opens }, number) => {
    const mayBeInches = mark === '"' && /\d/.test(text.charAt(at - 1));
    // A straight mark after a digit is kept only if a quotation is open and the next mark opens
    // another or is absent. In “It was 6" long.” the next mark closes, so the one after 6 is
    // dropped. In “He was born in 1970" no mark follows, so it counts as the end.
    const endsQuotation = isOpen && (marks[number + 1]?.opens ?? true);
    if (mayBeInches && !endsQuotation) return false;
    isOpen = opens;
    return true;
  });
}

/** Whether a quotation begins here. It may begin with punctuation: “... and then?” */
const opensQuotation = (text: string, at: number) =>
  /^$|[\s([{—–\-/‘']/.test(text.charAt(at - 1)) &&
  !/^(?!\. ?\.)[)\]}.,;:!?]*(?:\s|$)/.test(text.slice(at + 1, at + 10));

/** The marks for a quotation inside guillemets. */
const innerQuotes: Record<string, Pair> = { '«': ['„', '“'] };

/** Finds double quotation marks that differ from the ones of the chosen style. */
function* findOtherQuotes({ text, paragraphs }: Passage, outer: Pair): Iterable<Hit> {
  // A style without an entry uses its outer pair at every depth, so the depth matters only for
  // guillemets.
  const inner = innerQuotes[outer[0]] ?? outer;
  // The depth starts again with each paragraph. After a speech that was never closed, the first
  // mark of the next paragraph is therefore an outer one.
  for (const paragraph of paragraphs) {
    /** 1 inside a quotation, 2 inside a quotation within it. */
    let depth = 0;
    // Take «He reads "The Weir“». The « is an outer mark and sets the depth to 1. The straight
    // mark opens at depth 1, so „ is expected and a hit is given; the depth becomes 2. The “
    // closes at depth 2, is the right inner mark and leads back to 1. The » is an outer mark and
    // ends at 0.
    for (const { mark, at, opens } of findQuotationMarks(text, paragraph)) {
      const side = opens ? 0 : 1;
      // An outer mark is right at any depth, and tells the depth for certain.
      const isInner = mark !== outer[side] && depth > side;
      const expected = (isInner ? inner : outer)[side];
      if (mark !== expected) yield { from: at, to: at + 1, replacements: [expected] };
      depth = (isInner ? 2 : 1) - side;
    }
  }
}

/**
 * Rules made here run only when they are enabled by name, since several styles would contradict
 * each other in one text. EN_QUOTES overrides that after the call.
 */
function quoteRule(id: string, pair: Pair, wrong: string[], right: string[]): Rule {
  return {
    id,
    message: 'The language or the settings of this novel ask for {replacement} here.',
    category: 'TYPOGRAPHY',
    onRequest: true,
    find: (passage, { option }) => {
      // A setting with two entries takes the place of the rule's own pair. A setting of any other
      // shape is ignored.
      const quotePair = Array.isArray(option) && option.length === 2 ? (option as unknown as Pair) : pair;
      return findOtherQuotes(passage, quotePair);
    },
    wrong,
    right,
  };
}

export const quotes: Rule[] = [
  quoteRule(
    'TAMBER_TYPOGRAPHIC_QUOTES',
    ['“', '”'],
    ['["]No,” she said. → “', '“No—["] → ”', '“He was born in 1970["] → ”', '["]...and then?” → “'],
    ['“No,” she said. “... and then?” “?” “It was 6" long.” It was 6" by 9".'],
  ),
  quoteRule('TAMBER_STRAIGHT_QUOTES', ['"', '"'], ['[“]No," she said. → "'], ['"No," she said.']),
  quoteRule(
    'TAMBER_ANGULAR_QUOTES',
    ['«', '»'],
    [
      '[“]No», she said. → «',
      '«He reads ["]The Weir“», she said. → „',
      '«He reads „The Weir["]», she said. → “',
      '«He read.\n\n["]Then he left», she said. → «',
    ],
    [
      '«No», she said.',
      '«He reads „The Weir“ again», she said. «No».',
      '«„The Weir“ is a book.\n\n«I read „The Weir“»—and she left.',
    ],
  ),
  quoteRule('GERMAN_QUOTES', ['„', '“'], ['[“]No“, she said. → „'], ['„No“, she said.']),
  {
    ...quoteRule('EN_QUOTES', ['“', '”'], ['["]No,” she said. → “'], ['“No,” she said.']),
    onRequest: false,
    picky: true,
  },
  {
    id: 'EN_UNPAIRED_QUOTES',
    message: 'This quotation mark has no partner.',
    category: 'PUNCTUATION',
    find: findUnpairedQuotes,
    wrong: ['[“]Come in, she said.', 'Come in,[”] she said.', '[„]Come in, she said.'],
    right: [
      '“Come in,” she said.',
      '„Come in,“ she said.',
      '“Room 12" was free, and "room 13", too.',
      '“It began there.\n\n“And it ended there,” he said.',
    ],
  },
];

/** Finds quotations without an end. A speech over several paragraphs opens in each one and closes only in the last. */
function* findUnpairedQuotes({ text, paragraphs }: Passage): Iterable<Hit> {
  for (const [number, paragraph] of paragraphs.entries()) {
    // Position of the opening mark that still waits for its end. It can be 0, so it is compared
    // with undefined and not tested for truth.
    let open: number | undefined;
    const next = paragraphs[number + 1];
    for (const { mark, at } of findQuotationMarks(text, paragraph)) {
      // Guillemets are passed over without touching the open mark.
      if (/[«»]/.test(mark)) continue;
      const opening = open === undefined ? undefined : text[open];
      // ” closes in any case, a straight mark closes if something is open, and “ closes only what
      // „ has opened. Every other mark opens. So only ” can be reported as an end without a
      // beginning.
      const closes = mark === '”' || (mark === '"' && opening) || (mark === '“' && opening === '„');
      if (closes && open === undefined) yield { from: at, to: at + 1 };
      // Two openings in a row report the earlier one, and the later one then waits for an end.
      if (!closes && open !== undefined) yield { from: open, to: open + 1 };
      open = closes ? undefined : at;
    }
    // The next paragraph must begin with an opening or straight mark for the speech to count as
    // continued. The last paragraph has no next one, so a mark still open there is reported.
    if (open !== undefined && !(next && /["„“]/.test(text[next.from]!))) yield { from: open, to: open + 1 };
  }
}

/**
 * The letters on both sides are only looked at, not consumed, so both marks in "rock'n'roll" are
 * found. The rules and helpers below can share this global pattern because `matchAll` works on a
 * copy and `replace` starts at zero. Calling `test` or `exec` on it would carry a position over to
 * the next use.
 */
const apostrophe = /(?<=\p{L})(?<at>['’])(?=\p{L})/dgu;

/** The more frequent apostrophe of a text; undefined if it has none. */
export function usualApostropheOf(text: string): string | undefined {
  const marks = Array.from(text.matchAll(apostrophe), ([mark]) => mark);
  if (!marks.length) return undefined;
  // Straight marks need a true majority. With two of each, 2 > 2 is false and the curly one is
  // returned.
  return marks.filter((mark) => mark === "'").length > marks.length / 2 ? "'" : '’';
}

/**
 * A single quotation mark at the edge of a word stays as it is, because the pattern asks for a
 * letter on both sides.
 */
export const withApostrophe = (text: string, mark: string) => text.replace(apostrophe, mark);

export const apostrophes: Rule[] = [
  {
    id: 'TYPOGRAPHICAL_APOSTROPHE',
    message: 'This text uses the curly apostrophe.',
    category: 'TYPOGRAPHY',
    onRequest: true,
    find: (passage) => matches(passage, apostrophe, ([mark]) => (mark === "'" ? '’' : null)),
    wrong: ["It[']s late. → ’"],
    right: ['It’s late.'],
  },
  {
    id: 'TYPEWRITER_APOSTROPHE',
    message: 'This text uses the straight apostrophe.',
    category: 'TYPOGRAPHY',
    onRequest: true,
    find: (passage) => matches(passage, apostrophe, ([mark]) => (mark === '’' ? "'" : null)),
    wrong: ["It[’]s late. → '"],
    right: ["It's late."],
  },
  {
    id: 'EN_CONSISTENT_APOS',
    message: 'Most apostrophes of this text look different.',
    category: 'TYPOGRAPHY',
    find: (passage) => {
      // This is undefined only for a text without apostrophes, and then the callback below never
      // runs. One straight mark among three gives 1 > 1.5, which is false, so the straight one is
      // reported.
      const usualApostrophe = usualApostropheOf(passage.text);
      return matches(passage, apostrophe, ([mark]) => (mark === usualApostrophe ? null : usualApostrophe));
    },
    wrong: ["It’s late and he’s gone. She[']s here. → ’"],
    right: ["It's late and he's gone.", 'It’s late and he’s gone.'],
  },
];

export const dashes: Rule[] = [
  {
    id: 'DASH_RULE',
    message: 'Between words with spaces stands a dash, not a hyphen.',
    category: 'TYPOGRAPHY',
    // The spaces are only looked at, so the hyphen alone is marked and the spaces stay. Two
    // replacements are offered, the em dash first. A hyphen inside a word has no spaces and never
    // matches.
    find: (passage) =>
      matches(passage, /(?<=[\p{L}\p{N},.!?…”"»] )(?<at>-)(?= [\p{L}\p{N}“"«])/dgu, () => ['—', '–']),
    wrong: ['He stopped [-] then he ran. → —', '«No» [-] he said. → —', 'No… [-] he said. → —'],
    right: ['He stopped — then he ran.', 'A well-known man.'],
  },
  {
    id: 'HYPHEN_TO_EN',
    message: 'A range of numbers takes an en dash.',
    category: 'TYPOGRAPHY',
    // The lookarounds refuse numbers that are joined to further digits or letters, so no part of
    // 2024-05-01 matches. The callback then asks for a rising range: 1914 < 1918 passes, while
    // 555-0123 compares 555 with 123 and is left alone.
    find: (passage) =>
      matches(
        passage,
        /(?<![\p{L}\d][-.:/]|[\p{L}\d])(?<low>\d{1,4})(?<at>-)(?<high>\d{1,4})(?![-.:/]?[\p{L}\d])/dgu,
        ({ groups }) =>
          Number(groups!.low) < Number(groups!.high) &&
          groups!.low!.length <= groups!.high!.length &&
          !groups!.low!.startsWith('0')
            ? '–'
            : null,
      ),
    wrong: ['The war of 1914[-]1918. → –'],
    right: ['The war of 1914–1918.', 'On 2024-05-01 he left.', 'Call 555-0123.'],
  },
  {
    id: 'ENUMERATION_AND_DASHES',
    message: 'At the beginning of a line stands a dash, not a hyphen.',
    category: 'TYPOGRAPHY',
    // Speech begins with a capital, and has the same dash as between its parts.
    find: (passage) =>
      matches(passage, /(?<=^[ \t]*)(?<at>-)(?= (?:(?<speech>\p{Lu})|\S))/dgmu, ({ groups }) =>
        groups!.speech ? ['—', '–'] : ['–', '—'],
      ),
    wrong: ['[-] bread → –', '[-] No, he said. → —'],
    right: ['– bread', '-5 degrees'],
  },
  {
    id: 'TWO_HYPHENS',
    message: 'Two hyphens stand for a dash.',
    category: 'TYPOGRAPHY',
    // In a row of three hyphens the first two have another one behind them and the last two have
    // one before them, so nothing matches. The pattern has no group `at`, so the whole match is
    // marked.
    find: (passage) => matches(passage, /(?<=[\p{L}\p{N}\s,.!?”"])(?<!-)--(?!-)/gu, () => '—'),
    wrong: ['He stopped[--]then he ran. → —'],
    right: ['He stopped—then he ran.', '---'],
  },
];

/** A mark that has a space before it on purpose: in a smiley, a score such as 3 : 2, an ellipsis of single dots, or .45 */
const spacedMark =
  /[:;]['’-]?[DPpOoXx3/\\|*()](?!\p{L})|(?<=\p{N} +):\s?\p{N}|\.(?:\s?\.|[\p{L}\p{N}])|.-?[():]/u;
/** A word directly behind a mark, with its quotation mark, or a number that is not the rest of another one. */
const nextWord = /(?:[“„«‘]|["'](?=\p{Lu}))?\p{L}[\p{L}\p{M}'’]*|(?<=\p{L} +.)\p{N}+/u;
/**
 * A word with a space before its mark, and the words behind it that have one too. Each word is read from its beginning only.
 * Otherwise a long Chinese text, which has no spaces, would take seconds.
 */
const misplacedSpaces = new RegExp(
  `(?<![\\p{L}\\p{M}\\p{N}'’])[\\p{L}\\p{M}\\p{N}'’]*[\\p{L}\\p{N}](?: +(?!${spacedMark.source})[,;:!?.](?:${nextWord.source})?)+`,
  'gu',
);

/** The first two rules mark a word too, since a correction that differs only by a space at its edge is not offered. */
export const spacing: Rule[] = [
  {
    id: 'SPACE_BEFORE_PUNCTUATION',
    message: 'No space stands before this mark.',
    category: 'PUNCTUATION',
    // The spaces move behind their marks, where the next words may need them.
    find: (passage) =>
      matches(passage, misplacedSpaces, ([words]) => words.replace(/ +(.)/gu, '$1 ').trimEnd()),
    wrong: [
      'He [left ,] and she stayed. → left,',
      'He [left .] → left.',
      'He [left ,and] she stayed. → left, and',
      'He [said ,"Go] home." → said, "Go',
      'He bought [bread ,salt ,3] eggs and a boat. → bread, salt, 3',
      'It cost [10 ,]000 pounds. → 10,',
      'Їх [п’я́ть ,] а не шість. → п’я́ть,',
    ],
    right: [
      'He left … and came back.',
      'He left ... and came back.',
      'He left . . . and came back.',
      'He left :) and came back :-) with a smile :D',
      'They lost 3 : 2 with a .45 gun.',
    ],
  },
  {
    id: 'MISSING_SPACE',
    message: 'A space is missing after this mark.',
    category: 'PUNCTUATION',
    // A stop, exclamation or question mark counts only before a capital with a small letter behind
    // it. That spares "Ph.D.", where a stop follows the D. The two letters required before the
    // mark spare "3,000".
    find: (passage) =>
      matches(
        passage,
        /(?<=\p{L}{2})([,;](?=\p{L})|[.!?](?=\p{Lu}\p{Ll}))([\p{L}\p{M}'’]+)/gu,
        ([, mark, word]) => `${mark} ${word}`,
      ),
    wrong: ['He left[,and] she stayed. → , and', 'He left[.She] stayed. → . She'],
    right: ['He left, and she stayed.', 'He has a Ph.D. in law.', 'It cost 3,000 pounds.'],
  },
  {
    id: 'DOUBLE_PUNCTUATION',
    message: 'One mark is enough here.',
    category: 'PUNCTUATION',
    // The pair of dots must stand directly behind a letter and have no third dot after it, which
    // leaves an ellipsis alone. A comma followed by a stop becomes a stop.
    find: (passage) =>
      matches(passage, /(?<=\p{L})(?<at>,,+|(?<!\.)\.\.(?!\.)|,\.)/dgu, ([marks]) =>
        marks === ',,' ? ',' : '.',
      ),
    wrong: ['He left[..] → .', 'Bread[,,] milk and salt. → ,'],
    right: ['He left...', 'He left.'],
  },
  {
    id: 'CONSECUTIVE_SPACES',
    message: 'One space is enough here.',
    category: 'TYPOGRAPHY',
    // The first space belongs to the lookbehind and stays; only the further ones are marked. A
    // stop is not among the characters allowed before it, so two spaces between sentences pass.
    find: (passage) => matches(passage, /(?<=[\p{L},;] )(?<at> +)(?=\p{L})/dgu, () => ''),
    wrong: ['He [ ]left. → '],
    right: ['He left.  She stayed.'],
  },
];

export const paragraphs: Rule[] = [
  {
    id: 'UPPERCASE_SENTENCE_START',
    message: 'A sentence begins with a capital.',
    category: 'CASING',
    find: findSmallStarts,
    wrong: ['He left. [she] stayed. → She', '[he] left the house at noon. → He'],
    right: [
      'He met Mr. van Dyke.',
      '“Stop!” he said.',
      'Well… maybe.',
      'iPhones rang all over the room.',
      'He left the house \nand never came back.',
    ],
  },
  {
    id: 'PUNCTUATION_PARAGRAPH_END',
    message: 'This paragraph ends without a mark.',
    category: 'PUNCTUATION',
    find: (passage) => findOpenEnds(passage, 'all but the last'),
    wrong: ['He left. She [stayed]\n\nThen it rained. → stayed.'],
    right: [
      'Chapter One\n\nHe left.',
      'He left—\n\nThen it rained.',
      'He left. She stayed.\n\nThen it rained.',
      '3. The Frost\n\nHe left.',
      'I. Storm\n\nHe left.',
      'CHAPTER THREE. THE FROST\n\nHe left.',
      'Act One. Winter\n\nHe left.',
      'Chapter One Hundred and Sixty. Dawn\n\nHe left.',
    ],
  },
  {
    id: 'PUNCTUATION_PARAGRAPH_END2',
    message: 'The last paragraph ends without a mark.',
    category: 'PUNCTUATION',
    // The last paragraph has an id of its own, so it can be switched off without losing the check
    // of the others.
    find: (passage) => findOpenEnds(passage, 'the last'),
    wrong: [
      'He left. She [stayed] → stayed.',
      '3. He left. She [stayed] → stayed.',
      'He was 12. Ann [stayed] → stayed.',
      'Act now. He [stayed] → stayed.',
      'Act first. He [stayed] → stayed.',
      '1914. The war came in [August] → August.',
      'Three. He counted them [again] → again.',
      '12 May. Sailed at [noon] → noon.',
      'One. Two. [Three] → Three.',
      'Частина відступила. Він [лишився] → лишився.',
      '1914. Війна почалася в [серпні] → серпні.',
    ],
    right: [
      'The End',
      '12. Ann',
      'He left. She stayed.',
      'Act I. Scene 2. The Quay',
      'Chapter Twenty-One. The man who came back',
      'Book the First. The Frost',
      'Three. The Frost',
      'Day One. Snow',
      'Prologue. Lost in the Snow',
      '1914. The last summer',
      'Monday, 12 May 1914. Late evening',
      'Дія перша. Сцена друга. Набережна',
      'Київ, 12 травня 1914 року. Пізній вечір',
      'ІІ. Буря',
    ],
  },
];

function* findSmallStarts({ tokens, sentences }: Passage): Iterable<Hit> {
  for (const [index, token] of tokens.entries()) {
    // The whole word must be in small letters and begin with two of them. This passes over
    // "iPhones" and words of a single letter.
    if (token.kind !== 'word' || token.text !== token.lower || !/^\p{Ll}{2}/u.test(token.text)) continue;
    const [stop, word] = [tokens[index - 1], tokens[index - 2]];
    // The token before should be the stop and the one before that the last word of the sentence.
    // Both are undefined at the start of the text, which the conditions below allow for.
    const opensParagraph =
      index === 0 ||
      (token.gap === 'line' &&
        sentences[token.sentence - 1]?.paragraph !== sentences[token.sentence]!.paragraph);
    // Only a stop attached to its word counts, so “Stop!” he said and "Well… maybe" are left
    // alone. The check for abbreviations does the same for "Mr. van Dyke".
    const followsSentence =
      stop?.text === '.' &&
      stop.gap === 'none' &&
      token.gap === 'space' &&
      word?.kind === 'word' &&
      !isAbbreviated(word);
    // A small letter at the start of a paragraph may be intended in a short line, so there the
    // sentence must also be a full one. After a stop no such check is needed.
    if ((opensParagraph && isFullSentence(tokens, sentences[token.sentence]!)) || followsSentence) {
      yield {
        from: token.from,
        to: token.to,
        replacements: [token.text.charAt(0).toUpperCase() + token.text.slice(1)],
      };
    }
  }
}

/**
 * `end` lies one behind the last token, so a full sentence has at least five tokens with its final
 * mark. "he left the house at noon." has seven. The count is tested first, which makes sure that a
 * last token exists.
 */
function isFullSentence(tokens: Token[], { first, end }: Passage['sentences'][number]): boolean {
  return end - first > 4 && /^[.!?]$/.test(tokens[end - 1]!.text);
}

/** Finds paragraphs without a final mark. */
function* findOpenEnds(
  { text: checked, tokens, sentences, paragraphs: all }: Passage,
  searched: 'the last' | 'all but the last',
): Iterable<Hit> {
  for (const [index, { paragraph, from: start, end }] of sentences.entries()) {
    // Both sides are booleans. They agree for the last paragraph when that is searched, and for
    // all earlier ones when those are searched.
    const isSearched = (paragraph === all.length - 1) === (searched === 'the last');
    // The last sentence of the text has no successor, and undefined differs from any paragraph
    // number, so it counts as an end too.
    const endsParagraph = sentences[index + 1]?.paragraph !== paragraph;
    if (!isSearched || !endsParagraph) continue;
    // Holds what stands before the sentence on its own line. For "He left. She stayed" this is "He
    // left. ", while for "Chapter One" it is empty and gives no hit.
    const before = checked.slice(all[paragraph]!.from, start).split('\n').at(-1)!;
    // A single sentence or line may be a heading, a verse or a signature.
    const { kind, text, from, to } = tokens[end - 1]!;
    if (kind === 'word' && before.trim() && !isHeading(before, checked.slice(start, to)))
      yield { from, to, replacements: [`${text}.`] };
  }
}

/**
 * The keys must agree with the units in the pattern of `unitRule`, or the lookup there finds
 * nothing to take apart. The pattern strips "s" and "es", so "inches" is looked up as "inch", but
 * "feet" needs its own entry.
 */
const units: Record<string, [factor: number, metric: string]> = {
  mile: [1.609, 'km'],
  foot: [0.3048, 'm'],
  feet: [0.3048, 'm'],
  inch: [2.54, 'cm'],
  yard: [0.9144, 'm'],
  pound: [0.4536, 'kg'],
  ounce: [28.35, 'g'],
};

function unitRule(id: string, gallon: number): Rule {
  const factors: typeof units = { ...units, gallon: [gallon, 'l'] };
  return {
    id,
    message: 'Readers elsewhere may want this in metric units.',
    category: 'STYLE',
    picky: true,
    // A measure followed by a space and an opening bracket is skipped. The corrected text
    // therefore gives no second hit.
    find: (passage) =>
      matches(
        passage,
        /\b(?<count>\d+(?:\.\d+)?) (?<unit>mile|foot|feet|inch|yard|pound|ounce|gallon)(?:e?s)?\b(?! \()/gu,
        ([measure, count, unit]) => {
          const [factor, metric] = factors[unit!]!;
          // Two digits are kept: 10 miles give 16.09 and so 16. For 100 miles `toPrecision`
          // returns "1.6e+2", and the outer `Number` turns that back into 160.
          return `${measure} (${Number((Number(count) * factor).toPrecision(2))} ${metric})`;
        },
      ),
    wrong: ['It was [10 miles] away. → 10 miles (16 km)'],
    right: ['It was 10 miles (16 km) away.'],
  };
}

/**
 * The two rules differ only in their id and their gallon: 5 gallons become 19 l with the first and
 * 23 l with the second.
 */
export const measures: Rule[] = [
  unitRule('METRIC_UNITS_EN_US', 3.785),
  unitRule('METRIC_UNITS_EN_IMPERIAL', 4.546),
];
