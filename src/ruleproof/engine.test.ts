/*
 * Tests the language engine from outside, through the matches that its tools return for short
 * texts. The spelling tests share one tool for each language, created once from the fixture data,
 * and reduce the matches to pairs of word and first suggestion. The Markdown tests share one
 * converted sample. The n-gram tests write their own dataset to a temporary folder, which is
 * removed after the last of them.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { writeNgramDataset } from '../../test/support/ngram-dataset';
import {
  type CheckOptions,
  createAnnotatedInputFromMarkdown,
  createTool,
  type EngineMatch,
  type Tool,
} from '.';
import { probeNgramRuntime } from './ngrams/dataset';

/**
 * A relative path, so the tests depend on being run from the project root.
 */
const assets = { rootPath: 'test/fixtures/grammar' };

describe('spelling', () => {
  const tools = new Map<string, Tool>();
  beforeAll(async () => {
    for (const language of ['en-US', 'en-GB', 'en-AU', 'en-CA', 'en-NZ', 'en-ZA', 'uk-UA']) {
      tools.set(language, await createTool({ language, assets }));
    }
  });

  // Maps each misspelt word, as written in the text, to its first suggestion, or to undefined if
  // it has none. Matches of other types are dropped. A word that is reported twice gives one
  // entry, so the result does not tell how often or where it occurred.
  function misspelt(
    language: string,
    text: string,
    options: CheckOptions = {},
  ): Record<string, string | undefined> {
    const words = tools.get(language)!.checkDetailed(text, options).matches;
    return Object.fromEntries(
      words
        .filter(({ issueType }) => issueType === 'misspelling')
        .map(({ fromPos, toPos, replacements }) => [text.slice(fromPos, toPos), replacements[0]]),
    );
  }

  it('accepts only the spelling of the country', () => {
    const text = 'The colour of the theatre. The color of the theater.';
    expect(misspelt('en-US', text)).toEqual({ colour: 'color', theatre: 'theater' });
    expect(misspelt('en-GB', text)).toEqual({ color: 'colour', theater: 'theatre' });
    expect(misspelt('en-GB', 'The plow')).toEqual({ plow: 'plough' });
    expect(misspelt('en-NZ', 'The colour of the whānau.')).toEqual({});
    for (const language of ['en-AU', 'en-CA', 'en-ZA']) {
      expect(misspelt(language, 'The children’s colours lifted her, wich she liked.')).toEqual({
        wich: 'which',
      });
    }
  });

  it('puts the most likely suggestion first', () => {
    // The keys form the text and are also the expected findings, so a key that the checker accepts
    // fails the test, as does a suggestion that is right but not first.
    const meant = {
      Teh: 'The',
      Hte: 'The',
      recieved: 'received',
      definately: 'definitely',
      tommorow: 'tomorrow',
      dissapointed: 'disappointed',
      couldnt: "couldn't",
      wich: 'which',
      realy: 'really',
      thier: 'their',
      Wendsday: 'Wednesday',
      sholder: 'shoulder',
      wisper: 'whisper',
      stoped: 'stopped',
      goverment: 'government',
      maintainance: 'maintenance',
      hartedly: 'heatedly',
      im: "I'm",
      ive: "I've",
      layed: 'laid',
      runned: 'ran',
      catched: 'caught',
      grey: 'gray',
      parlour: 'parlor',
      ploughed: 'plowed',
    };
    // The word stands after a hyphen here, yet the expected key stays "hartedly": only the faulty
    // part of the compound is reported, not "half-hartedly".
    const text = Object.keys(meant).join(' ').replace('hartedly', 'half-hartedly');
    expect(misspelt('en-US', text)).toEqual(meant);
  });

  it('accepts spoken language', () => {
    expect(
      misspelt(
        'en-US',
        'Goin’ home, nooo! B-but he’d’ve… Shhh. It’s o’clock, y’all, y’know. Wi-Fi. FBI, XIV, 3rd.',
      ),
    ).toEqual({});
    expect(misspelt('en-US', 'His fiancée’s café: naïve, déjà vu. The dwarves’ treehouse.')).toEqual({});
    expect(misspelt('en-US', 'See https://example.org/qwertz or write to asdf@example.org.')).toEqual({});
  });

  it('accepts foreign words in their expressions', () => {
    // Words such as "tete", "cul" and "vie" pass as parts of an expression. The last sentence uses
    // "carte" and "de" on their own, where they count as errors. The hyphens of "cul‑de‑sac" are
    // non-breaking ones.
    const text = 'They dined à la carte, tete-a-tete, in a cul‑de‑sac. C’est la vie! The carte was de best.';
    expect(Object.keys(misspelt('en-GB', text))).toEqual(['carte', 'de']);
  });

  it('accepts and suggests the words of the writer', () => {
    const options = {
      additionalWords: ['Elowen Marrsh', 'glimmerstone'],
      useAdditionalWordsForSuggestions: true,
    };
    // The name was given as one entry of two words, but "Marrsh" must pass alone, as must the
    // capitalised "Glimmerstone" and the plural "Marrshs". The possessive passes only with the
    // option that derives it, which the second expectation switches on.
    const text = 'Elowen’s glimmerstone fell. Marrsh saw Glimmerstone and Elowenn; the Marrshs left.';
    expect(misspelt('en-US', text, options)).toEqual({ 'Elowen’s': 'Elowen', Elowenn: 'Elowen' });
    expect(
      misspelt('en-US', text, { ...options, deriveEnglishPossessivesFromAdditionalWords: true }),
    ).toEqual({
      Elowenn: 'Elowen',
    });
  });

  it.each(["It's late. He couldnt sleep.", 'It’s late. He couldnt sleep.'])(
    'suggests the apostrophe of the text: %s',
    (text) => {
      const tool = tools.get('en-US')!;
      const [{ fromPos, toPos, replacements }] = tool.checkDetailed(text).matches as [EngineMatch];
      const corrected = text.slice(0, fromPos) + replacements[0] + text.slice(toPos);
      // The dot admits either apostrophe. The next line is the stricter one: the corrected text
      // must have no matches of any type, not just no misspellings.
      expect(corrected).toMatch(/couldn.t/);
      expect(tool.checkDetailed(corrected).matches).toEqual([]);
    },
  );

  it('accepts words in another alphabet', () => {
    // Unlike toEqual, toStrictEqual does not ignore keys with an undefined value, so a reported
    // word without a suggestion fails here too.
    expect(misspelt('uk-UA', 'Старий Broadway і садд')).toStrictEqual({ садд: 'сад' });
    expect(misspelt('en-US', 'The old “каша” and teh sea')).toStrictEqual({ teh: 'the' });
  });

  it('knows both Ukrainian standards', () => {
    const standard = (year: string) => ({ ruleOptions: { UK_ORTHOGRAPHY_STANDARD: year } });
    // The same word is judged in opposite ways: 2019 turns "проекту" into "проєкту", while 1992
    // below turns "Проєкт" into "Проект" and keeps the capital.
    expect(misspelt('uk-UA', 'Старий дім, п’ять, проєкту, проекту', standard('2019'))).toEqual({
      проекту: 'проєкту',
    });
    expect(misspelt('uk-UA', 'Проєкт і садд', standard('1992'))).toEqual({ Проєкт: 'Проект', садд: 'сад' });
  });

  it('accepts marks of the stress', () => {
    expect(misspelt('uk-UA', 'Стари́й дім, п’я́ть, старии')).toStrictEqual({ старии: 'старий' });
  });

  it('accepts every kind of apostrophe', () => {
    const options = { additionalWords: ["Лук'яна"] };
    expect(misspelt('uk-UA', "Обов'язок, обов’язок, обовʼязок")).toStrictEqual({});
    // The name is listed with a straight apostrophe but must match both other forms. The
    // suggestion comes with ’ even though the misspelt word was written with ʼ.
    expect(misspelt('uk-UA', "П'ять, п’ять, пʼять. Лук’яна, Лукʼяна і пʼядь", options)).toEqual({
      пʼядь: 'п’ять',
    });
  });

  it('refuses damaged data with a reason', async () => {
    const rootPath = mkdtempSync(join(tmpdir(), 'grammar-'));
    // The folder is empty, so the error must name one of the two missing dictionary files; which
    // one comes first is left open.
    await expect(createTool({ language: 'uk-UA', assets: { rootPath } })).rejects.toThrow(/uk\.(aff|dic)/);
    rmSync(rootPath, { recursive: true });
  });
});

