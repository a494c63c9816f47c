/*
 * Checks each rule of both languages against the examples that the rule itself carries. Every
 * language gets one tool, made before its tests, and `findings` runs a single rule over a text
 * with the others of its list switched off. A wrong example must give exactly one hit at its
 * brackets. Its corrected text and the right examples must give none.
 */
import { beforeAll, describe, expect, it } from 'vitest';
import { createTool, type Tool } from '..';
import { englishRules } from './english';
import type { Rule } from './rule';
import { ukrainianRules } from './ukrainian';

/** Tests every rule with its own examples, such as "He could [of] gone. → have". */
describe.each([
  ['English', 'en-US', englishRules],
  ['Ukrainian', 'uk-UA', ukrainianRules],
])('%s rules', (_, language, rules: Rule[]) => {
  let tool: Tool;
  beforeAll(async () => {
    tool = await createTool({ language, level: 'picky', assets: { rootPath: 'test/fixtures/grammar' } });
  });

  const findings = (rule: Rule, text: string) =>
    tool
      .checkDetailed(text, {
        enabledRules: [rule.id],
        disabledRules: rules.map(({ id }) => id).filter((id) => id !== rule.id),
      })
      .matches.filter(({ ruleId }) => ruleId === rule.id);

  it('have unique names', () => {
    expect(new Set(rules.map(({ id }) => id)).size).toBe(rules.length);
  });

  it.each(rules.map((rule) => [rule.id, rule] as const))('%s', (_id, rule) => {
    for (const example of rule.wrong) {
      const { text, from, to, replacement } = readExample(example);
      const [first, ...more] = findings(rule, text);
      expect(first && [first.fromPos, first.toPos, first.replacements[0]], example).toEqual([
        from,
        to,
        replacement,
      ]);
      expect(more, example).toEqual([]);
      // Without an arrow the example names no replacement, so there is no corrected text to check.
      if (replacement === undefined) continue;
      const corrected = text.slice(0, from) + replacement + text.slice(to);
      expect(findings(rule, corrected), `${corrected} (corrected)`).toEqual([]);
    }
    for (const text of rule.right) expect(findings(rule, text), text).toEqual([]);
  });
});

/**
 * The range belongs to the text without brackets, so the end moves back by one. "He could [of]
 * gone." has its brackets at 9 and 12, which gives the range 9 to 11.
 */
function readExample(example: string) {
  const [marked = '', replacement] = example.split(' → ');
  const from = marked.indexOf('[');
  const to = marked.indexOf(']') - 1;
  return { text: marked.replace('[', '').replace(']', ''), from, to, replacement };
}
