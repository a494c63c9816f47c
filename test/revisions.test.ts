/*
 * Drives a started program through its page and checks how scene and novel revisions are compared,
 * restored, listed and loaded. Data is mostly set up by direct calls to the program, and results
 * are read back from the rendered page or by further calls. The tests share one novel and run in
 * order: later ones count on the texts, revisions and number of scenes that earlier ones leave
 * behind. Scenes that a test adds to the shared novel are therefore deleted at its end.
 */
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { novelRevisions, novelViewPositions, sceneRevisions } from '#shared/channels/index';
import type { Novel } from '#shared/records/novels';
import type { RevisionEntry, SceneRevision } from '#shared/records/revisions';
import type { Act, Scene } from '#shared/records/structure';
import { delayRequest } from './support/delayed-requests';
import { startProgram } from './support/program';
import { paragraph } from './support/small-novel';
import { deferred, eventually } from './support/waiting';

let program: Awaited<ReturnType<typeof startProgram>>;
let page: Page;
let novelId: string;
/**
 * This is the scene that the new novel comes with. After the setup its revisions hold "Dawn." and
 * "Noon.", while its current text is "Dusk.".
 */
let sceneId: string;
let otherId: string;

/**
 * Unwraps the `data` of an answer. `Answer` is a plain cast, so a wrong type argument shows up
 * only when a test reads the value.
 */
const call = async <Answer>(member: string, ...args: unknown[]) =>
  ((await program.call(member, ...args)) as { data: Answer }).data;
/**
 * Changes the scene first and then stores the same text as a revision, so the two agree
 * afterwards. A difference from the newest revision needs a `scenes.update` alone.
 */
const write = async (id: string, text: string) => {
  await call('scenes.update', id, { content: paragraph(text) });
  await call('sceneRevisions.create', { sceneId: id, content: paragraph(text) });
};
const textOf = async (id: string) => JSON.stringify((await call<Scene>('scenes.getOne', id)).content);

const go = (path: string) => program.go(path);
/** The two compared texts, with removed words in brackets and added ones in braces. */
const sides = () =>
  page.$$eval('article p', (all) =>
    all.map((p) =>
      [...p.childNodes]
        .map(({ nodeName, textContent }) =>
          nodeName === 'INS' ? `{${textContent}}` : nodeName === 'DEL' ? `[${textContent}]` : textContent,
        )
        .join(''),
    ),
  );
/**
 * Compares the whole list, so an additional paragraph fails as well. The left side comes first:
 * `[Noon.]` is the older text and `{Dusk.}` the newer one.
 */
const shows = (expected: string[]) => eventually(async () => expect(await sides()).toEqual(expected));
const click = (text: string) => page.locator(`button::-p-text(${text})`).click();

beforeAll(async () => {
  program = await startProgram();
  page = program.page;
  await page.setViewport({ width: 1400, height: 900 });
  novelId = (await call<Novel>('novels.create', { title: 'The Weir' })).id;
  // A new novel already has an act with a chapter and a scene, which the non-null assertions below
  // rely on.
  const [act] = await call<Act[]>('acts.getOutline', novelId);
  const chapterId = act!.chapters![0]!.id;
  sceneId = act!.chapters![0]!.scenes![0]!.id;
  otherId = (await call<Scene>('scenes.create', { chapterId })).id;
  await write(sceneId, 'Dawn.');
  await write(sceneId, 'Noon.');
  await write(otherId, 'Rain.');
  await write(otherId, 'More rain.');
  // This text is in no revision yet.
  await call('scenes.update', sceneId, { content: paragraph('Dusk.') });
});
// The program is undefined if its start failed. The optional call keeps that first error from
// being followed by another one here.
afterAll(() => program?.stop());

// The current text, "More rain.", equals the newest revision of this scene, so that one is passed
// over and the comparison falls back to "Rain.".
test('a scene is first compared with its latest different revision', async () => {
  await go(`/novels/${novelId}/diff?sceneId=${otherId}`);
  await shows(['[Rain.]', '{More rain.}']);
});

test('a revision that is older than the scene is not offered to be restored', async () => {
  const { chapterId } = await call<Scene>('scenes.getOne', sceneId);
  // The scene is created after the revisions of the setup and gets none of its own, so no revision
  // holds it.
  const { id } = await call<Scene>('scenes.create', { chapterId });
  await call('scenes.update', id, { content: paragraph('Snow.') });
  await go(`/novels/${novelId}/diff?sceneId=${id}`);
  await shows(['Added in the current draft.', '{Snow.}']);
  await page.waitForSelector('button:disabled::-p-text(Restore revision)');
  await page.waitForSelector('::-p-text(The revision does not hold this scene.)');
  // A later test expects exactly two scenes in the novel.
  await call('scenes.delete', id);
});

