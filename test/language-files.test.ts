/*
 * Runs the program against a local feed of language data and follows downloads, cancellations and
 * removals through the settings and the manuscript. The tests share one program and one page, and
 * most of them share one novel, so their order matters: English files are installed and removed
 * again before later tests rely on their absence. Paths in `feed.interrupted` are held back, which
 * keeps a download unfinished until a test has looked at it; each test that adds a path clears the
 * set again.
 */
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { textCheck } from '#shared/channels/index';
import type { Novel } from '#shared/records/novels';
import type { NovelPreferences } from '#shared/records/preferences';
import type { Act } from '#shared/records/structure';
import { delayRequest } from './support/delayed-requests';
import { startLanguageFeed } from './support/language-feed';
import { startProgram } from './support/program';
import { paragraph } from './support/small-novel';
import { deferred, eventually } from './support/waiting';

let feed: Awaited<ReturnType<typeof startLanguageFeed>>;
let program: Awaited<ReturnType<typeof startProgram>>;
let page: Page;
let novelId: string;

const call = async <Answer>(member: string, ...args: unknown[]) =>
  ((await program.call(member, ...args)) as { data: Answer }).data;
const click = (text: string) => page.locator(`button::-p-text(${text})`).click();
const see = (text: string) => page.locator(`::-p-text(${text})`).wait();
/**
 * Reads the stored settings through the program, not the switches on the page, so a test can tell
 * a saved value from a displayed one.
 */
const settings = async () =>
  (await call<NovelPreferences>('novelPreferences.get', novelId)).spellcheckSettings!;
const ngrams = 'label::-p-text(Enable n-gram language-model rules)';
/**
 * Gathers the words marked by either check, grammar or spelling, in the text on the page.
 */
const marked = () =>
  page.$$eval('.grammar-check-finding, .spellcheck-misspelled', (marks) =>
    marks.map(({ textContent }) => textContent),
  );

beforeAll(async () => {
  feed = await startLanguageFeed();
  // Sends the program to the local feed for its downloads, so the feed has to be started first.
  const env = {
    TAMBERLYN_UPDATES_BASE_URL: feed.baseUrl,
  };
  program = await startProgram({ scripted: false, env });
  page = program.page;
  await page.setViewport({ width: 1400, height: 1600 });
  novelId = (await call<Novel>('novels.create', { title: 'The Weir' })).id;
  // Grammar checking is on from the start, so that the n-gram data is the one thing lacking for a
  // finding.
  await call('novelPreferences.save', { novelId, spellcheckSettings: { grammarCheckEnabled: true } });
  const [act] = await call<Act[]>('acts.getOutline', novelId);
  const scene = act!.chapters![0]!.scenes![0]!.id;
  // Holds one word for each kind of data: "plain" is marked once the English n-grams are there,
  // "даниі" once the text is checked as Ukrainian.
  await call('scenes.update', scene, { content: paragraph('The plain landed at noon. Мої даниі тут.') });
});
afterAll(async () => {
  await program?.stop();
  feed?.stop();
});

test('the other settings are shown while the feed of language data does not answer', async () => {
  for (const language of ['en', 'uk']) feed.interrupted.add(`${language}/manifest.json`);
  await program.go('/settings');
  await see('Loading language-file status…');
  await see('AI content warnings');
  await program.go(`/novels/${novelId}/settings/spellcheck`);
  await page.waitForSelector(ngrams);
  // One open request for each of the two manifests. Both are still unanswered although the two
  // settings pages have been shown.
  expect(feed.answering.size).toBe(2);
  await program.go('/settings');
  // Cleared before the open answers are broken off, so that a request made after the failure is no
  // longer held back.
  feed.interrupted.clear();
  for (const answer of feed.answering) answer.destroy();
  await see('Current installed size');
});

test('a cancelled download installs nothing, and does not block other pages', async () => {
  // Holding the archive back keeps the download running long enough to change the page and cancel
  // it from there.
  feed.interrupted.add('en/en.3grams.sqlite.zip');
  await program.go(`/novels/${novelId}/settings/spellcheck`);
  await page.locator(ngrams).click();
  await click('Download and enable');
  await see('Downloading en.3grams.sqlite.zip');
  await program.go('/novels');
  await click('Cancel');
  await see('Language asset download cancelled.');
  await program.go(`/novels/${novelId}/settings/spellcheck`);
  // Neither the setting nor the files may remain: a setting left on would ask for data that is not
  // installed.
  expect((await settings()).englishNgramRulesEnabled).toBe(false);
  expect(await call('textCheck.getLanguageAssetInfo', { language: 'en' })).toMatchObject({
    state: 'not_installed',
  });
  feed.interrupted.clear();
});

test('findings that need language data appear after its download, and disappear with the data', async () => {
  await page.locator(ngrams).click();
  await click('Download and enable');
  // The setting is turned on after the download, so its stored value shows that the data is ready.
  await eventually(async () => expect((await settings()).englishNgramRulesEnabled).toBe(true));
  await program.go(`/novels/${novelId}/manuscript`);
  await eventually(async () => expect(await marked()).toContain('plain'));

  await program.go('/settings?focus=language-files');
  await page.locator('[aria-labelledby=language-files-en] button::-p-text(Remove files)').click();
  await click('Delete files');
  await see('English n-gram files were removed and disabled for 1 novel.');
  // Removing the files also turns off the setting in the novel that used them, which is the "1
  // novel" of the message.
  expect((await settings()).englishNgramRulesEnabled).toBe(false);
  await program.go(`/novels/${novelId}/manuscript`);
  // A page whose editor has not appeared has no marks either, and would pass the next check for
  // the wrong reason.
  await page.waitForSelector('.ProseMirror');
  await eventually(async () => expect(await marked()).not.toContain('plain'));
  // With the setting off, the lack of data must not lead the writer away to the settings.
  expect(await page.evaluate(() => location.hash)).toContain('/manuscript');
});

