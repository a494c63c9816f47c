import { markSpeech } from './speech';

/** A text divided into the parts that rules use: paragraphs, sentences and tokens. */
export interface Passage {
  text: string;
  tokens: Token[];
  sentences: Sentence[];
  paragraphs: Span[];
}

export interface Span {
  from: number;
  to: number;
}

export interface Token extends Span {
  text: string;
  /** The text in lower case and with straight apostrophes. */
  lower: string;
  kind: 'word' | 'number' | 'mark' | 'address';
  /** The space between the previous token and this one. */
  gap: 'none' | 'space' | 'line';
  sentence: number;
  /** True inside speech, which may break the rules for narration. */
  spoken: boolean;
}

export interface Sentence extends Span {
  /** The index of its first token, and the index after its last one. */
  first: number;
  end: number;
  paragraph: number;
}

const tokenPattern =
  /(?:https?:\/\/|www\.)[^\s]+|[\w.+-]+@[\w-]+\.[\w.]+|[\p{L}\p{M}\p{N}]+(?:['’‑-][\p{L}\p{M}\p{N}]+)*|\.{2,}|-{2,}|\S/gu;

const abbreviations = new Set(
  `mr mrs ms mx dr st prof sr jr rev hon capt lt sgt col gen maj cmdr adm pvt cpl gov sen rep vs etc eg ie cf al no
  vol fig approx dept est inc ltd co mt ft lb lbs oz esq messrs mme mlle a.m p.m e.g i.e см ст ім вул р рр с м т д напр тис млн грн о`.split(
    /\s+/,
  ),
);

export function readPassage(text: string): Passage {
  const paragraphs = findParagraphs(text);
  const tokens = findTokens(text);
  const sentences = findSentences(tokens, paragraphs);
  markSpeech(tokens, sentences);
  return { text, tokens, sentences, paragraphs };
}

/** Finds the paragraphs, which are separated by empty lines. A single line feed is only a line break. */
function findParagraphs(text: string): Span[] {
  return Array.from(text.matchAll(/\S.*(?:\n.*\S.*)*/g), ({ 0: paragraph, index }) => ({
    from: index,
    to: index + paragraph.length,
  }));
}

/** Replaces the curly apostrophe and the letter ʼ of Ukrainian keyboards. */
export const withStraightApostrophes = (text: string) => text.replace(/[’ʼ]/g, "'");

function findTokens(text: string): Token[] {
  let last = 0;
  return Array.from(text.matchAll(tokenPattern), ({ 0: piece, index }) => {
    const between = text.slice(last, index);
    last = index + piece.length;
    return {
      text: piece,
      lower: withStraightApostrophes(piece.toLowerCase()),
      from: index,
      to: last,
      kind: kindOf(piece),
      gap: between === '' ? 'none' : between.includes('\n') ? 'line' : 'space',
      sentence: 0,
      spoken: false,
    };
  });
}

function kindOf(piece: string): Token['kind'] {
  if (/^(?:https?:|www\.)|@/.test(piece) && piece.length > 1) return 'address';
  if (/^\p{L}/u.test(piece)) return 'word';
  return /^\p{N}/u.test(piece) ? 'number' : 'mark';
}

function findSentences(tokens: Token[], paragraphs: Span[]): Sentence[] {
  const sentences: Sentence[] = [];
  let first = 0;
  let paragraph = 0;
  for (let index = 0; index < tokens.length; index++) {
    if (index + 1 < tokens.length && !endsSentence(tokens, index)) continue;
    const from = tokens[first]!.from;
    while (paragraph + 1 < paragraphs.length && paragraphs[paragraph + 1]!.from <= from) paragraph++;
    for (let member = first; member <= index; member++) tokens[member]!.sentence = sentences.length;
    sentences.push({ from, to: tokens[index]!.to, first, end: index + 1, paragraph });
    first = index + 1;
  }
  return sentences;
}

const closing = /^["”’'»“)\]]$/;

/** Whether a sentence ends here, including its closing quotation marks. */
function endsSentence(tokens: Token[], index: number): boolean {
  const next = tokens[index + 1]!;
  if (next.gap === 'line') return true;
  if (next.gap === 'none') return false;
  let end = index;
  while (end > 0 && closing.test(tokens[end]!.text) && tokens[end]!.gap === 'none') end--;
  const stop = tokens[end]!;
  if (!/^(?:[.!?…]|\.{2,})$/.test(stop.text)) return false;
  if (stop.text === '.' && end === index && isAbbreviated(tokens[end - 1])) return false;
  return !/^\p{Ll}/u.test(next.text);
}

/** Whether a word is an abbreviation, an initial or a Roman number. "I" and the Ukrainian "Я" are ordinary words. */
export function isAbbreviated(word: Token | undefined): boolean {
  if (word?.kind !== 'word') return false;
  return abbreviations.has(word.lower) || /^(?:(?![IЯя]$)\p{L}|[IVXL]{2,})$/u.test(word.text);
}