test('restoring a revision keeps the current text as another one', async () => {
  await go(`/novels/${novelId}/diff?sceneId=${sceneId}`);
  await shows(['[Noon.]', '{Dusk.}']);
  await page.locator('#main-content [role=combobox]::-p-text(Revision)').click();
  // The dash after the number matters: "Revision 1" alone would also match "Revision 10".
  await page.locator('[role=option]::-p-text(Revision 1 -)').click();
  await shows(['[Dawn.]', '{Dusk.}']);

  await click('Restore revision');
  // The button on the page and the one that confirms have the same label. Limiting the selector to
  // the dialog picks the second.
  await page.locator('[role=dialog] button::-p-text(Restore revision)').click();
  // Neither text has marks now, as the draft equals the chosen revision.
  await shows(['Dawn.', 'Dawn.']);
  expect(await textOf(sceneId)).toContain('Dawn.');
  // "Dusk." was in no revision before the restore, so finding it here shows that the replaced text
  // was stored first.
  const versions = await call<SceneRevision[]>('sceneRevisions.getList', { filter: { sceneId } });
  expect(versions.map(({ contentText }) => contentText)).toContain('Dusk.');
  // The restored revision stays selected. Another click must not restore an older one.
  expect(await page.$eval('#main-content [role=combobox]', (choice) => choice.textContent)).toContain(
    'Revision 1 -',
  );

  await page.locator('[aria-label="Undo"]').click();
  await page.locator('[role=menuitem]::-p-text(Edited scene text)').click();
  // The undo opens the scene.
  await page.locator('.scene-text ::-p-text(Dusk.)').wait();
  expect(await textOf(sceneId)).toContain('Dusk.');
});

// Hiding belongs to the draft, not to the revision. The draft hides "Hemlock." and a new
// paragraph, "Rain"; restoring the older text must hide "Hemlock." again, but not "Rain.", which
// merely resembles the hidden one.
test('what was hidden from models since a revision stays hidden when that is restored, and is marked', async () => {
  const { chapterId } = await call<Scene>('scenes.getOne', sceneId);
  const { id } = await call<Scene>('scenes.create', { chapterId });
  // Each paragraph uses its text as its id, so "Rain." and "Rain" are different blocks although
  // their words are the same.
  const [rain, hemlock, note] = ['Rain.', 'Hemlock.', 'Rain'].map((text) => ({
    type: 'paragraph',
    attrs: { id: text },
    content: [{ type: 'text', text }],
  }));
  const content = { type: 'doc', content: [rain, hemlock] };
  await call('scenes.update', id, { content });
  await call('sceneRevisions.create', { sceneId: id, content });
  const hide = (...blocks: unknown[]) => ({
    type: 'collapsible',
    attrs: { hideFromAi: true },
    content: blocks,
  });
  await call('scenes.update', id, { content: { type: 'doc', content: [hide(hemlock, note)] } });
  await go(`/novels/${novelId}/diff?sceneId=${id}`);
  // The label of a hidden block is read as part of its paragraph, hence no space before
  // "Hemlock.". The last two entries are the draft.
  await shows(['[Rain.]', 'Hemlock.', 'Excluded from AIHemlock.', 'Excluded from AI{Rain}']);
  await click('Restore revision');
  await page.locator('[role=dialog] button::-p-text(Restore revision)').click();
  await shows(['Rain.', 'Hemlock.', 'Rain.', 'Excluded from AIHemlock.']);
  const restored = await call<Scene>('scenes.getOne', id);
  // `toMatchObject` wants arrays of equal length, so this also proves that the hidden "Rain" is
  // gone.
  expect(restored.content).toMatchObject({ content: [rain, hide(hemlock)] });
  await call('scenes.delete', id);
});

