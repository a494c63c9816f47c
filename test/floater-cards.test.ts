/*
 * Drives the floaters of pinned lore entries, as bubbles, cards and character chats, in a running
 * program with model servers of its own. The floaters live in an iframe above the page, so the
 * tests work on two documents: mouse and keyboard belong to the page, while elements are looked up
 * in the frame that `overlay` finds. Both share one coordinate system, and the layer takes the
 * mouse only where a floater is. The tests run in order on one novel, and later ones build on the
 * pins, places, open chats and texts that earlier ones leave.
 */
import type { Frame } from 'puppeteer-core';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { loreEntries } from '#shared/channels/lore';
import { novelPreferences } from '#shared/channels/novels';
import { floaterOverlay } from '#shared/channels/windows';
import { delayAnswer, delayRequest } from './support/delayed-requests';
import { startModels } from './support/models';
import { startProgram } from './support/program';
import { deferred, eventually } from './support/waiting';

let running: Awaited<ReturnType<typeof startProgram>>;
let models: Awaited<ReturnType<typeof startModels>>;
let novelId: string;
const ids: Record<string, string> = {};

/**
 * Changes only the hash, so the page goes to the route without being loaded again.
 */
const go = (route: string) =>
  running.page.evaluate((to) => {
    location.hash = to;
  }, route);

beforeAll(async () => {
  models = await startModels();
  running = await startProgram({ scripted: false });
  await running.call('llmProviders.create', models.connection('ollama'));
  const { page, call } = running;
  const create = async (member: string, input: object) =>
    ((await call(member, input)) as { data: { id: string } }).data.id;
  novelId = await create('novels.create', { title: 'The Weir', tense: 'past', language: 'en' });
  for (const [name, type] of [
    ['Mara Quill', 'character'],
    ['Tom Reed', 'character'],
    ['The Mill', 'location'],
  ] as const)
    ids[name] = await create('loreEntries.create', {
      novelId,
      name,
      type,
      description: `All about ${name}.`,
    });
  // The size is fixed because the tests drag to and click at fixed points, such as 700, 400.
  await page.setViewport({ width: 1400, height: 900 });
  await page.waitForSelector('#main-content');
  await go(`/novels/${novelId}/manuscript/all`);
  await page.waitForSelector('.scene-text');
});
afterAll(async () => {
  await running.stop();
  await models.stop();
});

/**
 * The frame is looked up at each call, because a reload replaces it. A frame kept from before a
 * reload can no longer be used.
 */
const overlay = (): Promise<Frame> =>
  running.page.waitForFrame((frame) => frame.url().endsWith('#/floaters-overlay'));

/**
 * The reply is returned so that a caller can see whether the pin succeeded. The initials given
 * here are not those in sight: the tests find the bubble of `The Mill` as `TM`, not as `XX`.
 */
const pin = (name: string) =>
  running.call('floaterOverlay.setPinnedSource', {
    sourceId: ids[name],
    initials: 'XX',
    label: name,
    pinned: true,
  });

/**
 * Reads the inline style of the layer: with `auto` it takes the mouse, with `none` clicks go to
 * the page below.
 */
const layerTakesMouse = () =>
  running.page.$eval('body > iframe', (layer) => (layer as HTMLElement).style.pointerEvents);

const leaveManuscript = async () => {
  await go(`/novels/${novelId}/storyboard`);
  const frame = await overlay();
  // Waits until the floaters are gone. Otherwise a test that comes back could find the old ones
  // and take them for restored.
  await eventually(async () => expect(await frame.$('[aria-label^=Floater]')).toBeNull());
};

/** Waits for an element of the overlay. Returns its centre. */
async function centreOf(selector: string): Promise<[x: number, y: number]> {
  const element = await (await overlay()).waitForSelector(selector);
  // `boundingBox` counts from the corner of the main page, also for an element in a frame, so the
  // centre can be given to `page.mouse` as it is. It is null for an element that is not displayed,
  // and then this line throws.
  const { x, y, width, height } = (await element!.boundingBox())!;
  return [x + width / 2, y + height / 2];
}

/**
 * A closed bubble is labelled with initials and an opened one with the whole name, so `TM` and
 * `The Mill` are the same floater in two states.
 */
const bubbleOf = (name: string) => `[aria-label="Floater ${name}"]`;
const bubble = (name: string) => centreOf(bubbleOf(name));

