import { createRequire } from 'node:module';
import type { PartOfSpeech } from 'wink-nlp';
import { withStraightApostrophes } from './passage';

const letters: Partial<Record<PartOfSpeech, string>> = {
  NOUN: 'n',
  PROPN: 'n',
  ADJ: 'a',
  NUM: 'a',
  ADV: 'r',
  VERB: 'v',
  AUX: 'x',
  DET: 'd',
  PRON: 'o',
  ADP: 'p',
  PART: 't',
  SCONJ: 's',
  CCONJ: 'c',
  INTJ: 'j',
};

const owner = /^(?:my|your|his|its|our|their)$/i;

/**
 * Returns the class of each English word in its context, as one letter, so that patterns can look for phrases: "the old
 * man sleeps" gives "danv". The letters: noun, adjective or number, adverb (r), verb, auxiliary (x), determiner,
 * pronoun (o), preposition, "to" and "not" (t), subordinating and coordinating conjunction, interjection (j), "." for
 * others.
 */
export function readClasses(words: readonly string[]): string {
  readTags ??= loadModel();
  const { pieces, tags } = readTags(withStraightApostrophes(words.join(' ')));
  let piece = 0;
  const classes = words.map((word) => {
    const first = piece;
    let length = 0;
    while (length < word.length && piece < pieces.length) {
      length += pieces[piece]!.length;
      piece++;
    }
    return owner.test(word) ? 'd' : classOf(word, tags.slice(first, piece));
  });
  // "Her coat", but "saw her".
  return classes
    .map((letter, index) => {
      if (!/^her$/i.test(words[index]!)) return letter;
      return /^r?a*n/.test(classes.slice(index + 1, index + 6).join('')) ? 'd' : 'o';
    })
    .join('');
}

/**
 * The class of a word that the model has split. In "don't" the first part decides. "Well-known" and "follow-up" count
 * as one word.
 */
function classOf(word: string, tags: PartOfSpeech[]): string {
  if (!/\p{L}-\p{L}/u.test(word)) return letters[tags[0]!] ?? '.';
  return /-(?:up|out|off|in|by|down|over|on)$/.test(word) || letters[tags.at(-1)!] === 'n' ? 'n' : 'a';
}

type ReadTags = (text: string) => { pieces: string[]; tags: PartOfSpeech[] };
let readTags: ReadTags | undefined;

/** Loads the language model for the first English sentence only, because it takes a tenth of a second and 60 MB. */
function loadModel(): ReadTags {
  const load = createRequire(import.meta.url);
  const wink: typeof import('wink-nlp').default = load('wink-nlp');
  const { readDoc, its } = wink(load('wink-eng-lite-web-model'), ['pos']);
  return (text) => {
    const tokens = readDoc(text).tokens();
    return { pieces: tokens.out(), tags: tokens.out(its.pos) as PartOfSpeech[] };
  };
}
