/*
 * Builds the list of rules for Ukrainian from two sources. The rules shared with other languages
 * are copied with a Ukrainian message, and that table of messages also decides which of them are
 * taken. The rules of the language itself work in three ways: some walk the tokens, some search
 * the text with `matches`, and some only list phrases, which `findPhrases` looks up.
 */
import { style } from './english/style';
import { likeOriginal } from './phrases';
import { matches, type Rule } from './rule';
import { dashes, paragraphs, quotes, spacing } from './typography';

const otherQuotes = 'За мовою або налаштуваннями роману тут має стояти {replacement}.';

/** The Ukrainian messages of the rules for all languages. */
const explanations: Record<string, string> = {
  TAMBER_TYPOGRAPHIC_QUOTES: otherQuotes,
  TAMBER_STRAIGHT_QUOTES: otherQuotes,
  TAMBER_ANGULAR_QUOTES: otherQuotes,
  GERMAN_QUOTES: otherQuotes,
  DASH_RULE: 'Між словами з пробілами стоїть тире, а не дефіс.',
  HYPHEN_TO_EN: 'Між числами стоїть коротке тире.',
  ENUMERATION_AND_DASHES: 'На початку рядка стоїть тире, а не дефіс.',
  TWO_HYPHENS: 'Два дефіси замінюють тире.',
  SPACE_BEFORE_PUNCTUATION: 'Перед цим знаком немає пробілу.',
  MISSING_SPACE: 'Після цього знака потрібен пробіл.',
  DOUBLE_PUNCTUATION: 'Тут досить одного знака.',
  CONSECUTIVE_SPACES: 'Тут досить одного пробілу.',
  UPPERCASE_SENTENCE_START: 'Речення починається з великої літери.',
  PUNCTUATION_PARAGRAPH_END: 'Абзац закінчується без розділового знака.',
  PUNCTUATION_PARAGRAPH_END2: 'Останній абзац закінчується без розділового знака.',
  TOO_LONG_SENTENCE: 'Це речення довге. Два коротші читаються легше.',
};

/**
 * A rule without an entry above is left out, as happens to EN_QUOTES and EN_UNPAIRED_QUOTES. To
 * share another rule, add its message under the same id. Each rule is copied before its message
 * changes, so the other languages keep theirs.
 */
const shared = [...quotes, ...dashes, ...spacing, ...paragraphs, ...style]
  .filter(({ id }) => explanations[id])
  .map((rule) => ({ ...rule, message: explanations[rule.id]! }));

/**
 * Letters are paired by position, so both strings must keep the same length and order. The pairs
 * look alike but need not sound alike: the Latin "p" becomes the Cyrillic "р".
 */
const latinTwins: Record<string, string> = Object.fromEntries(
  [...'aeiopcyxABEIKMHOPCTX'].map((letter, index) => [letter, 'аеіорсухАВЕІКМНОРСТХ'[index]!]),
);

/**
 * In the phrases only the words in brackets are replaced, and the words around them must merely be
 * present: "приймав участь" changes its verb alone. Phrase hits get the capital of the original
 * from `findPhrases`, so "На протязі" becomes "Протягом". A rule with its own `find` must see to
 * that itself, as UK_SUPERLATIVE does with `likeOriginal`.
 */