/** Moves the pointer until the layer takes the mouse, and clicks. An earlier click would go to the page below. */
async function clickAt(selector: string) {
  await eventually(async () => {
    // Each try measures the centre anew, because the floater may still move while the layer has
    // not reacted.
    await running.page.mouse.move(...(await centreOf(selector)));
    expect(await layerTakesMouse()).toBe('auto');
  });
  await running.page.mouse.click(...(await centreOf(selector)));
}
const clickOn = (name: string) => clickAt(bubbleOf(name));

const clickIntoText = async () => {
  // The pointer goes to a spot without floaters first. As long as the layer takes the mouse, the
  // click would end there and not in the text.
  await running.page.mouse.move(700, 800);
  await eventually(async () => expect(await layerTakesMouse()).toBe('none'));
  await running.page.click('.scene-text .ProseMirror');
};

test('a pinned entry can be opened and moved, and keeps its place when the novel opens again', async () => {
  const { page } = running;
  // The second entry is pinned while the overlay is still loading.
  await eventually(async () => expect(await pin('The Mill')).toMatchObject({ success: true }));
  await pin('Mara Quill');
  await bubble('TM');
  const frame = await overlay();

  await clickOn('TM');
  await frame.waitForSelector('[aria-label="Show preview floater The Mill"]');
  await frame.click('[aria-label="Show preview floater The Mill"]');
  await frame.waitForFunction(() => document.body.textContent.includes('All about The Mill.'));

  const [x, y] = await bubble('The Mill');
  // The floater is grabbed at its centre, so after the drag its centre is where the pointer has
  // let go, at 700, 400. The steps send moves in between, as a hand would.
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(700, 400, { steps: 5 });
  await page.mouse.up();
  const isBack = () =>
    eventually(async () => expect((await bubble('The Mill')).map(Math.round)).toEqual([700, 400]));
  await isBack();

  // A floater returns to its place after the window was small for a while.
  await page.setViewport({ width: 640, height: 420 });
  // Only the horizontal place is compared: the floater at 700 must have been pulled into a window
  // 640 wide.
  await eventually(async () => expect((await bubble('The Mill'))[0]).toBeLessThan(640));
  await page.setViewport({ width: 1400, height: 900 });
  await isBack();

  // Leaving removes the floaters, so the place must come from what was stored and not from a
  // floater that is still there.
  await leaveManuscript();
  await go(`/novels/${novelId}/manuscript/all`);
  await isBack();
});

test('a moved floater keeps its place even if the page reloads at once', async () => {
  const { page } = running;
  await page.mouse.move(...(await bubble('The Mill')));
  // The button may go down only when the layer takes the mouse, otherwise the drag would begin in
  // the page below.
  await eventually(async () => expect(await layerTakesMouse()).toBe('auto'));
  await page.mouse.down();
  await page.mouse.move(800, 300, { steps: 5 });
  await page.mouse.up();
  // The wait begins before the reload, so that the navigation cannot be missed. Nothing is awaited
  // after the button is released, which leaves no time for a delayed save.
  await Promise.all([page.waitForNavigation(), page.evaluate(() => location.reload())]);
  await eventually(async () => expect((await bubble('The Mill')).map(Math.round)).toEqual([800, 300]));
});

test('an entry that is unpinned while the floaters are still loading stays unpinned', async () => {
  await pin('Tom Reed');
  await bubble('TR');
  await leaveManuscript();
  const [loaded, load] = deferred();
  // The entries are held back until `load` is called, which keeps the floaters in the state of
  // loading for the next steps.
  delayAnswer(running, loreEntries.getOne.channel, () => loaded);
  await go(`/novels/${novelId}/manuscript/all`);
  const pinned = async () =>
    (await running.call('floaterOverlay.getPinnedSources')) as { sourceIds: string[] };
  // The pin must be reported before it is taken back, otherwise there would be nothing to unpin
  // yet.
  await eventually(async () => expect((await pinned()).sourceIds).toContain(ids['Tom Reed']));
  await running.call('floaterOverlay.setPinnedSource', { sourceId: ids['Tom Reed'], pinned: false });
  load();
  // The other bubble shows that loading has ended. Only then does it mean something that the
  // unpinned one is absent.
  await bubble('MQ');
  expect((await pinned()).sourceIds).not.toContain(ids['Tom Reed']);
  expect(await (await overlay()).$('[aria-label="Floater TR"]')).toBeNull();
});

test('an undo brings a deleted entry back with its floater at the same place', async () => {
  const { call } = running;
  const place = await bubble('The Mill');
  await call('loreEntries.delete', ids['The Mill']);
  const frame = await overlay();
  // The floater must be gone before the undo. Otherwise the check after it could measure the old
  // one and pass without a restored entry.
  await frame.waitForSelector('[aria-label="Floater The Mill"]', { hidden: true });
  await call('undoHistory.undo', { novelId });
  expect(await bubble('The Mill')).toEqual(place);
  await eventually(async () =>
    expect(await call('floaterOverlay.getPinnedSources')).toMatchObject({
      sourceIds: expect.arrayContaining([ids['The Mill']]),
    }),
  );
});