test('a named revision is saved, listed and compared', async () => {
  await go(`/novels/${novelId}/revisions`);
  await click('Save revision');
  await page.locator('[role=dialog] input').fill('Before the flood');
  await page.keyboard.press('Enter');
  await eventually(async () => {
    const newest = await page.$eval('tr[aria-current]', (row) => row.textContent);
    // The three words are "Dusk." in the first scene, which the undo brought back, and "More
    // rain." in the second.
    expect(newest).toMatch(
      /^Before the flood.*Latest.*Saved by you.*3 words.*No changes.*1 act \| 1 chapter \| 2 scenes/,
    );
  });
  // The handle is taken before the next write, so it keeps pointing at the named revision even if
  // a newer row takes over `aria-current`.
  const link = await page.$('tr[aria-current] [role=link]');
  // The list may show a newer revision before the click.
  await write(otherId, 'Rain, more rain.');
  // The click is made in the page itself, without a pointer position that a newly inserted row
  // could shift.
  await link!.evaluate((row) => (row as HTMLElement).click());
  await page.waitForFunction(() => location.hash.includes('/diff?revisionId='));
  await page.locator('button::-p-text(Changes only)').click();
  // Words are compared one by one, so the shared "rain." has no mark. The other scene has not
  // changed since the named revision and is left out.
  await shows(['[More] rain.', '{Rain, more} rain.']);
});

test('a revision counts no acts where its novel shows none', async () => {
  const { id } = await call<Novel>('novels.create', { title: 'Tide', structureMode: 'chapters_scenes' });
  await go(`/novels/${id}/revisions`);
  await click('Save revision');
  await page.locator('[role=dialog] input').fill('First');
  await page.keyboard.press('Enter');
  await page.locator('dd ::-p-text(1 scene)').wait();
  const figures = await page.$$eval('tr[aria-current] dd', (all) => all.map((figure) => figure.textContent));
  // The last figure of the row describes the structure. The new novel has its first chapter and
  // scene, but no act is mentioned in this mode.
  expect(figures.at(-1)).toBe('1 chapter | 1 scene');
});

test('two versions are compared, and the draft can be chosen again by its date', async () => {
  const history = await call<RevisionEntry[]>('novelRevisions.getHistory', novelId);
  // The history ends with the oldest entry. Its last two are therefore "Noon." and then "Dawn.",
  // which is why the right side is taken first.
  const [right, left] = history.slice(-2).map(({ id }) => id);
  await go(`/novels/${novelId}/diff?revisionId=${left}&rightRevisionId=${right}&sceneId=${sceneId}`);
  await shows(['[Dawn.]', '{Noon.}']);
  await page.locator('#main-content [role=combobox][aria-labelledby]::-p-text(Revision 2 -)').click();
  await page.locator('[role=option]::-p-text(Current - )').wait();
  expect(await page.$eval('[role=option]', (option) => option.textContent)).toMatch(
    /^Current - \w+ \d+, \d{4}/,
  );
  // Closes the list, so that it does not cover the page for the next test.
  await page.keyboard.press('Escape');
});

test('the word counts in the list are updated when it opens again', async () => {
  const oldest = () => page.$eval('tbody tr:last-child', (row) => row.textContent);
  await go(`/novels/${novelId}/revisions`);
  // Waits until the oldest row has its figures, so that there are earlier counts which the edit
  // below makes outdated.
  await eventually(async () => expect(await oldest()).toMatch(/section|No changes/));
  await go(`/novels/${novelId}/manuscript/all`);
  await page.waitForSelector('.scene-text');
  await call('scenes.update', sceneId, {
    content: paragraph('Nine more words than there were in any version.'),
  });
  await go(`/novels/${novelId}/revisions`);
  // The draft now has 9 + 3 = 12 words: the new sentence and "Rain, more rain.". The pattern
  // accepts an increase from 10 to 19.
  await eventually(async () => expect(await oldest()).toMatch(/\+1[0-9] \/ /));
});

test('a slow restore does not replace a page that was opened since', async () => {
  await go(`/novels/${novelId}/diff?sceneId=${otherId}`);
  // The request that stores the current text is held until the editor of the manuscript appears,
  // which happens only after the test has left this page.
  const line = delayRequest(program, sceneRevisions.create.channel, () =>
    page.waitForSelector('.scene-text .ProseMirror'),
  );
  await click('Restore revision');
  await page.locator('[role=dialog] button::-p-text(Restore revision)').click();
  // Leaving earlier could cancel nothing but an unsent request. The restore has to be under way
  // before the page changes.
  await eventually(() =>
    expect(line).toHaveBeenCalledWith(sceneRevisions.create.channel, expect.anything(), expect.anything()),
  );
  await go(`/novels/${novelId}/manuscript/all`);
  await page.locator('::-p-text(Revision restored)').wait();
  expect(await page.evaluate(() => location.hash)).toContain('/manuscript/all');
});

