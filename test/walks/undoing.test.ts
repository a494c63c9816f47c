import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, expect, test } from 'vitest';
import { docToPlainText, type EditorDocument } from '#shared/documents/index';
import type { SceneRevision } from '#shared/records/revisions';
import type { Act, Scene } from '#shared/records/structure';
import { startForTest } from '../support/program';
import { createRandom } from '../support/seeded-random';
import { eventually } from '../support/waiting';

const dataDir = mkdtempSync(join(tmpdir(), 'tamberlyn-reach-'));
afterAll(() => rmSync(dataDir, { recursive: true, force: true }));

async function openProgram() {
  const program = await startForTest({ scripted: false, dataDir });
  await program.page.setViewport({ width: 1300, height: 800 });
  await program.page.waitForFunction(() => location.hash.startsWith('#/novels'));
  return program;
}

const textIn = (sceneId: string) => `[data-scene-id="${sceneId}"] .scene-text .ProseMirror`;
const shown = (page: Page, sceneId: string) => page.$eval(textIn(sceneId), (text) => text.textContent.trim());

async function pressWithControl(page: Page, letter: 'y' | 'z') {
  await page.keyboard.down('Control');
  await page.keyboard.press(letter);
  await page.keyboard.up('Control');
}

/** Waits until the page has received all keys. While an undo waits for late answers, later keys wait for it. */
async function untilKeysArrive(page: Page) {
  const unusedKey = 'F9';
  const awaited = await page.evaluateHandle((awaitedKey) => {
    const hasArrived = new Promise<void>((resolve) => {
      window.addEventListener('keydown', ({ key }) => key === awaitedKey && resolve());
    });
    return { hasArrived };
  }, unusedKey);
  await page.keyboard.press(unusedKey);
  await awaited.evaluate(({ hasArrived }) => hasArrived);
}

test.each((process.env.WALKS ?? '1').split(','))(
  'a writer who types, undoes, leaves and comes back loses nothing: walk %s',
  async (seed) => {
    const { below, pick } = createRandom(Number(seed));
    let program = await openProgram();
    const { data: novel } = (await program.call('novels.create', { title: 'The Weir' })) as {
      data: { id: string };
    };
    const { data: acts } = (await program.call('acts.getOutline', novel.id)) as { data: Act[] };
    const scene = acts[0]!.chapters![0]!.scenes![0]!.id;
    const stored = async () => {
      const { data } = (await program.call('scenes.getOne', scene)) as { data: Scene };
      return docToPlainText(data.content as EditorDocument).trim();
    };
    const text = () => shown(program.page, scene);
    const isSaved = async () => {
      await untilKeysArrive(program.page);
      await eventually(async () => expect(await stored()).toBe(await text()));
    };

    const go = (place: string) =>
      program.page.evaluate((hash) => {
        location.hash = hash;
      }, `#/novels/${novel.id}/${place}`);
    const enter = async () => {
      await go(`manuscript/all/${scene}`);
      await program.page.waitForSelector(textIn(scene));
      await closeMenu();
      await program.page.focus(textIn(scene));
      await program.page.keyboard.press('End');
    };
    const leave = async () => {
      await go('storyboard');
      await program.page.waitForSelector(textIn(scene), { hidden: true });
    };
    /** The undo key opens the menu of the whole history when nothing is left to undo in the scene. */
    const closeMenu = async () => {
      while (await program.page.$('[role="menu"]')) await program.page.keyboard.press('Escape');
    };
    const comeBack = {
      stay: async () => {},
      async storyboard() {
        await leave();
        await enter();
      },
      async restart() {
        await program.stop();
        program = await openProgram();
        await enter();
      },
    };

    let words = 0;
    const done: string[] = [];
    const type = async () => {
      words += 1;
      await program.page.keyboard.type(` w${words}`);
    };
    const actions = {
      type,
      async pause() {
        await isSaved();
      },
      storyboard: comeBack.storyboard,
      async undoAndType() {
        await pressWithControl(program.page, 'z');
        await pressWithControl(program.page, 'z');
        words += 1;
        const word = `v${words}`;
        await program.page.keyboard.type(word);
        await eventually(async () => expect(await text()).toContain(word));
      },
      async thereAndBack(way: keyof typeof comeBack = pick(['stay', 'stay', 'storyboard'])) {
        const before = await text();
        const steps = 1 + below(5);
        for (let step = 0; step < steps; step += 1) await pressWithControl(program.page, 'z');
        done.push(`${steps} ${way}`);
        if (way !== 'stay') await isSaved();
        await closeMenu();
        await comeBack[way]();
        for (let step = 0; step < steps; step += 1) await pressWithControl(program.page, 'y');
        await untilKeysArrive(program.page);
        await eventually(async () => expect(await text()).toBe(before));
        await closeMenu();
      },
      async other() {
        await isSaved();
        words += 1;
        const content = {
          type: 'doc',
          content: [{ type: 'paragraph', content: [{ type: 'text', text: `o${words}` }] }],
        };
        await program.call('scenes.update', scene, { content });
        await program.page.evaluate(() =>
          window.dispatchEvent(new CustomEvent('tamberlyn:novelStructureChanged')),
        );
        await eventually(async () => expect(await text()).toBe(`o${words}`));
      },
    };

    const textsAtPauses = new Set<string>();
    try {
      await enter();
      for (let count = 0; count < Number(process.env.STEPS ?? 18); count += 1) {
        const name = pick(['type', 'type', 'type', ...Object.keys(actions)]) as keyof typeof actions;
        done.push(name);
        await actions[name]();
        if (name === 'pause') textsAtPauses.add(await text());
      }
      await actions.thereAndBack('restart');
      await leave();
      const { data: versions } = (await program.call('sceneRevisions.getList', {
        filter: { sceneId: scene },
        perPage: 200,
      })) as { data: SceneRevision[] };
      for (const one of textsAtPauses) {
        expect(
          versions.some(({ contentText }) => contentText.trim().startsWith(one)),
          one,
        ).toBe(true);
      }
    } catch (error) {
      console.error(`Walk ${seed}: ${done.join(', ')}`);
      throw error;
    }
  },
  240_000,
);