test('floaters are still there when the writer leaves the manuscript and comes back at once', async () => {
  const { router } = running.program;
  // Bound before the spy takes its place, so that the mock can pass requests on without calling
  // itself.
  const handleRequest = router.handleRequest.bind(router);
  const [isBack, comeBack] = deferred();
  // The overlay's last report arrives late, when the manuscript is open again.
  const requests = vi.spyOn(router, 'handleRequest').mockImplementation(async (channel, payload, page) => {
    // The report that is sent on leaving stays here until the overlay is enabled again, so it is
    // handled after the return. `leaveManuscript` waits only for the bubbles to go and not for
    // this report, so the two do not block each other.
    if (channel === floaterOverlay.syncPinnedSources.channel) await isBack;
    const answer = handleRequest(channel, payload, page);
    // `Object` turns an empty payload into an object, so that reading `enabled` does not throw.
    if (channel === floaterOverlay.updateState.channel && Object(payload).enabled) comeBack();
    return answer;
  });
  onTestFinished(() => requests.mockRestore());
  await leaveManuscript();
  await go(`/novels/${novelId}/manuscript/all`);
  await bubble('MQ');
});

test('floaters that cannot be read are back the next time', async () => {
  await leaveManuscript();
  // The callback throws instead of waiting, so the request for the preferences fails.
  const reading = delayRequest(running, novelPreferences.get.channel, () => {
    throw new Error('The disk is busy.');
  });
  await go(`/novels/${novelId}/manuscript/all`);
  await running.page.waitForSelector('.scene-text');
  // The test may leave only after the failed reading has been tried, otherwise it would pass
  // without any failure.
  await eventually(() =>
    expect(reading.mock.calls.map(([channel]) => channel)).toContain(novelPreferences.get.channel),
  );
  await leaveManuscript();
  // The failure ends while the manuscript is closed, so the next opening is the first that can
  // read the floaters.
  reading.mockRestore();
  await go(`/novels/${novelId}/manuscript/all`);
  await bubble('MQ');
});

test('a click on a floater or its card keeps the caret in the text', async () => {
  const { page } = running;
  await clickIntoText();
  // The card is clicked between entering the text and typing. If it took the focus, the letters
  // would not arrive in the scene.
  await clickAt('[role=region] h6::-p-text(The Mill)');
  await page.keyboard.type('Dusk');
  await clickAt('[aria-label="Collapse floater The Mill"]');
  await (await overlay()).waitForSelector('[aria-label="Floater TM"]');
  // The full stop checks the second click, the one that closes the card: only if both left the
  // caret alone is the text `Dusk.`.
  await page.keyboard.type('.');
  expect(await page.$eval('.scene-text .ProseMirror', (text) => text.textContent)).toBe('Dusk.');
});

test('floaters are hidden while a menu is open', async () => {
  const { page } = running;
  const frame = await overlay();
  // The bubble stays in the document while it is hidden, so its presence says nothing. With
  // `opacityProperty`, an opacity of 0 also counts as not visible.
  const untilSeen = (isSeen: boolean) =>
    frame.waitForFunction(
      (expected) =>
        document.querySelector('[aria-label="Floater TM"]')!.checkVisibility({ opacityProperty: true }) ===
        expected,
      {},
      isSeen,
    );
  await page.locator('[aria-label="Chapter: Untitled Chapter Actions"]').click();
  await untilSeen(false);
  await page.keyboard.press('Escape');
  await untilSeen(true);
});

test('a bubble can be opened and closed by keyboard', async () => {
  const { page } = running;
  await bubble('MQ');
  const frame = await overlay();
  await frame.focus('[aria-label="Floater MQ"]');
  await page.keyboard.press('Enter');
  // The opened floater must have the focus, since Tab goes on from there to the button that closes
  // it again.
  await frame.waitForSelector('[aria-label="Floater Mara Quill"]:focus');
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  await frame.waitForSelector('[aria-label="Floater MQ"]');
});

