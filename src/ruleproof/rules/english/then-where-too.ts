import type { Passage } from '../../text/passage';
import { readClasses } from '../../text/word-classes';
import type { Facts, Hit } from '../rule';

/** Finds "then" after a comparison: "more pain then she had feared", but not "one more look then she left". */
export function* findThen({ tokens }: Passage, { lexicon }: Facts): Iterable<Hit> {
  for (const [index, { lower, from, to, sentence }] of tokens.entries()) {
    const next = tokens[index + 1];
    if (lower !== 'then' || next?.kind !== 'word' || next.sentence !== sentence) continue;
    const before = tokens.slice(Math.max(0, index - 4), index).map((token) => token.lower);
    const comparative = before.findLastIndex(
      (word) => /^(?:more|less|fewer|worse|better|longer|rather)$/.test(word) || lexicon.isComparative(word),
    );
    if (comparative === -1) continue;
    const isCounted = /^(?:one|once|a|few|some|two|three|little|bit|any|the)$/.test(
      before[comparative - 1] ?? '',
    );
    const isApart = before
      .slice(comparative + 1)
      .some((word) => /^\W|^(?:and|but)$/.test(word) || lexicon.baseOf(word));
    if (isCounted || isApart) continue;
    // "He felt better then and there", "she was younger then than now", "he ate more then slept".
    const isLater = /^(?:and|but|or|than|would|of|in|at|on|as|when|because|with|to)$/.test(next.lower);
    const isDeed = before[comparative] !== 'rather' && lexicon.baseOf(next.lower) !== undefined;
    if (!isLater && !isDeed) yield { from, to, replacements: ['than'] };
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
const objects = /^(?:the|a|his|her|their|him|them|us)$/;
const subjects = /^(?:i|you|we|they|these|those|all|both|who)$/;

/** Finds "to" before too much of something: "it was to late", "you talk to much", but not "it was to be". */
function* findTo({ tokens }: Passage, { lexicon }: Facts): Iterable<Hit> {
  for (const [index, { lower, from, to }] of tokens.entries()) {
    const [before, next, after] = [tokens[index - 1]?.lower ?? '', tokens[index + 1], tokens[index + 2]];
    // "He spoke mostly to young people."
    if (lower !== 'to' || next?.kind !== 'word' || before.endsWith('ly')) continue;
    const isMuch = /^(?:much|many|hot|fast|late|often|quickly|soon|hard)$/.test(next.lower);
    const isQuality = !/^(?:one|very|new|just)$/.test(next.lower) && lexicon.isAdjective(next.lower);
    const isDeed = lexicon.isVerb(next.lower) || objects.test(after?.lower ?? '');
    // "He was kind to many people", "from early to late", "it was to dry in the sun", "he was to free them".
    const isHow = isMuch || (isQuality && !isDeed && !lexicon.isNoun(after?.lower ?? ''));
    const isAfterDeed = isMuch && next.lower !== 'many' && /^(?:to$|for$|\W|$)/.test(after?.lower ?? '');
    if (isAfterDeed || (isHow && howSomethingIs.test(before))) yield { from, to, replacements: ['too'] };
  }
}

/**
 * Finds "too" in place of "to": "he ran in too find her", but not "it was too sound to break" or "they too find it".
 */
function* findToo({ tokens }: Passage, { lexicon }: Facts): Iterable<Hit> {
  for (const [index, { lower, from, to, gap }] of tokens.entries()) {
    const [before, next] = [tokens[index - 1], tokens[index + 1]];
    if (lower !== 'too' || gap === 'line' || before?.kind !== 'word' || next?.kind !== 'word') continue;
    if (howSomethingIs.test(before.lower) || subjects.test(before.lower) || lexicon.isPlural(before.lower))
      continue;
    const isVerb = lexicon.isPlainVerb(next.lower) && !lexicon.isAdjective(next.lower);
    // A word that is both a verb and an adjective more often is an adjective here: "too upset", "too well".
    const acts = isVerb && readClasses(['it', 'was', 'very', next.text]).endsWith('v');
    if (next.text === next.lower && (objects.test(next.lower) || acts))
      yield { from, to, replacements: ['to'] };
  }
}

export function* findToAndToo(passage: Passage, facts: Facts): Iterable<Hit> {
  yield* findTo(passage, facts);
  yield* findToo(passage, facts);
}
