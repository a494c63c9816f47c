import type { Hunspell, HunspellFactory } from 'hunspell-asm';
import { likeOriginal } from '../rules/phrases';
import { type Dictionary, loadDictionary } from './dictionaries';
import { knownCorrections } from './known-misspellings';
import { SimilarWords } from './similar';
import { vocabularyOf } from './vocabulary';

const MAX_CACHED_SUGGESTIONS = 5000;

/** Frequent words, and some that are often misspelt. They come first among equally similar suggestions. */
const common = new Set(
  `a about after again all also always an and another any are around as ask at away back be because been before being
  between both but by came can come could day did do does don't down even every eyes face felt find first for from get
  go going good got great had hand hands has have he head her here him his house how i if in into is it its just knew
  know last left life light like little long look looked made make man many may me men might more most much must my
  never new night no not nothing now of off old on once one only open or other our out over own people place right room
  said same saw say see she should so some something still such take tell than that the their them then there these
  they thing things think this those thought through time to told too took turned two under until up us very voice want
  was water way we well went were what when where which while who why will with without words work world would years yes
  yet you young your shoulder shoulders whisper whispered stopped surrounded remember remembered wednesday`
    .split(/\s+/)
    .concat('a lot'),
);

/** Common words from which two letters are missing. The dictionary suggests only words that are closer. */
function withLettersLeftOut(written: string): string[] {
  if (written.length < 5) return [];
  const inOrder = new RegExp(`^${[...written].join('.*')}$`);
  return [...common].filter((word) => word.length === written.length + 2 && inOrder.test(word));
}

/** Words of the dictionary that are never suggested. */
const neverOffered = /^(?:dark(?:y|ie)s?|coons?|gooks?|twats?|wogs?|sluts?)$/i;

/** Whether two neighbouring letters are swapped, as in "hte". */
function hasSwappedLetters(misspelling: string, correction: string): boolean {
  const [written, meant] = [misspelling.toLowerCase(), correction.toLowerCase()];
  const at = [...written].findIndex((letter, index) => letter !== meant[index]);
  return written.slice(0, at) + written[at + 1] + written[at] + written.slice(at + 2) === meant;
}

/**
 * Ranks a suggestion; the lowest rank comes first. A frequent word is the most likely one, above all if only two of its
 * letters are swapped. Then come a missing apostrophe or double letter, a missing letter, and an extra one.
 */
