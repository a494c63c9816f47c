/*
 * Opens the pages of one running program and measures whether they are readable, have names for
 * their controls and stay still while they load. `beforeAll` creates one record of each kind that
 * an address can name, and `startAt` puts their ids into a route, sets theme and language and
 * reloads the page there. The tests then inspect the result or hold back a font or an answer to
 * provoke a shift. Program, page and records are shared, so what a test changes stays for those
 * after it unless it restores it.
 */
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { novelPreferences } from '#shared/channels/novels';
import { textCheck } from '#shared/channels/text-check';
import type { Act } from '#shared/records/structure';
import { novelPages, screens } from '../src/ui/shell/areas';
import { resolveNovelSpellcheckSettings } from '../src/ui/textcheck/spellcheck-settings';
import { delayRequest } from './support/delayed-requests';
import { inspectPage, layoutShift, untilCalm } from './support/inspect-page';
import { startProgram } from './support/program';
import { paragraph } from './support/small-novel';

/** The paths of all pages. */
const places = [
  '/novels',
  ...(novelPages.create ? ['/novels/create'] : []),
  ...screens.flatMap(({ path, tabs }) => tabs?.map((tab) => `${path}/${tab.path}`) ?? path),
];
/**
 * Two looks cover both themes and both languages with two loads of each page instead of four.
 * Tests below take them by index: after `looks[1]` the names of controls are Ukrainian, after
 * `looks[0]` English.
 */
const looks = [
  { theme: 'light', locale: 'en' },
  { theme: 'dark', locale: 'uk' },
];

let program: Awaited<ReturnType<typeof startProgram>>;
/** The values of the parameters in addresses. */
const ids: Record<string, string> = { view: 'all' };

beforeAll(async () => {
  program = await startProgram();
  await program.page.waitForSelector('#main-content');
  const create = async (area: string, data: object) => {
    const reply = (await program.call(`${area}.create`, data)) as { data: { id: string } };
    return reply.data.id;
  };
  // The order matters from here on: an act needs the id of its novel, a chapter that of its act
  // and a scene that of its chapter.
  await create('languages', { name: 'English' });
  ids.novelId = await create('novels', { title: 'The Lantern Keepers' });
  ids.actId = await create('acts', { novelId: ids.novelId, title: 'Fog' });
  ids.chapterId = await create('chapters', { actId: ids.actId, title: 'The harbour' });
  // This reply holds its id one level deeper, in `data.conversation`, so `create` cannot read it.
  const chat = (await program.call('chat.createConversation', { novelId: ids.novelId })) as {
    data: { conversation: { id: string } };
  };
  ids.conversationId = chat.data.conversation.id;
  ids.sceneId = await create('scenes', { chapterId: ids.chapterId, subtitle: 'Arrival' });
  // After a start, every file arrives anew. Late ones may move what is there already.
  const session = await program.page.createCDPSession();
  await session.send('Network.enable');
  await session.send('Network.setCacheDisabled', { cacheDisabled: true });
});
afterAll(() => program?.stop());

/** Loads the page at a path, like a start of the program there. */
async function startAt(path: string, look: (typeof looks)[number]) {
  const { page } = program;
  const address = path.replace(/:(\w+)|\/\*/g, (_, name) => ids[name] ?? '');
  await page.evaluate(
    (route, settings) => {
      // The values go into the storage of the browser before the reload, since the page takes its
      // theme and language from there when it starts.
      for (const [name, value] of Object.entries(settings)) {
        localStorage.setItem(`RaStore.${name}`, JSON.stringify(value));
      }
      // The id marks the document that is about to go. The reloaded one has no such id, so the
      // wait for `body:not(#former)` cannot be met by the old page.
      document.body.id = 'former';
      // `replaceState` changes the address without a `hashchange` event, so the old page does not
      // go to the route before the reload.
      history.replaceState(null, '', `#${route}`);
      // The timer lets `evaluate` return first. A reload within the call could destroy its context
      // and make it fail.
      setTimeout(() => location.reload());
    },
    address,
    look,
  );
  await page.waitForSelector('body:not(#former) #main-content');
  await page.waitForSelector(`html[lang=${look.locale}]`);
  await untilCalm(page);
}