it('names the quotation mark that the settings ask for at each place', async () => {
  const quotes = 'TAMBER_TYPOGRAPHIC_QUOTES';
  // The pair is the opening and the closing mark. In the English text the first straight quote
  // therefore asks for „ and the second for “. The Ukrainian text never closes its quote and gets
  // a single message, in its own language.
  const options = { enabledRules: [quotes], ruleOptions: { [quotes]: ['„', '“'] } };
  const messages = async (language: string, text: string) =>
    (await createTool({ language, assets }))
      .checkDetailed(text, options)
      .matches.map(({ message }) => message);
  const english = 'The language or the settings of this novel ask for';
  expect(await messages('en-GB', '"No," she said.')).toEqual([`${english} „ here.`, `${english} “ here.`]);
  const ukrainian = 'За мовою або налаштуваннями роману тут має стояти';
  expect(await messages('uk-UA', 'Старий "дім.')).toEqual([`${ukrainian} „.`]);
});

describe('Markdown', () => {
  // Packs the difficult cases into one text: a link with a title, a task box, inline code, bold
  // that ends inside a word, an escaped asterisk, a code block and an underscore that is not
  // emphasis.
  const raw =
    '## The *old* [house](http://x.y/z "t")\n\n- [ ] it `teh` **fel**l\n> _dwon_ \\*\n```\nteh\n```\nsnake_case';
  const { plainText, isTextSpan, mapSpan } = createAnnotatedInputFromMarkdown(raw);

  it('checks only the text that a reader sees', () => {
    // The number of line breaks between blocks is left open. The code block vanishes, but the
    // inline code "teh" stays, so that its sentence remains whole.
    expect(plainText.replace(/\n+/g, '\n')).toBe('The old house\nit teh fell\ndwon *\nsnake_case');
  });

  // Each row holds the word in the plain text, the piece of Markdown it maps to, and whether it
  // counts as prose. "fell" maps to "fel**l" because the closing marks lie between its letters,
  // while the opening ones lie before it. Inline code can be mapped but is not prose.
  it.each([
    ['old', 'old', true],
    ['house', 'house', true],
    ['teh', 'teh', false],
    ['fell', 'fel**l', true],
    ['dwon', 'dwon', true],
  ])('maps "%s" back to the Markdown', (word, written, isProse) => {
    const from = plainText.indexOf(word);
    const { fromPos, toPos } = mapSpan(from, from + word.length);
    expect(raw.slice(fromPos, toPos)).toBe(written);
    expect(isTextSpan(from, from + word.length)).toBe(isProse);
  });
});

