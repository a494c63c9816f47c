import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { Locator } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { unlockProfile } from '#host';
import { storeLongChat } from '../support/long-chat';
import { startToKill } from '../support/start-to-kill';
import { openStory } from '../support/whole-story';

const dataDir = mkdtempSync(join(tmpdir(), 'tamberlyn-typed-'));
let program: Awaited<ReturnType<typeof startToKill>>;
let novel: string;
beforeAll(async () => {
  program = await startToKill(dataDir);
  const story = openStory(program);
  const { novelId } = await story.writeNovel();
  story.close();
  novel = `/novels/${novelId}`;
  storeLongChat(dataDir, { title: 'Nights', length: 2 });
});
afterAll(async () => {
  await program?.kill();
  await unlockProfile(join(dataDir, 'browser'));
  rmSync(dataDir, { recursive: true, force: true });
});

const manuscript = () => `${novel}/manuscript/all`;
const lore = () => `${novel}/lore`;
const chats = () => '/novels/novel/manuscript/all';
const openEntry = 'main ::-p-text(Mara)';
const openChat = 'aside [aria-label=Chat]';

/** Each kind of text with its page and its field, and what the writer presses there to open the field. */
test.each<[kind: string, page: () => string, field: string, ...pressed: string[]]>([
  ['a scene', manuscript, '.scene-text p::-p-text(Low tide)'],
  ['the instruction of a beat', manuscript, '.scene-text p::-p-text(no dialogue)'],
  ['the title of a section', manuscript, '[aria-label="Section title"]'],
  ['the title of a chapter', manuscript, '[aria-label="Chapter title"]'],
  ['a subtitle', manuscript, '[aria-label="Scene subtitle"]'],
  ['a summary', manuscript, '.scene-summary [role=textbox]'],
  ['the description of an entry', lore, '[aria-label=Description]', openEntry],
  ['a detail of an entry', lore, '[aria-label="Home line input"]', openEntry],
  [
    'a note',
    manuscript,
    '[role=textbox] p::-p-text(Two of them)',
    'aside [aria-label="Note Book"]',
    'aside ::-p-text(Oars)',
  ],
  [
    'a prompt',
    () => '/prompts',
    '[aria-label=User]',
    'main [data-stop]',
    '[role=tab]::-p-text(Instructions)',
  ],
  ['the title of a novel', () => `${novel}/settings/meta`, 'input[name=title]'],
  ['a label', () => `${novel}/settings/labels`, '[data-label-id] input'],
  [
    'a question that was not sent',
    chats,
    'aside:has([aria-label="Send chat message"]) [role=textbox]',
    openChat,
  ],
  [
    'a reply that is being edited',
    chats,
    '[aria-label="Editing assistant reply"]',
    openChat,
    '[aria-label="Edit this reply"]',
  ],
])(
  '%s has every word that was typed until three seconds before a kill',
  async (_, path, field, ...pressed) => {
    const open = async () => {
      const { page } = program;
      await page.setViewport({ width: 1400, height: 1000 });
      await page.waitForSelector('#main-content');
      await page.evaluate((route) => {
        location.hash = route;
      }, path());
      const text = page.locator(field);
      // The field may be open already, as a reply that is still being edited.
      for (const control of pressed) await Locator.race([text, page.locator(control)]).click();
      return text;
    };
    const typed = ' The river rose all night';
    await (await open()).click();
    await program.page.keyboard.press('End');
    await program.page.keyboard.type(typed, { delay: 30 });
    await wait(3000);
    await program.kill();
    program = await startToKill(dataDir);
    const text = await open();
    const read = text.map((element) => (element as HTMLInputElement).value ?? element.textContent);
    expect((await read.wait()).replaceAll('\u00a0', ' ')).toContain(typed);
  },
);