test.each(places.flatMap((place) => looks.map((look) => ({ place, ...look }))))(
  '$place has no illegible text, no unnamed control and no layout shifts ($theme, $locale)',
  async ({ place, theme, locale }) => {
    const { page } = program;
    await startAt(place, { theme, locale });
    expect(await inspectPage(page)).toEqual([]);
    expect(await page.evaluate(() => document.documentElement.lang)).toBe(locale);
    const { sum, controls } = await layoutShift(page);
    // The names of the moved controls are compared before the sum, so that a failure tells which
    // ones moved and not just a number.
    expect(controls.join('\n')).toBe('');
    expect(sum).toBeLessThan(0.05);
  },
);

test('the details of the active note and of the focused entry in the history are readable (dark)', async () => {
  const { page, call } = program;
  await call('notes.create', { novelId: ids.novelId, name: 'Oars', content: paragraph('Two of them.') });
  await startAt('/novels/:novelId/manuscript/:view', looks[1]!);
  await page.locator('aside [role=tab][aria-label="Нотатник"]').click();
  await page.locator('aside [data-stop]::-p-text(Oars)').click();
  // The focus must have arrived in the dialog before it is moved on. If it came later, it would
  // take the focus away from the button of the history.
  await page.waitForSelector('[role=dialog] input:focus');
  await page.focus('[aria-label="Відкрити історію скасування"]');
  await page.keyboard.press('Enter');
  await page.waitForSelector('[role=menuitem]:focus');
  await untilCalm(page);
  expect(await inspectPage(page)).toEqual([]);
});

test('the buttons and labels of a card above the page are readable (dark)', async () => {
  const { page } = program;
  await startAt('/novels/:novelId/manuscript/:view', looks[1]!);
  await page.locator('[aria-label="Перевірки тексту"]').click();
  await page.waitForSelector('[role=dialog] ::-p-text(Далі)');
  await untilCalm(page);
  expect(await inspectPage(page)).toEqual([]);
});

test('in a small window, the chosen tab of the settings and a long title to export are whole', async () => {
  const { page, call } = program;
  // The page is shared, so its size is put back even if the test fails.
  const size = page.viewport();
  onTestFinished(() => page.setViewport(size));
  await page.setViewport({ width: 1000, height: 650 });
  const title = 'Роман про човнярів, ліхтарників і туман над гирлом річки, яка ніколи не закінчується';
  const novel = (await call('novels.create', { title })) as { data: { id: string } };
  await startAt(`/novels/${novel.data.id}/settings/export`, looks[1]!);
  const cut = await page.evaluate(() => {
    const [tab] = document.querySelectorAll('#main-content [role=tab][aria-selected=true]');
    const tabs = tab!.closest('.MuiTabs-scroller')!.getBoundingClientRect();
    const button = [...document.querySelectorAll('button')].find((one) =>
      one.textContent.startsWith('Експортувати'),
    );
    // `tab` is how far the chosen tab sticks out of its scroller on the right: edges at 612 and
    // 600 give 12, while a tab within it gives a negative number, which becomes 0. `title` is the
    // height of the button's content that does not fit into it.
    return {
      tab: Math.max(0, Math.round(tab!.getBoundingClientRect().right - tabs.right)),
      title: button!.scrollHeight - button!.clientHeight,
    };
  });
  expect(cut).toEqual({ tab: 0, title: 0 });
});