test('a card shows the details of its entry, and those that are changed meanwhile', async () => {
  const { call } = running;
  const createDetail = async (name: string, type: string) =>
    ((await call('loreFields.create', { novelId, name, type })) as { data: { id: string } }).data.id;
  const [place, owner] = [await createDetail('Place', 'line'), await createDetail('Owner', 'lore_reference')];
  // Each call writes both details, so the second one changes the place and repeats the same owner.
  const describe = (contents: string) =>
    call('loreEntries.update', ids['The Mill'], {
      changedFields: {
        [place]: { textarea: { contents } },
        [owner]: { reference: { entryIds: [ids['Mara Quill']] } },
      },
    });
  const shows = async (...words: string[]) =>
    (await overlay()).waitForFunction(
      (wanted) => wanted.every((word) => document.querySelector('[role=region]')?.textContent.includes(word)),
      {},
      words,
    );
  await describe('By the weir');
  await clickOn('TM');
  const preview = '[aria-label="Show preview floater The Mill"]';
  await (await (await overlay()).waitForSelector(preview))!.click();
  // `textContent` joins the label and the value without a space, hence `PlaceBy the weir`. This
  // also proves that the value stands right behind its own label.
  await shows('PlaceBy the weir', 'OwnerMara Quill');
  // The card stays open during this change and must show the new words without being opened again.
  await describe('On the hill');
  await shows('PlaceOn the hill');
  await (await overlay()).click('[aria-label="Show compact floater The Mill"]');
});

test('a character answers in its floater, in a single chat of the novel', async () => {
  const { page, call } = running;
  const frame = await overlay();
  await clickOn('MQ');
  await frame.waitForSelector('[aria-label="Show character chat for Mara Quill"]');
  // The chat is opened, closed and opened again before the program has answered.
  await frame.evaluate(async () => {
    // The three clicks happen within one call in the page, with only `await null` between them.
    // That lets pending promise callbacks run, but no answer of the program can arrive in between.
    for (const action of ['Show character chat for', 'Show compact floater', 'Show character chat for']) {
      document.querySelector<HTMLElement>(`[aria-label="${action} Mara Quill"]`)!.click();
      await null;
    }
  });
  // Fields that are disabled or hidden from screen readers do not count, since the writer cannot
  // type in them.
  const openField = 'textarea:not([disabled]):not([aria-hidden])';
  await frame.waitForSelector(`${openField}:focus`);
  await page.keyboard.type('Who are');
  // An unsent question is kept while the chat is closed, and then goes on at its end.
  await frame.click('[aria-label="Show compact floater Mara Quill"]');
  await frame.waitForSelector('textarea', { hidden: true });
  await frame.click('[aria-label="Show character chat for Mara Quill"]');
  await frame.waitForSelector(`${openField}:focus`);
  await page.keyboard.type(' you?');
  await page.keyboard.down('Control');
  await page.keyboard.press('Enter');
  await page.keyboard.up('Control');
  // The model of the tests answers with the question in capitals, so these words cannot be the
  // question itself.
  await frame.waitForFunction(() => document.body.textContent!.includes('WHO ARE YOU?'));
  // The reply is announced to screen readers.
  await frame.waitForFunction(() =>
    [...document.querySelectorAll('[role=status]')].some((news) => news.textContent.includes('Mara Quill')),
  );
  const { data } = (await call('chat.listConversations', { novelId })) as { data: { kind: string }[] };
  // Exactly one conversation is expected, although the chat was opened twice before the first
  // answer.
  expect(data.map(({ kind }) => kind)).toEqual(['character']);
});

test('after a click on the buttons of a character chat the writer goes on typing', async () => {
  const { page } = running;
  const frame = await overlay();
  const chat = '[aria-label="Chat with Mara Quill"]';
  const draft = `${chat} textarea:not([aria-hidden])`;
  await clickIntoText();
  // The caret is put at the end now, because ` Rain.` is typed there later without another click
  // into the text.
  await page.keyboard.press('End');
  await frame.locator(`${chat} textarea:not([disabled])`).fill('And when?');
  await clickAt(`${chat} button::-p-text(Send)`);
  // No click on the field comes before these letters, so they arrive only if the press on Send has
  // left the focus in the chat.
  await page.keyboard.type('At night?');
  await eventually(async () =>
    expect(await frame.$eval(draft, (field) => (field as HTMLTextAreaElement).value)).toBe('At night?'),
  );

  // The closed chat returns the focus to the manuscript.
  await frame.click('[aria-label="Show compact floater Mara Quill"]');
  await page.keyboard.type(' Rain.');
  expect(await page.$eval('.scene-text .ProseMirror', (text) => text.textContent)).toBe('Dusk. Rain.');
  await frame.click('[aria-label="Show character chat for Mara Quill"]');
  // The chat stays open with `At night?` as its draft, which the next test continues.
  await frame.waitForSelector(`${draft}:focus`);
});

