import { readdirSync, readFileSync } from 'node:fs';
import { beforeAll, expect, it } from 'vitest';
import { createTool, type Tool } from '..';

/** Tests that the rules find nothing in correct pages of different narrators. */
const folder = 'test/fixtures/pages';
/** Rules of style, which may find something in a good page. */
const style = ['TOO_LONG_SENTENCE', 'EN_PLAIN_ENGLISH_REPLACE'];

let tool: Tool;
beforeAll(async () => {
  tool = await createTool({ language: 'en-GB', level: 'picky', assets: { rootPath: '' } });
});

it.each(readdirSync(folder))('marks nothing in %s', (file) => {
  const text = readFileSync(`${folder}/${file}`, 'utf8');
  const { matches } = tool.checkDetailed(text, { disabledRules: style });
  const found = matches
    .map(({ ruleId, issueType, fromPos, toPos }) => ({ ruleId, issueType, text: text.slice(fromPos, toPos) }))
    // Names and Scottish words of one character are no misspellings.
    .filter(
      (match) =>
        match.issueType !== 'misspelling' || !/^\p{Lu}|^(?:cannae|daftie|doesnae|tae)$/u.test(match.text),
    );
  expect(found).toEqual([]);
});