function rankSuggestion(misspelling: string, correction: string): number {
  const simplify = (text: string) => text.toLowerCase().replace(/'|(.)(?=\1)/g, '');
  const lettersOf = (text: string) => [...simplify(text)].sort().join('');
  if (common.has(correction.toLowerCase())) return hasSwappedLetters(misspelling, correction) ? -1 : 0;
  if (
    simplify(misspelling) === simplify(correction) &&
    /^\p{Lu}/u.test(misspelling) === /^\p{Lu}/u.test(correction)
  )
    return 1;
  if (lettersOf(misspelling) === lettersOf(correction)) return 1.5;
  return (
    2 +
    2 * Number(misspelling[0]!.toLowerCase() !== correction[0]!.toLowerCase()) +
    Number(misspelling.slice(-2) !== correction.slice(-2)) +
    0.5 * Number(correction.length < misspelling.length) +
    2 * Number(misspelling === misspelling.toLowerCase() && correction !== correction.toLowerCase())
  );
}

const prefixes: Record<string, string> = { A: 're', C: 'de', E: 'dis', I: 'in', U: 'un' };

/** Adds the words with prefixes: "appoint/E" also stands for "disappoint". */
function withPrefixes(entry: string): string[] {
  const [word = '', endings = ''] = entry.split('/');
  return [word, ...[...endings].flatMap((ending) => (prefixes[ending] ? prefixes[ending] + word : []))];
}

let factory: Promise<HunspellFactory> | undefined;

/** The dictionary of one language, for checks and suggestions. */
export class Speller {
  private readonly suggestionCache = new Map<string, string[]>();
  private opened: Hunspell | undefined;
  private similar: SimilarWords | undefined;

  private constructor(
    private readonly language: string,
    private readonly dictionary: Dictionary,
    private readonly hunspells: HunspellFactory,
    private readonly vocabulary: Set<string>,
  ) {}

  static async load(language: string, rootPath: string): Promise<Speller> {
    factory ??= import('hunspell-asm').then(({ loadModule }) => loadModule());
    const dictionary = await loadDictionary(language, rootPath);
    return new Speller(language, dictionary, await factory, vocabularyOf(language));
  }

  /** The dictionary is opened for the first word, because a large one takes a second. */
  private get hunspell(): Hunspell {
    this.opened ??= this.openDictionary();
    return this.opened;
  }

  private openDictionary(): Hunspell {
    const { mountBuffer, unmount, create } = this.hunspells;
    // Hunspell's own search for similar words is switched off. It takes up to 350 ms for each word, and `SimilarWords`
    // less than one.
    const affixes = mountBuffer(
      Buffer.concat([this.dictionary.aff, Buffer.from('\nMAXNGRAMSUGS 0\nMAXCPDSUGS 0\n')]),
    );
    const words = mountBuffer(this.dictionary.dic);
    const hunspell = create(affixes, words);
    unmount(affixes);
    unmount(words);
    return hunspell;
  }

  isCorrect(word: string): boolean {
    if (this.knows(word)) return true;
    const isUkrainian = this.language === 'uk-UA';
    // A foreign name in a Ukrainian text, such as "Broadway", cannot be in its dictionary.
    const alphabet = isUkrainian ? /\p{Script=Cyrillic}/u : /\p{Script=Latin}/u;
    if (!alphabet.test(word)) return true;
    // English dictionaries have "cafe" and "fiancee", but the accents are correct as well. A Ukrainian text may mark the
    // stress, as in "за́мок".
    const accents = isUkrainian ? /\u0301/g : /\p{M}/gu;
    const unaccented = word.normalize('NFD').replace(accents, '').normalize();
    return unaccented !== word && this.knows(unaccented);
  }

  private knows(word: string): boolean {
    return this.hunspell.spell(word) || this.vocabulary.has(word.toLowerCase());
  }

  suggest(word: string): string[] {
    let suggestions = this.suggestionCache.get(word);
    if (!suggestions) {
      if (this.suggestionCache.size >= MAX_CACHED_SUGGESTIONS) this.suggestionCache.clear();
      suggestions = this.findSuggestions(word);
      this.suggestionCache.set(word, suggestions);
    }
    return suggestions;
  }

  private findSuggestions(word: string): string[] {
    const isEnglish = this.language.startsWith('en');
    const corrections = isEnglish
      ? knownCorrections(word.toLowerCase()).filter((correction) => this.isCorrect(correction))
      : [];
    // Hunspell likes to split a word in two. Only its first suggestion and frequent pairs such as "a lot" may do that.
    const suggestions = this.hunspell
      .suggest(word)
      .filter(
        (suggestion, index) =>
          index === 0 || !/[ -]/.test(suggestion) || common.has(suggestion.toLowerCase()),
      );
    // The Ukrainian dictionary lists too few forms of its words for a second search to find the right one.
    if (isEnglish && suggestions.every((suggestion) => suggestion.includes(' ')))
      suggestions.push(...this.suggestByStem(word));
    if (isEnglish && /^\p{L}+$/u.test(word))
      suggestions.push(
        ...withLettersLeftOut(word.toLowerCase()).map((correction) => likeOriginal(correction, word)),
      );
    suggestions.sort((a, b) => rankSuggestion(word, a) - rankSuggestion(word, b));
    return [...new Set([...corrections.map((correction) => likeOriginal(correction, word)), ...suggestions])]
      .filter((suggestion) => !neverOffered.test(suggestion))
      .slice(0, 8);
  }

  /**
   * Searches for the word without its ending, because the dictionary lists words that way, and adds the ending again.
   */
  private suggestByStem(word: string): string[] {
    this.similar ??= new SimilarWords(
      Buffer.from(this.dictionary.dic).toString().split('\n').flatMap(withPrefixes),
    );
    const { similar } = this;
    const lower = word.toLowerCase();
    const found = ['', 'ed', 'ing', 's', 'ly', 'd'].flatMap((ending) =>
      lower.endsWith(ending)
        ? similar.of(lower.slice(0, lower.length - ending.length)).map((stem) => stem + ending)
        : [],
    );
    return [...new Set(found)]
      .filter((candidate) => this.hunspell.spell(candidate))
      .map((candidate) => likeOriginal(candidate, word))
      .slice(0, 5);
  }

  dispose() {
    this.opened?.dispose();
  }
}