test('long words in titles make no page wider than a small window', async () => {
  const { page, call } = program;
  const size = page.viewport();
  onTestFinished(() => page.setViewport(size));
  await page.setViewport({ width: 1000, height: 650 });
  const title = 'Надзвичайно довга назва роману про човнярів і ліхтарників';
  const novel = (await call('novels.create', { title })) as { data: { id: string } };
  // A new novel already has an act with a chapter and a scene, which the next lines rely on.
  const { data: acts } = (await call('acts.getOutline', novel.data.id)) as { data: Act[] };
  // This makes 8 times 23 letters, 184 in a row without a space at which the line could break.
  const subtitle = 'Човнярськоліхтарницький'.repeat(8);
  await call('scenes.update', acts[0]!.chapters![0]!.scenes![0]!.id, { subtitle });
  await startAt(`/novels/${novel.data.id}/storyboard`, looks[1]!);
  await page.locator('[aria-label="Згорнути бічну панель"]').click();
  await page.waitForSelector('[aria-label="Розгорнути бічну панель"]');
  await untilCalm(page);
  const problems = await inspectPage(page);
  // The sidebar is opened again before the check, because a failed check ends the test and would
  // leave it closed for the next ones.
  await page.locator('[aria-label="Розгорнути бічну панель"]').click();
  expect(problems).toEqual([]);
});

test('a long title of an act takes one line in the menu of the manuscript', async () => {
  const { page, call } = program;
  const title = 'The night in which the ferry did not come and nobody in the harbour slept';
  await call('acts.update', ids.actId, { title });
  await startAt('/novels/:novelId/manuscript/:view', looks[0]!);
  await page.locator('[aria-label^="Novel view"]').click();
  const heading = await page.waitForSelector('[role=menu] li::-p-text(The night)');
  // A title that wraps would make the entry higher than this limit.
  expect(await heading!.evaluate(({ clientHeight }) => clientHeight)).toBeLessThan(40);
});

test('a font that loads late does not move controls', async () => {
  const { browser } = program.program.desktop.connection;
  // The original function is taken out before the spy replaces it. Otherwise `sendFontsLate` would
  // call itself without end.
  const { send } = browser;
  let lateFonts = 0;
  const sendFontsLate = async (...[method, params]: Parameters<typeof send>) => {
    // Files reach the page as `Fetch.fulfillRequest` commands, and a font is recognized by its
    // content type among the parameters. Each one waits 300 ms, everything else goes on at once.
    const isFont = method === 'Fetch.fulfillRequest' && JSON.stringify(params).includes('font/woff2');
    if (isFont) {
      lateFonts += 1;
      await new Promise((resolve) => setTimeout(resolve, 300));
    }
    return send(method, params);
  };
  const spy = vi.spyOn(browser, 'send').mockImplementation(sendFontsLate as typeof send);
  onTestFinished(() => spy.mockRestore());
  await startAt('/novels', looks[1]!);
  // Proves that fonts were in fact held back. Without it the test would also pass if no command
  // matched.
  expect(lateFonts).not.toBe(0);
  expect((await layoutShift(program.page)).controls).toEqual([]);
});

test('settings that load late do not move other controls', async () => {
  const { page } = program;
  // The settings wait until their progress indicator is in sight, so the page is certain to be
  // drawn once without them. `:not(#former)` keeps an indicator of the old page from counting.
  const isAwaited = () => page.waitForSelector('body:not(#former) section [role=progressbar]');
  delayRequest(program, novelPreferences.get.channel, isAwaited);
  await startAt('/novels/:novelId/settings/writing', looks[0]!);
  await page.waitForSelector('::-p-text(Manage prompts)');
  expect((await layoutShift(page)).controls).toEqual([]);
});

test.each(['writing', 'spellcheck'])(
  'the notice about missing language data does not move other controls in the %s settings',
  async (tab) => {
    const { page, call } = program;
    const spellcheckSettings = { ...resolveNovelSpellcheckSettings(null), locales: ['uk-UA'] };
    await call('novelPreferences.save', { novelId: ids.novelId, spellcheckSettings });
    // The answer comes 700 ms late, so the notice appears when the other controls already have
    // their places.
    delayRequest(
      program,
      textCheck.getLanguageAssetInfo.channel,
      () => new Promise((go) => setTimeout(go, 700)),
    );
    await startAt(`/novels/:novelId/settings/${tab}`, looks[0]!);
    await page.waitForSelector('::-p-text(language data is missing)');
    expect((await layoutShift(page)).controls).toEqual([]);
  },
);
