import type { Passage } from '../../text/passage';
import { readClasses } from '../../text/word-classes';
import type { Facts, Hit } from '../rule';

/** Finds "then" in place of "than": "more pain then she had feared", but not "one more look then she left". */
export function* findThen({ tokens }: Passage, { lexicon }: Facts): Iterable<Hit> {
  for (const [index, { lower, from, to }] of tokens.entries()) {
    if (lower !== 'then' || !/^(?:i|you|he|she|it|we|they)$/.test(tokens[index + 1]?.lower ?? '')) continue;
    if (
      !/^(?:had|has|have|was|were|is|are|did|do|does|could|can|would|ever|used|expected|wanted|thought|needed|intended|deserved)$/.test(
        tokens[index + 2]?.lower ?? '',
      )
    )
      continue;
    const before = tokens.slice(Math.max(0, index - 4), index);
    const clause = before.slice(before.findLastIndex(({ kind }) => kind === 'mark') + 1);
    const more = clause.findLastIndex(
      (word) => /^(?:more|less|fewer|worse|better)$/.test(word.lower) || lexicon.isComparative(word.lower),
    );
    const counts = /^(?:one|once|a|few|some|two|three|little|bit|any|no|the)$/.test(
      tokens[index - clause.length + more - 1]?.lower ?? '',
    );
    if (more !== -1 && !counts) yield { from, to, replacements: ['than'] };
  }
}

/** Finds "where" in place of "were": "the others where invited". */
export function* findWhere({ tokens }: Passage, { lexicon }: Facts): Iterable<Hit> {
  for (const [index, { lower, from, to, gap }] of tokens.entries()) {
    const before = tokens[index - 1];
    if (lower !== 'where' || gap === 'line' || !before || !lexicon.isPlural(before.lower)) continue;
    const next = tokens.slice(index + 1, index + 6).map(({ text }) => text);
    if (!next[0] || lexicon.isNoun(next[0]) || /^(?:possible|necessary|needed)$/.test(next[0])) continue;
    if (/^r*[va](?:[ptrc.]|$)/.test(readClasses(['they', 'were', ...next]).slice(2)))
      yield { from, to, replacements: ['were'] };
  }
}

const howSomethingIs =
  /^(?:.+'s|.+'re|i'm|is|are|was|were|be|been|way|far|all|feels?|felt|seems?|seemed|looks?|looked|got|grew|here|there|.+ly)$/;
const subjects = /^(?:i|you|we|they|these|those|all|both|who)$/;

/**
 * Finds "too" in place of "to": "he ran in too find her", but not "it was too sound to break" or "they too find it".
 */
export function* findToo({ tokens }: Passage, { lexicon }: Facts): Iterable<Hit> {
  for (const [index, { lower, from, to, gap }] of tokens.entries()) {
    const [before, next] = [tokens[index - 1], tokens[index + 1]];
    if (lower !== 'too' || gap === 'line' || before?.kind !== 'word' || next?.kind !== 'word') continue;
    if (howSomethingIs.test(before.lower) || subjects.test(before.lower) || lexicon.isPlural(before.lower))
      continue;
    const isThing = /^(?:the|a|his|her|their|him|them|us)$/.test(next.lower);
    const isVerb = lexicon.isPlainVerb(next.lower) && !lexicon.isAdjective(next.lower);
    // A word that is both a verb and an adjective more often is an adjective here: "too upset", "too well".
    const acts = isVerb && readClasses(['it', 'was', 'very', next.text]).endsWith('v');
    if (next.text === next.lower && (isThing || acts)) yield { from, to, replacements: ['to'] };
  }
}