const own: Rule[] = [
  {
    id: 'UK_WORD_REPEAT',
    message: 'Це слово стоїть тут двічі.',
    category: 'TYPOS',
    find: function* ({ tokens, text }) {
      // Only these words are reported when they stand twice; any other doubled word is accepted.
      const once = new Set(
        'і та й в у на з із до за не що як але або про від для по при він вона вони'.split(' '),
      );
      for (const [index, { lower, gap, to }] of tokens.entries()) {
        const before = tokens[index - 1];
        // The two words must be neighbours with just a space between them. With a comma between,
        // the token before is the comma and no repetition is seen.
        if (before?.lower !== lower || gap !== 'space' || !once.has(lower)) continue;
        // The range covers both words, and the first one is kept as written, so a capital
        // survives.
        yield { from: before.from, to, replacements: [text.slice(before.from, before.to)] };
      }
    },
    wrong: ['Він пішов [до до] міста. → до'],
    right: ['Він ішов далеко, далеко.'],
  },
  {
    id: 'UK_MIXED_ALPHABETS',
    message: 'У цьому слові є латинські літери.',
    category: 'TYPOS',
    find: (passage) =>
      matches(passage, /[\p{Script=Cyrillic}A-Za-z]+/gu, ([letters]) => {
        // A run in one alphabet is fine. Hyphens and apostrophes end a run, so "SMS-повідомлення"
        // is read as two runs of one alphabet each.
        if (!/\p{Script=Cyrillic}/u.test(letters) || !/[A-Za-z]/.test(letters)) return null;
        const corrected = letters.replace(/[A-Za-z]/g, (letter) => latinTwins[letter] ?? letter);
        // A Latin letter without a twin, such as "n", is still there after the exchange. The word
        // is then reported without a replacement, since a half corrected one would be wrong too.
        return /[A-Za-z]/.test(corrected) ? undefined : corrected;
      }),
    wrong: ['Це [cтарий] дім. → старий'],
    right: ['Це старий дім на Broadway.', 'SMS-повідомлення від IT-компанії у Facebook’у.'],
  },
  {
    id: 'UK_COMMA_BEFORE_ALE',
    message: 'Перед «але» стоїть кома.',
    category: 'PUNCTUATION',
    find: function* ({ tokens }) {
      for (const [index, { lower, to, gap }] of tokens.entries()) {
        const before = tokens[index - 1];
        // This skips "але" at the beginning of the text and behind a comma, because the token
        // before must be a word.
        if (lower !== 'але' || gap !== 'space' || before?.kind !== 'word') continue;
        // The word before is marked as well, because the comma is attached to it.
        yield { from: before.from, to, replacements: [`${before.text}, але`] };
      }
    },
    wrong: ['Він [прийшов але] пізно. → прийшов, але'],
    right: ['Він прийшов, але пізно.', 'Але він прийшов.'],
  },
  {
    id: 'UK_TAKE_PART',
    message: 'Українською участь беруть.',
    category: 'STYLE',
    phrases: [
      ['[приймати] участь', 'брати'],
      ['[приймав] участь', 'брав'],
      ['[приймала] участь', 'брала'],
      ['[приймали] участь', 'брали'],
      ['[приймає] участь', 'бере'],
      ['[приймають] участь', 'беруть'],
      ['[прийняти] участь', 'взяти'],
      ['[прийняв] участь', 'взяв'],
      ['[прийняла] участь', 'взяла'],
      ['[прийняли] участь', 'взяли'],
    ],
    wrong: ['Він [приймав] участь у змаганні. → брав'],
    right: ['Він брав участь у змаганні.'],
  },
  {
    id: 'UK_DURING',
    message: 'Про час кажуть «протягом»; на протязі можна застудитися.',
    category: 'STYLE',
    phrases: [
      [
        '[на протязі] року|дня|ночі|тижня|місяця|години|хвилини|життя|усього|всього|цього|кількох|двох|трьох|багатьох',
        'протягом',
      ],
    ],
    wrong: ['[На протязі] року він мовчав. → Протягом'],
    right: ['Він сидів на протязі.'],
  },
  {
    id: 'UK_SUPERLATIVE',
    message: 'Найвищий ступінь має префікс «най».',
    category: 'GRAMMAR',
    // "Той самий старший брат" is the same brother, and "вона сама краща за мене" compares her with somebody.
    find: (passage) =>
      matches(
        passage,
        /(?<!\p{L}|(?:той|цей|та|ця|ті|ці) )сам(?:ий|а|і) (?<comparative>(?:кращ|більш|гірш|старш|менш)(?:ий|а|і))(?!\p{L}| (?:за|від|ніж) )/giu,
        ([words, comparative]) => likeOriginal(`най${comparative!.toLowerCase()}`, words),
      ),
    wrong: ['Це [самий кращий] день. → найкращий', '[Сама більша] хвиля прийшла вночі. → Найбільша'],
    right: [
      'Це найкращий день.',
      'Він сам кращий за мене.',
      'Вона сама краща за мене.',
      'Це той самий старший брат.',
    ],
  },
  {
    id: 'UK_CALQUE',
    message: 'Є звичніший український вислів.',
    category: 'STYLE',
    phrases: [
      ['[по крайній мірі]', 'принаймні'],
      ['[в кінці кінців]', 'зрештою'],
      ['[кидається] в|у очі', 'впадає'],
      ['[співпадає]', 'збігається'],
      ['[співпадають]', 'збігаються'],
      ['[співпало]', 'збіглося'],
      ['[слідуючий]', 'наступний'],
      ['[слідуюча]', 'наступна'],
      ['[слідуючі]', 'наступні'],
      ['[відкрив] двері|вікно', 'відчинив'],
      ['[відкрила] двері|вікно', 'відчинила'],
      ['[закрив] двері|вікно', 'зачинив'],
      ['[закрила] двері|вікно', 'зачинила'],
      ['дякую|дякуємо|дякував|дякувала [вас]', 'вам'],
      ['дякую|дякуємо|дякував|дякувала [тебе]', 'тобі'],
    ],
    wrong: ['Вона [відкрила] двері. → відчинила', 'Дякую [вас]. → вам'],
    right: ['Вона відкрила таємницю.', 'Вона відчинила двері.'],
  },
];
/**
 * An id may occur only once in both lists together, which the test of the rules checks.
 */
export const ukrainianRules: Rule[] = [...own, ...shared];
