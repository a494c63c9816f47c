/*
 * Makes search functions for words such as “there” or “it’s” that stand in the place of a
 * possessive. The decision rests on three neighbours: the word before must be one that takes a
 * thing, the word after must be a plain noun, and the one after that must not show that the noun
 * begins a clause. Each test can only rule a word out until the last ones accept it, so a doubtful
 * case stays unreported.
 */
import type { Lexicon } from '../../spelling/lexicon';
import type { Passage, Token } from '../../text/passage';
import { likeOriginal } from '../phrases';
import type { Facts, Hit } from '../rule';

/**
 * One of these before the word is enough, without a look at any verb. “In” and “from” are not
 * among them, since “from there” is complete by itself.
 */
const prepositions = new Set(
  'of with by under behind against into without beneath inside around beyond'.split(' '),
);

/** After these a whole clause can stand: "he knew it's time". */
const clauseVerbs = new Set(
  `said thought knew felt hoped heard saw meant realised realized told wished figured decided guessed feared
  understood found noticed remembered forgot believed showed admitted agreed swore bet learned learnt insisted
  explained added wrote read asked whispered shouted promised sworn supposed imagined dreamed concluded`.split(
    /\s+/,
  ),
);

/** After these stands a place, not a thing: "he stayed there nights". */
const restingVerbs = new Set(
  'stood sat lay lived stayed waited slept went came got been was were died worked remained ended stopped happened grew'.split(
    ' ',
  ),
);

/**
 * These nouns tell when and not what, as in “stayed there hours” or “it’s time”. They are refused
 * whatever stands before, even a preposition.
 */
const times = new Set(
  `time times hour hours minute minutes day days week weeks month months year years night nights morning evening today
  tomorrow yesterday last next first once twice`.split(/\s+/),
);

/** A word that stands where only an owner's can: after what takes a thing, and before that thing. */
export function belongings(wrong: string[], right: string) {
  return function* ({ tokens }: Passage, { lexicon }: Facts): Iterable<Hit> {
    for (const [index, token] of tokens.entries()) {
      // The entries of `wrong` are compared with the lower-case form of the token, so they must be
      // given in lower case.
      if (!wrong.includes(token.lower) || !isAsked(tokens, index, lexicon)) continue;
      yield { from: token.from, to: token.to, replacements: [likeOriginal(right, token.text)] };
    }
  };
}

function isAsked(tokens: Token[], index: number, lexicon: Lexicon): boolean {
  // At the edges of the text these are undefined. A missing `before` or `thing` ends the search
  // below; a missing `after` does no harm.
  const [before, thing, after] = [tokens[index - 1], tokens[index + 1], tokens[index + 2]];
  // A mark on either side breaks the link between owner and thing, so both neighbours must be
  // words.
  if (before?.kind !== 'word' || thing?.kind !== 'word' || tokens[index]!.gap === 'line') return false;
  // A capital letter rules the noun out, because it may be a name: “behind there Anna waited”.
  if (thing.text !== thing.lower || times.has(thing.lower) || !isThing(thing.lower, lexicon)) return false;
  // Here the noun is followed by its own verb or by a clause about it, and so may be a subject:
  // “Beyond there fields were burning”.
  if (after && /^(?:who|that|which|like|is|are|was|were)$/.test(after.lower)) return false;
  if (prepositions.has(before.lower)) return true;
  // The listed verbs have the same form in the past as in the present, so they are accepted by
  // name and need no base in the lexicon.
  const isPast =
    lexicon.baseOf(before.lower) !== undefined || /^(?:put|cut|shut|let|hurt)$/.test(before.lower);
  // “He knew it’s time” may go on with a clause because “it’s” contains a verb. “There” contains
  // none, so these verbs do not excuse it: “she knew there mother” goes on to the last test.
  const opensClause = tokens[index]!.lower !== 'there' && clauseVerbs.has(before.lower);
  // “He stayed there nights” ends here with false, since “stayed” rests in a place and takes no
  // thing.
  return isPast && !opensClause && !restingVerbs.has(before.lower);
}

function isThing(word: string, lexicon: Lexicon): boolean {
  // Being a noun is not enough. A word that can also be an adjective, a gerund or a form of
  // another word would fit after a correct “it’s” or “you’re”, as in “it’s training”, and is
  // refused.
  return (
    lexicon.isNoun(word) &&
    !lexicon.isAdjective(word) &&
    !lexicon.isGerund(word) &&
    lexicon.baseOf(word) === undefined
  );
}