test('a download can be declined and started by keyboard, and disables the settings that need the data', async () => {
  await program.go(`/novels/${novelId}/settings/spellcheck`);
  const needingData = () =>
    page.$$eval('[role=combobox][aria-disabled=true]', (choices) =>
      choices.map(({ textContent }) => textContent),
    );
  const focused = () => page.evaluate(() => document.activeElement?.textContent);
  // Opens the list and takes its last choice, Ukrainian, by keyboard. It needs the focus on the
  // language box, and ends when the question about the download has the focus.
  const askForUkrainian = async () => {
    await page.keyboard.press('ArrowDown');
    await page.waitForSelector('[role=option]:focus');
    await page.keyboard.press('End');
    await page.keyboard.press('Enter');
    await page.waitForSelector('[role=dialog]:focus ::-p-text(Download Ukrainian language data?)');
  };
  feed.interrupted.add('uk/uk.dic.zip');
  const language = await page.waitForSelector('[role=combobox]::-p-text(English (United States))');
  await language!.focus();
  await askForUkrainian();
  await page.keyboard.press('Escape');
  // Declining gives the focus back to the language box with its old value. The second question can
  // be asked by keyboard only from there.
  await eventually(async () => expect(await focused()).toBe('English (United States)'));
  await askForUkrainian();
  await click('Download language data');
  await see('Downloading uk.dic.zip');
  // While the download runs, two boxes cannot be changed: the language itself and the choice that
  // shows "2019 standard". After the cancellation the list is empty again.
  expect(await needingData()).toEqual(['English (United States)', '2019 standard']);
  await click('Cancel');
  await eventually(async () => expect(await needingData()).toEqual([]));
  expect((await settings()).locales).toEqual(['en-US']);
  feed.interrupted.clear();
});

test('a switch that is clicked twice quickly has its old value', async () => {
  const isOn = async () => (await settings()).plainEnglishReplaceRuleEnabled;
  const before = await isOn();
  const label = await page.waitForSelector('label::-p-text(Plain English suggestions)');
  // Both clicks happen inside the page, because a round trip from the test between them would make
  // them slow.
  await label!.evaluate(async (element) => {
    const input = element.closest('label')!.querySelector('input')!;
    const isChecked = input.checked;
    input.click();
    // Waits frame by frame until the first click shows. A second click before that would start
    // from the old state.
    while (input.checked === isChecked) await new Promise(requestAnimationFrame);
    input.click();
  });
  // Leaves the settings before the stored value is read. Two changes cancel each other out, so it
  // has to be the one from the start.
  await program.go('/novels');
  expect(await isOn()).toBe(before);
});

test('a novel is checked as Ukrainian as soon as the data for it has been downloaded', async () => {
  await program.go(`/novels/${novelId}/manuscript`);
  await page.locator('[data-testid=spellcheck-quick-access]').click();
  await page.locator('#context-bar-spellcheck-locales').click();
  await page.locator('[role=option]::-p-text(Ukrainian)').click();
  await click('Download language data');
  await eventually(async () => expect((await settings()).locales).toEqual(['uk-UA']));
  await eventually(async () => expect(await marked()).toContain('даниі'));
});

test('a novel whose language data is missing opens the settings for it only once', async () => {
  const { id } = await call<Novel>('novels.create', { title: 'The Lamp' });
  // Saved directly, without the question about a download, so the novel asks for data that an
  // earlier test has removed.
  await call('novelPreferences.save', {
    novelId: id,
    spellcheckSettings: { englishNgramRulesEnabled: true },
  });
  await call('loreEntries.create', { novelId: id, name: 'The lamplighter', type: 'character' });
  await program.go(`/novels/${id}/lore`);
  await page.locator('aside ::-p-text(The lamplighter)').click();
  await page.waitForFunction(() => location.hash.includes('/settings/spellcheck'));
  await see('The n-gram dataset for English is not installed.');
  // The first visit led to the settings. This second one, with the data still missing, must stay
  // in the manuscript.
  await program.go(`/novels/${id}/manuscript`);
  await page.waitForSelector('.ProseMirror');
  expect(await page.evaluate(() => location.hash)).toContain('/manuscript');
});

test('a writer who is typing when the data turns out to be missing stays in the text', async () => {
  const { id } = await call<Novel>('novels.create', { title: 'The Ferry' });
  await call('novelPreferences.save', {
    novelId: id,
    spellcheckSettings: { englishNgramRulesEnabled: true },
  });
  // The answer about the data is held back until the writer has begun to type, which puts the
  // discovery in the middle of a sentence.
  const [delayed, release] = deferred();
  delayRequest(program, textCheck.getNgramStatus.channel, () => delayed);
  await program.go(`/novels/${id}/manuscript`);
  await page.locator('.scene-text .ProseMirror').click();
  await page.keyboard.type('Nobody came ');
  release();
  await see('The n-gram dataset for English is not installed.');
  // Typed without another click, so these words reach the text only if the notice has left the
  // focus there.
  await page.keyboard.type('to the pier.');
  await page.waitForSelector('.scene-text ::-p-text(Nobody came to the pier.)');
});