test('letters for the chat of a character stay there while the writer uses the page below', async () => {
  const { page } = running;
  const frame = await overlay();
  const field = '[aria-label="Chat with Mara Quill"] textarea:not([aria-hidden])';
  const holds = (text: string) =>
    eventually(async () => expect(await frame.$eval(field, (area) => Reflect.get(area, 'value'))).toBe(text));
  // Clicks an element of the page below. The pointer leaves the floaters first, so that the layer
  // lets the click through.
  const press = async (selector: string) => {
    await page.mouse.move(700, 800);
    await eventually(async () => expect(await layerTakesMouse()).toBe('none'));
    await page.locator(selector).click();
  };
  await clickAt('[aria-label="Show compact floater Mara Quill"]');
  await clickIntoText();
  // The field is not there yet when the writer goes on with the question that they have begun.
  await clickAt('[aria-label="Show character chat for Mara Quill"]');
  // Typed at once, without a wait for the field. The letters must be kept and put behind the
  // draft, which makes `At night? Who`.
  await page.keyboard.type(' Who');
  await holds('At night? Who');
  await clickIntoText();
  await clickAt(field);
  await page.keyboard.press('End');
  await page.keyboard.type(' rang');
  await press('aside [role=tab][aria-label="Note Book"]');
  // The focus has been in the page below since the last press, yet the letters belong to the chat.
  // With ` rang`, ` the` and ` bell?` the draft grows to the sentence expected at the end.
  await page.keyboard.type(' the');
  await press('[aria-label="Chapter: Untitled Chapter Actions"]');
  await page.keyboard.press('Escape');
  await page.keyboard.type(' bell?');
  await holds('At night? Who rang the bell?');
});

test('a character answers in its floater while another one is still answering with another service', async () => {
  const { page, call } = running;
  const frame = await overlay();
  await pin('Tom Reed');
  await clickOn('TR');
  await frame.locator('[aria-label="Show character chat for Tom Reed"]').click();
  const openField = 'textarea:not([disabled]):not([aria-hidden])';
  const ask = async (name: string, question: string) => {
    await frame.locator(`[aria-label="Chat with ${name}"] ${openField}`).fill(question);
    await page.keyboard.down('Control');
    await page.keyboard.press('Enter');
    await page.keyboard.up('Control');
  };
  // The chat must exist before the list is read below, since its id is needed to give it another
  // connection.
  await frame.waitForSelector(`[aria-label="Chat with Tom Reed"] ${openField}`);
  const { data: other } = (await call('llmProviders.create', models.connection('lmstudio'))) as {
    data: { id: string };
  };
  const { data: chats } = (await call('chat.listConversations', { novelId })) as {
    data: { id: string; characterName: string }[];
  };
  // Only this chat moves to the second connection. The two characters then use different services,
  // so neither has to wait for the other.
  await call('chat.updateConversation', {
    conversationId: chats.find(({ characterName }) => characterName === 'Tom Reed')!.id,
    data: { providerConnectionId: other.id, modelId: 'model-a' },
  });

  // The pace slows the answer down and 60 sentences of 21 characters make it long, so that it is
  // still running when the second question is sent.
  Object.assign(models.setting, { pace: 50, play: () => ({ text: 'The bell rang again. '.repeat(60) }) });
  await ask('Mara Quill', 'What did you hear?');
  await frame.waitForFunction(() => document.body.textContent!.includes('The bell rang'));
  // Replaced only after the first answer has begun, so this short text goes to the second
  // question.
  models.setting.play = () => ({ text: 'Only the gulls.' });
  await ask('Tom Reed', 'And you?');
  await frame.waitForFunction(() => document.body.textContent!.includes('Only the gulls'));
  // The button to abort is there only while an answer is running, so it shows that the first
  // character has not finished.
  expect(await frame.$('[aria-label="Chat with Mara Quill"] button::-p-text(Abort)')).not.toBeNull();
  models.setting.pace = 0;
});

test('a question to a character that is not sent yet survives a reload', async () => {
  const { page } = running;
  const field = '[aria-label="Chat with Mara Quill"] textarea:not([disabled]):not([aria-hidden])';
  await (await overlay()).locator(field).fill('Where were you?');
  await Promise.all([page.waitForNavigation(), page.evaluate(() => location.reload())]);
  // The reload discards the frame and the chat has to load again, so both the frame and the field
  // are looked up at each try.
  await eventually(async () =>
    expect(await (await overlay()).$eval(field, (element) => (element as HTMLTextAreaElement).value)).toBe(
      'Where were you?',
    ),
  );
});
