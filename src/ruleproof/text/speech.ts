import type { Sentence, Token } from './passage';

/**
 * Marks spoken text. This may be the whole text if the narrator speaks dialect: "We was rich, and I didn't care no
 * more."
 */
export function markSpeech(tokens: Token[], sentences: Sentence[]) {
  markQuotations(tokens, sentences);
  if (isNarratorColloquial(tokens)) for (const token of tokens) token.spoken = true;
}

const speechMarks = new Map([
  ['“', '”'],
  ['"', '"'],
  ['«', '»'],
  ['„', '“'],
  ['‘', '’'],
]);

/** Marks the text between quotation marks, at most to the end of the paragraph. */
function markQuotations(tokens: Token[], sentences: Sentence[]) {
  let paragraph = -1;
  let until = '';
  for (const [index, token] of tokens.entries()) {
    const tokenParagraph = sentences[token.sentence]!.paragraph;
    if (tokenParagraph !== paragraph) until = '';
    paragraph = tokenParagraph;
    if (until) {
      token.spoken = true;
      if (token.text === until) until = '';
    } else if (speechMarks.has(token.text) && (token.gap !== 'none' || tokens[index + 1]?.gap === 'none')) {
      // An opening mark follows a space or touches the next word.
      until = speechMarks.get(token.text)!;
      token.spoken = true;
    }
  }
}

/** The narrator speaks dialect if there is at least one sign of it in so many words. */
const WORDS_PER_SIGN = 600;
const negation = /n't$|^never$/;
const secondNegation = /^(?:no|nothing|nobody|none|never)$/;

/** Whether the narrator speaks dialect. "Ain't" and double negations are no mistakes when they are frequent. */
function isNarratorColloquial(tokens: Token[]): boolean {
  const narration = tokens.filter(({ spoken }) => !spoken);
  const signs = narration.filter(({ lower }, index) => {
    if (/^(?:h?ain't|tain't|warn't|y'all)$/.test(lower)) return true;
    if (!negation.test(lower)) return false;
    const rest = narration.slice(index + 1, index + 5);
    const end = rest.findIndex(({ kind }) => kind === 'mark');
    const second = rest
      .slice(0, end === -1 ? undefined : end)
      .findIndex((token) => secondNegation.test(token.lower));
    // "She wouldn't take no for an answer."
    return second !== -1 && rest[second + 1]?.lower !== 'for';
  });
  return signs.length * WORDS_PER_SIGN >= narration.length && signs.length > 0;
}