// The order is the point: the novel is chosen first, then the history arrives and changes the
// address, and only then the stored place of the chosen novel. The late change of address must not
// cancel the choice.
test('a novel that was chosen while the revisions were loading opens, although their page adds one to its address', async () => {
  await call<Novel>('novels.create', { title: 'The Far Ferry' });
  const [[historyIsDue, sendHistory], [placeIsDue, sendPlace]] = [deferred(), deferred()];
  const delays = new Map([
    [novelRevisions.getHistory.channel, historyIsDue],
    [novelViewPositions.get.channel, placeIsDue],
  ]);
  const { router } = program.program;
  // Bound before the spy replaces the method. Otherwise the replacement would call itself.
  const ask = router.handleRequest.bind(router);
  const line = vi.spyOn(router, 'handleRequest').mockImplementation(async (...question) => {
    // Channels without an entry give undefined, so their requests go on at once.
    await delays.get(question[0]);
    return ask(...question);
  });
  // Restores the router even when the test fails, since the other tests share it.
  onTestFinished(() => line.mockRestore());
  await go(`/novels/${novelId}/diff`);
  await page.locator('aside button::-p-text(The Weir)').click();
  await page.locator('[role=menuitem]::-p-text(The Far Ferry)').click();
  sendHistory();
  await page.waitForFunction(() => location.hash.includes('revisionId='));
  sendPlace();
  await page.waitForFunction(() => location.hash.includes('/manuscript'), { timeout: 10_000 });
});

test('a restored revision stays selected, and its button keeps the focus', async () => {
  await write(sceneId, 'Night.');
  await call('scenes.update', sceneId, { content: paragraph('Dawn again.') });
  await go(`/novels/${novelId}/diff?sceneId=${sceneId}&rightRevisionId=`);
  await shows(['[Night.]', '{Dawn again.}']);
  const chosen = () =>
    page.$eval('#main-content [role=combobox]', (choice) => choice.textContent.match(/Revision \d+/)![0]);
  // The restore adds "Dawn again." as a newer revision. Comparing the number from before and after
  // shows that the selection did not move to it.
  const found = await chosen();
  await click('Restore revision');
  await page.locator('[role=dialog] button::-p-text(Restore revision)').click();
  await shows(['Night.', 'Night.']);
  expect(await chosen()).toBe(found);
  expect(await page.evaluate(() => document.activeElement!.textContent)).toBe('Restore revision');
});

// With 403 revisions and steps of 200, the list ends at 204, then at 4, and the last step brings
// the remaining three.
test('older revisions can be loaded in steps, and compared down to the first one', async () => {
  const { id } = await call<Novel>('novels.create', { title: 'The Ferry' });
  // The revisions are created inside the page, which cannot see variables of the test. The id is
  // therefore passed as an argument.
  await page.evaluate(async (novelId) => {
    const { novelRevisions } = globalThis as unknown as {
      novelRevisions: { create: (revision: object) => Promise<unknown> };
    };
    await Promise.all(Array.from({ length: 403 }, () => novelRevisions.create({ novelId })));
  }, id);
  await go(`/novels/${id}/revisions`);
  const last = () => page.$eval('tr:last-child strong', ({ textContent }) => textContent);
  await eventually(async () => expect(await last()).toBe('Revision 204'));
  await click('Show older revisions');
  await eventually(async () => expect(await last()).toBe('Revision 4'));
  await page.keyboard.press('Tab');
  const row = () =>
    page.evaluate(() => document.activeElement!.closest('tr')?.querySelector('strong')?.textContent);
  // Revision 204 was the last row before the click, so Tab leads to the first row that was added.
  expect(await row()).toBe('Revision 203');
  await click('Show older revisions');
  await eventually(async () => expect(await last()).toBe('Revision 1'));
  await page.locator('tr:last-child [role=link]').click();
  await page.waitForFunction(() => location.hash.includes('/diff?revisionId='));
  // The wait starts before the reload. The other way round, the navigation could be over before
  // anything listens for it.
  await Promise.all([page.waitForNavigation(), page.evaluate(() => location.reload())]);
  await page.locator('#main-content [role=combobox]::-p-text(Revision 1 -)').click();
  // End reaches the last option, and Enter on it loads another step instead of choosing a
  // revision. After the first round the options reach 4, after the second they include 2.
  for (const revision of [4, 2]) {
    await page.keyboard.press('End');
    await page.keyboard.press('Enter');
    await page.locator(`[role=option]::-p-text(Revision ${revision} -)`).wait();
  }
  await page.locator('[role=option]::-p-text(Revision 2 -)').click();
  await page.waitForSelector('#main-content [role=combobox]::-p-text(Revision 2 -)');
});
