import { expect, onTestFinished, test } from 'vitest';
import { longNight, openNovel, paragraphs } from '../manuscript/novel';
import {
  call,
  models,
  openNovelId,
  page,
  quickly,
  rewriteButton,
  rewriteSelection,
  startOnce,
  textIn,
} from './scene';

startOnce();

const topOf = (selector: string) => page.$eval(selector, (line) => line.getBoundingClientRect().top);
const scrollTo = (selector: string, top: number) =>
  page.$eval(selector, (line, height) => scrollBy(0, line.getBoundingClientRect().top - height), top);

/** Lets the models think until `goOn` is called, and then write more lines than the window shows. */
function thinkFirst() {
  const text = longNight.map((line) => `New: ${line}`).join('\n\n');
  Object.assign(models.setting, { pace: 500, play: () => ({ reasoning: 'Hm. '.repeat(200), text }) });
  onTestFinished(() => void Object.assign(models.setting, quickly));
  return function goOn() {
    models.setting.pace = 2;
  };
}

test('a finding to which the writer has stepped stays in its place while a model writes above it', async () => {
  const { sceneIds } = await openNovel(paragraphs(...longNight.with(20, 'A wierd rain fell.')));
  const spellcheckSettings = { grammarCheckEnabled: true };
  await call('novelPreferences.save', { novelId: await openNovelId(), spellcheckSettings });
  const text = textIn(sceneIds[0]!);
  const goOn = thinkFirst();
  await scrollTo(`${text} > :nth-child(15)`, 300);
  await page.waitForSelector('.spellcheck-misspelled');
  await page.click(`${text} > :nth-child(15)`, { count: 3 });
  await rewriteSelection();
  await page.locator('[data-testid=spellcheck-quick-access]').click();
  await page.locator('[role=dialog] button::-p-text(Next)').click();
  await page.waitForSelector('[data-testid="writing-check-text"]');
  const line = `${text} [data-id^="A wierd"]`;
  const before = await topOf(line);
  goOn();
  await rewriteButton('Apply').wait();
  await expect.poll(() => topOf(line)).toBeCloseTo(before, -1);
});
