import { likeOriginal } from '../rules/phrases';
import type { Hit } from '../rules/rule';
import type { Passage, Token } from '../text/passage';
import { BOUNDARY, type Ngrams } from './dataset';

export const NGRAM_RULE = {
  id: 'NGRAM_CONFUSION',
  message: 'Among these words another one is far more usual.',
  category: 'CONFUSED_WORDS',
} as const;

const families = `
there their they're, your you're, its it's, then than, to too, of off, were where we're, quiet quite, form from,
lose loose, breath breathe, advice advise, accept except, affect effect, weather whether, piece peace, lead led,
principal principle, bear bare, brake break, here hear, know now no, threw through, passed past, site sight,
waste waist, plain plane, tale tail, heel heal, steel steal, rein reign rain, pedal peddle, desert dessert, board bored,
sole soul, throne thrown, flour flower, hole whole, knight night, mourning morning, pore pour poor, prey pray, role roll,
scene seen, stair stare, wait weight, week weak, which witch, wear where, won one, aloud allowed, alter altar, bean been,
cereal serial, dew due do, fair fare, hair hare, mail male, meat meet, nun none, pail pale, pair pear, right write,
sail sale, sea see, sew so, son sun, wander wonder, cloths clothes, lightening lightning, moral morale, thorough through
`
  .split(',')
  .map((family) => family.trim().split(' '));

/** The words with which a word is confused. It may be in several families. */
const othersOf = (word: string) =>
  families
    .filter((family) => family.includes(word))
    .flatMap((family) => family.filter((other) => other !== word));

const alternatives = new Map(families.flat().map((word) => [word, othersOf(word)]));

/** The factor by which the other word must be more frequent. An unusual word is often right. */
const REQUIRED_FACTOR = 20;

/**
 * Finds words that are often confused with another one, where the other one is far more frequent between the same
 * neighbours.
 */
export function* findUnlikelyWords({ tokens }: Passage, ngrams: Ngrams): Iterable<Hit> {
  for (const [index, token] of tokens.entries()) {
    const others = alternatives.get(token.lower);
    if (!others) continue;
    const around = [-2, -1, 1, 2].map((step) => neighbour(tokens, index, step));
    const written = usage(ngrams, around, token.lower);
    const [best] = others
      .map((word) => ({ word, ...usage(ngrams, around, word) }))
      .sort((a, b) => b.triples - a.triples);
    // Half a triple is added, because a phrase that was never counted may still exist. The pairs must agree, because the
    // triples may all come from one set phrase.
    if (best && best.triples >= REQUIRED_FACTOR * (written.triples + 0.5) && best.pairs > written.pairs) {
      yield { from: token.from, to: token.to, replacements: [likeOriginal(best.word, token.text)] };
    }
  }
}

function neighbour(tokens: Token[], index: number, step: number): string {
  const token = tokens[index + step];
  return token?.kind === 'word' && token.sentence === tokens[index]!.sentence ? token.lower : BOUNDARY;
}

function usage(ngrams: Ngrams, around: string[], word: string) {
  const [far, before, after, beyond] = around as [string, string, string, string];
  return {
    triples:
      ngrams.count(far, before, word) + ngrams.count(before, word, after) + ngrams.count(word, after, beyond),
    pairs: ngrams.count(before, word) + ngrams.count(word, after),
  };
}
