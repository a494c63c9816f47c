/*
 * Renders pseudo-random templates against the sample novel and checks that each gives a text or an
 * error message without traces of a JavaScript failure. `expression` makes its choices through
 * `oneOf` and `upTo`, which advance one shared `seed`, so an added or reordered draw changes the
 * templates that follow.
 */
import { expect, test } from 'vitest';
import { Template } from '#shared/prompts/language/index';
import { createSampleNovel } from '../../../../test/support/sample-novel';
import { ContextDataLoader } from '../context';
import { buildScope } from '../scope';

const names =
  'novel act chapter scene pov lore message textBefore storySoFar storyToCome input asXml formatLoreAsXml without firstWords lastWords wordCount lowercase removeWhitespace and or not ifs isEqual summaryUpdate dialogueLine nobody'.split(
    ' ',
  );
/**
 * `constructor` and `__proto__` exist on ordinary JavaScript objects, so a lookup that reaches the
 * prototype can show up here.
 */
const members =
  'id title fullTitle name number subtitle summary fullText plainText previous next previousSamePOV nextSamePOV act chapter labels references hasLabel hasMention hasReference hasSubtitle hasText hasSummary context all character type outline xml constructor __proto__'.split(
    ' ',
  );

/** Pseudo-random numbers that are the same in every run. */
let seed = 7;
/**
 * From 7 the first step gives 337897, so `upTo(10)` returns 7. The product stays far below the
 * largest exact integer, and the seed can't become 0 because the modulus is prime.
 */
const upTo = (limit: number) => {
  seed = (seed * 48271) % 2147483647;
  return seed % limit;
};
const oneOf = (words: string[]) => words[upTo(words.length)]!;

function expression(depth = 0): string {
  // 0 gives a literal, 1 an operator, 2 to 5 a call with up to two arguments, and 6 to 9 a bare
  // path. From depth 3 on, only literals and bare paths are left, which ends the recursion.
  const kind = upTo(10);
  if (kind === 0)
    return oneOf(['"Runa"', '"2"', '""', '3', '"<scene title=\'x\'/>"', '"<act number=\'2\'/>"']);
  if (kind === 1 && depth < 3)
    return `${expression(depth + 1)} ${oneOf(['+', 'is'])} ${expression(depth + 1)}`;
  const path = [oneOf(names), ...Array.from({ length: upTo(4) }, () => oneOf(members))].join('.');
  if (kind > 5 || depth > 2) return path;
  return `${path}(${Array.from({ length: upTo(3) }, () => expression(depth + 1)).join(', ')})`;
}

test('a thousand random templates give a text or a readable error', async () => {
  const { db, scenes } = createSampleNovel();
  const request = { sceneId: scenes[4]!.id, beatNodeId: '', promptId: '', inputValues: {} };
  const scope = buildScope(db, new ContextDataLoader(db).fetchContext(request), [], {}, {});
  for (let round = 0; round < 1000; round += 1) {
    const template = `{#if ${expression()}}{${expression()}}{#else}{${expression()}}{#endif}`;
    for (const strict of [true, false]) {
      const options = { strict, nullSafeMemberAccess: true };
      // An error is replaced by its message, so both outcomes pass through the same checks. The
      // template is given to `expect` as the message, to show which one failed.
      const text = await new Template(template).renderAsync(scope, options).catch(({ message }) => message);
      expect(text, template).toEqual(expect.any(String));
      expect(text, template).not.toMatch(/Cannot read prop|is not iterable|\[object|undefined|NaN/);
    }
  }
});