describe('n-grams', () => {
  const folder = mkdtempSync(join(tmpdir(), 'ngrams-'));
  const datasetBasePath = join(folder, 'en.sqlite');
  afterAll(() => rmSync(folder, { recursive: true }));

  it('finds a word that does not fit its neighbours', async () => {
    const usual = ['the', 'plane', 'landed', 'at', 'noon'];
    const rare = ['a', 'plain', 'wooden', 'table'];
    // Forty copies of each sentence make "plane" usual between "the" and "landed", and "plain"
    // usual between "a" and "wooden".
    writeNgramDataset(datasetBasePath, [...Array(40).fill(usual), ...Array(40).fill(rare)]);
    expect(probeNgramRuntime({ language: 'en-US', datasetBasePath }).diagnostics).toMatchObject({
      available: true,
    });
    const tool = await createTool({ language: 'en-US', assets, ngrams: { enabled: true, datasetBasePath } });
    const text = 'The plain landed at noon. It was a plain wooden table.';
    // "The " takes four characters, so the wrong word spans 4 to 9. The arrays must have the same
    // length, so a finding for the second "plain", which fits its neighbours, would fail the test.
    expect(tool.checkDetailed(text).matches).toMatchObject([
      { ruleId: 'NGRAM_CONFUSION', fromPos: 4, toPos: 9, replacements: ['plane'] },
    ]);
    tool.dispose();
  });

  it('reports what is wrong with a dataset', () => {
    // The name of each file is derived from the base path. Only the first of the three exists, and
    // it holds plain text, hence the message of SQLite and the list of one true and two false.
    writeFileSync(join(folder, 'bad.1grams.sqlite'), 'no database');
    const { diagnostics } = probeNgramRuntime({
      language: 'en-US',
      datasetBasePath: join(folder, 'bad.sqlite'),
    });
    expect(diagnostics).toMatchObject({ available: false, loadError: 'file is not a database' });
    expect(diagnostics!.files.map(({ exists }) => exists)).toEqual([true, false, false]);
    expect(probeNgramRuntime({ language: 'uk', datasetBasePath })).toMatchObject({ supported: false });
  });
});
