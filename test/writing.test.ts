/*
 * Drives the running program from outside and checks what becomes of prose that a model writes
 * into scenes, beats and notes. A test seeds a fresh novel through the program's own calls, works
 * on it with clicks and keys, and compares the text on the page with the text in storage. The two
 * can differ for a while because saving lags behind typing, so stored text is mostly polled. The
 * program, its page and the model service are started once and shared, which makes the tests
 * depend on order: whoever changes the pace, the answer or the fault of the service has to put it
 * back for the next test.
 */
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { ai, floaterOverlay } from '#shared/channels/index';
import { type DocumentNode, docToPlainText } from '#shared/documents/index';
import type { Prompt } from '#shared/records/prompts';
import type { SceneRevision } from '#shared/records/revisions';
import type { Act, Scene } from '#shared/records/structure';
import type { UndoHistoryEntry } from '#shared/records/undo';
import { sendToWindow } from '../src/main/app/broadcast';
import { delayRequest } from './support/delayed-requests';
import { startModels } from './support/models';
import { startProgram } from './support/program';
import { patience as longest } from './support/waiting';

/** Writing with a model, in the running program: real pages and keys, and a service that answers over the wire. */
let models: Awaited<ReturnType<typeof startModels>>;
let program: Awaited<ReturnType<typeof startProgram>>;
/**
 * The one page that the tests share. Focus, open dialogs and the current route carry over from one
 * test to the next until something changes them.
 */
let page: Page;
/** A save comes two seconds after the last key, and the machine may be busy. */
const patience = { timeout: longest };
/**
 * The blank line makes two paragraphs of it, so in a scene it reads 'The river rose.|Nobody
 * slept.', while a summary or a note keeps it exactly as it stands here.
 */
const answer = 'The river rose.\n\nNobody slept.';
/** At it for as long as a test needs. */
const slowly = { pace: 150, play: () => ({ text: 'The river rose. '.repeat(500) }) };
/**
 * The setting the service starts with. Assigning it again restores pace and play after a test has
 * changed them, but not the fault, which needs its own reset to null.
 */
const quickly = { pace: 20, play: () => ({ text: answer }) };

/**
 * Takes the data out of the program's reply. The type is the caller's claim and is not checked at
 * run time, so a wrong type argument shows up only where the value is used.
 */
const call = async <Answer>(member: string, ...args: unknown[]) =>
  ((await program.call(member, ...args)) as { data: Answer }).data;

beforeAll(async () => {
  // The service has to run first, because the connection that is created below describes it.
  models = await startModels(quickly);
  program = await startProgram({ scripted: false });
  page = program.page;
  await page.setViewport({ width: 1300, height: 900 });
  // Tests move about by setting the hash, so the program must have reached its own first route
  // before one of them does.
  await page.waitForFunction(() => location.hash.startsWith('#/novels'));
  const { id } = await call<{ id: string }>('llmProviders.create', models.connection('ollama'));
  await call('llmProviders.test', id);
});
afterAll(async () => {
  // The question marks matter when the start itself fails: this still runs then, and one or both
  // of the variables may have no value.
  await program?.stop();
  await models?.stop();
});

/**
 * The smallest block that the scenes are built from: one text node under an id that the test
 * chooses.
 */
const paragraph = (text: string, id: string): DocumentNode => ({
  type: 'paragraph',
  attrs: { id },
  content: [{ type: 'text', text }],
});
/**
 * A beat holds its instructions as a paragraph of its own. That paragraph gets a derived id,
 * 'first text' for the beat 'first', so that the two nodes never share one. Tests find the beat on
 * the page by its data-id.
 */
const beat = (id: string): DocumentNode => ({
  type: 'beat',
  attrs: { id },
  content: [paragraph('Ann wakes her brother and they take the boat.', `${id} text`)],
});

/**
 * Bound to one scene, because the manuscript can show several editors at the same time.
 */
const textIn = (sceneId: string) => `[data-scene-id="${sceneId}"] .scene-text .ProseMirror`;

/** A novel with one scene, open in the manuscript. */
async function open(...content: DocumentNode[]) {
  // A new novel for every call keeps the tests from seeing each other's scenes and undo steps.
  const novel = await call<{ id: string }>('novels.create', { title: 'The Weir' });
  const [act] = await call<Act[]>('acts.getOutline', novel.id);
  // Relies on a new novel having an act with a chapter and a scene in it from the beginning.
  const { id } = act!.chapters![0]!.scenes![0]!;
  // The content is stored before the page goes to the novel, so the editor finds it when it loads
  // and no typing is needed.
  await call('scenes.update', id, { content: { type: 'doc', content } });
  await page.evaluate((hash) => {
    location.hash = hash;
  }, `#/novels/${novel.id}/manuscript/all`);
  // Helpers such as shown look the editor up at once and fail when it is missing, so the id is
  // handed out only after the editor is there.
  await page.waitForSelector(textIn(id));
  return id;
}

/** The text of the scene on the page, without the beats. */
const shown = (sceneId: string) =>
  page.$eval(textIn(sceneId), (text) =>
    [...text.children]
      .filter((block) => block.tagName === 'P')
      .map((block) => block.textContent)
      .join('|'),
  );
/**
 * The counterpart of shown, read from storage. It leaves out the beats and turns paragraph breaks
 * into the same sign, so 'It was late.\n\nMorning.' becomes 'It was late.|Morning.' and one
 * expected string serves both.
 */
async function stored(sceneId: string) {
  const { content } = await call<Scene>('scenes.getOne', sceneId);
  return docToPlainText(content, { excludeNodeTypes: ['beat'] }).replaceAll('\n\n', '|');
}
/**
 * The hash '#/novels/7/manuscript/all' splits into '#', 'novels', '7' and so on, which puts the id
 * at index 2. It works only while a page of a novel is open.
 */
const novelInSight = () => page.evaluate(() => location.hash.split('/')[2]);
/**
 * The locator waits until a matching button is visible, enabled and at rest, then clicks the first
 * one. So a press of Apply straight after generate also waits for the model to finish. The text
 * matches as a part, not as a whole.
 */
const press = (name: string) => page.locator(`.scene button::-p-text(${name})`).click();
const generate = () => press('General Prose Generation');
/**
 * The keys go to whatever has the focus. After a reload or a change of page the editor has to be
 * focused first, or the undo does not reach it.
 */
const undo = async () => {
  await page.keyboard.down('Control');
  await page.keyboard.press('z');
  await page.keyboard.up('Control');
};
/**
 * Places the caret behind the first occurrence of the words, counting those inside beats. The
 * words must lie within one text node, so they cannot span a bold part. If they are not found,
 * nothing is reported and the caret stays where the focus put it.
 */
const putCaretAfter = async (sceneId: string, words: string) => {
  await page.focus(textIn(sceneId));
  await page.evaluate(
    (selector, sought) => {
      // Walks text nodes in document order, because a selection is set by node and offset and not
      // by a position in the whole text.
      const texts = document.createTreeWalker(document.querySelector(selector)!, NodeFilter.SHOW_TEXT);
      while (texts.nextNode()) {
        const at = texts.currentNode.textContent!.indexOf(sought);
        // For 'Morning.' at the start of its node this gives offset 0 + 8, just behind the full
        // stop.
        if (at >= 0) return getSelection()!.collapse(texts.currentNode, at + sought.length);
      }
    },
    textIn(sceneId),
    words,
  );
};

/**
 * Starts a rewriting of the first scene and returns as soon as the last menu item is clicked.
 * Callers wait for Apply in the panel themselves when they need the finished text.
 */
const rewriteScene = async () => {
  await page.locator('[aria-label="Act 1 Chapter 1 Scene 1 Actions"]').click();
  await page.locator('[role=menuitem]::-p-text(Rewrite scene text)').click();
  await page.locator('[role=menuitem]::-p-text(Make longer)').click();
};

test('prose grows below a beat while the writer types, and is theirs once they take it', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('first'), paragraph('Morning.', 'b'));
  // Returns with the click, not with the answer, so the typing that follows overlaps with the
  // model's writing.
  await generate();
  await putCaretAfter(scene, 'Morning.');
  await page.keyboard.type(' Light came.', { delay: 20 });
  await page.locator('.scene button::-p-text(Apply)').wait();
  const whole = 'It was late.|The river rose.|Nobody slept.|Morning. Light came.';
  // No decision has been made yet: the prose already stands between the beat and the next
  // paragraph, and the check below finds it in storage too.
  expect(await shown(scene)).toBe(whole);
  await expect.poll(() => stored(scene), patience).toBe(whole);

  await press('Apply');
  expect(await shown(scene)).toBe(whole);
  // Undo removes the accepted prose as a whole but leaves ' Light came.', although those words
  // were typed after the generation had begun.
  await undo();
  await expect.poll(() => shown(scene), patience).toBe('It was late.|Morning. Light came.');
  await expect.poll(() => stored(scene), patience).toBe('It was late.|Morning. Light came.');
});

/** The scene's blocks, with what is bold in them between stars. */
async function storedWithForm(sceneId: string) {
  const { content } = await call<{ content: DocumentNode }>('scenes.getOne', sceneId);
  // Goes down through the nodes: a bold text node gives its words between stars, a plain one its
  // words, and other nodes the joined words of their children. 'Nobody ', bold 'ever' and '
  // slept.' become 'Nobody *ever* slept.'.
  const wordsOf = ({ text, marks, content = [] }: DocumentNode): string =>
    marks?.some(({ type }) => type === 'bold') ? `*${text}*` : (text ?? content.map(wordsOf).join(''));
  // Keeps one string per block instead of joining them, so a test can compare the result with a
  // list.
  return content.content!.filter(({ type }) => type !== 'beat').map(wordsOf);
}
/**
 * The caret must stand directly behind the word, since the selection grows to the left by one
 * letter per key, four of them for 'ever'.
 */
const makeBold = async (word: string) => {
  await page.keyboard.down('Shift');
  for (const _ of word) await page.keyboard.press('ArrowLeft');
  await page.keyboard.up('Shift');
  await page.keyboard.down('Control');
  await page.keyboard.press('b');
  await page.keyboard.up('Control');
  // Collapses the selection to its right end, so that a later key does not replace the word.
  await page.keyboard.press('ArrowRight');
};

test('prose that waits for a decision is in the scene, and the next beat goes on from it', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('first'), beat('next'));
  await generate();
  await page.locator('.scene button::-p-text(Apply)').wait();
  // The first beat now offers Apply in place of this button, so the same press reaches the second
  // beat.
  await generate();
  await expect.poll(() => page.$$('.scene button::-p-text(Apply)'), patience).toHaveLength(2);
  // The newest chat request belongs to the second beat. Its body has to contain the first beat's
  // prose, although nobody has accepted that yet.
  const told = JSON.stringify(models.asked.findLast(({ path }) => path === '/api/chat')!.body);
  expect(told).toContain('Nobody slept.');
  const whole = 'It was late.|The river rose.|Nobody slept.|The river rose.|Nobody slept.';
  await expect.poll(() => stored(scene), patience).toBe(whole);

  // Each of them is one step, whatever the scene's history has met meanwhile.
  await putCaretAfter(scene, 'late.');
  await page.keyboard.type(' Ann');
  // Waits until the typed word is saved. Without this the undo could come first, and the saved
  // text would never show that the word had been there.
  await expect.poll(() => stored(scene), patience).toContain('Ann');
  await undo();
  // Two presses for two beats: the first Apply disappears once it is taken, and the next press
  // finds the other one.
  await press('Apply');
  await press('Apply');
  // The two passages were accepted one after the other, so two undos are needed, and each takes
  // back two paragraphs at once.
  await undo();
  await expect.poll(() => stored(scene), patience).toBe('It was late.|The river rose.|Nobody slept.');
  await undo();
  await expect.poll(() => stored(scene), patience).toBe('It was late.');
  // One undo more than there are accepted passages. The paragraph that the scene was opened with
  // has to survive it.
  await undo();
  expect(await stored(scene)).toBe('It was late.');
});

test('words that are typed between those of a model are accepted or discarded with them', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('within'), paragraph('Morning.', 'b'));
  // Changes the waiting prose in three ways: a word inside a sentence, words at the very start of
  // a paragraph, and a new paragraph between the two of the model. The edges are where typed words
  // could most easily be taken for text outside the passage.
  const writeWithin = async () => {
    await generate();
    await page.locator('.scene button::-p-text(Apply)').wait();
    await putCaretAfter(scene, 'Nobody');
    await page.keyboard.type(' ever');
    // Home goes to the start of the visible line, which is the start of the paragraph here because
    // the sentence fits on one line.
    await page.keyboard.press('Home');
    await page.keyboard.type('That night ');
    await putCaretAfter(scene, 'The river rose.');
    await page.keyboard.press('Enter');
    await page.keyboard.type('It rained.');
  };
  const whole = 'It was late.|The river rose.|It rained.|That night Nobody ever slept.|Morning.';
  await writeWithin();
  await expect.poll(() => stored(scene), patience).toBe(whole);
  await press('Discard');
  await expect.poll(() => stored(scene), patience).toBe('It was late.|Morning.');
  // The first paragraph, the beat and the last one. Counting the blocks also catches an empty
  // paragraph that a comparison of saved text might not show.
  expect(await page.$$(`${textIn(scene)} > *`)).toHaveLength(3);

  // The same edits again, accepted this time: the one undo has to remove the writer's insertions
  // together with the model's words.
  await writeWithin();
  await press('Apply');
  await undo();
  await expect.poll(() => shown(scene), patience).toBe('It was late.|Morning.');
  await expect.poll(() => stored(scene), patience).toBe('It was late.|Morning.');
});

// Two ways to lose the editor. The first changes the route and comes back within the running page,
// the second throws the page's memory away. There the wait for the navigation is set up together
// with the reload, so that it cannot be missed.
test.each([
  ['leaves the page', () => program.go('/settings').then(() => page.goBack())],
  ['loads it anew', () => Promise.all([page.waitForNavigation(), page.evaluate(() => location.reload())])],
])(
  'who %s while prose waits finds it as their own, with its form, and can still take it back',
  async (_, leave) => {
    const scene = await open(paragraph('It was late.', 'a'), beat('left'));
    await generate();
    await page.locator('.scene button::-p-text(Apply)').wait();
    await putCaretAfter(scene, 'Nobody');
    await page.keyboard.type(' ever', { delay: 20 });
    await makeBold('ever');
    await leave();
    await page.waitForSelector(textIn(scene));
    // The beat offers to generate again, which means that no decision is open any more and the
    // prose counts as the writer's.
    await page.locator('.scene button::-p-text(General Prose Generation)').wait();
    const whole = ['It was late.', 'The river rose.', 'Nobody *ever* slept.'];
    expect(await shown(scene)).toBe('It was late.|The river rose.|Nobody ever slept.');
    await expect.poll(() => storedWithForm(scene), patience).toEqual(whole);
    // The editor is a new one after either way of leaving, so it needs the focus before the undo.
    // That the undo still works shows that the step outlives the page.
    await page.focus(textIn(scene));
    await undo();
    await expect.poll(() => shown(scene), patience).toBe('It was late.');
    await expect.poll(() => stored(scene), patience).toBe('It was late.');
  },
);

test('prose is stored while it is written: a page that is lost in the middle of it keeps the words so far', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('cut short'));
  // Makes the answer last long enough for a save to fall into the middle of it. The setting is
  // shared, hence the return to the quick one below.
  Object.assign(models.setting, slowly);
  await generate();
  await expect.poll(() => stored(scene), patience).toContain('The river rose.');
  // What storage holds while the model still writes. More may be saved before the page is gone, so
  // the text after the reload has to begin with these words and need not equal them.
  const kept = await stored(scene);
  await Promise.all([page.waitForNavigation(), page.evaluate(() => location.reload())]);
  Object.assign(models.setting, quickly);
  await page.waitForSelector(textIn(scene));
  expect((await shown(scene)).startsWith(kept)).toBe(true);
});

test('leaving the page brings the old passage back, unless the writer has written in the new one', async () => {
  const scene = await open(paragraph('It was late.', 'a'));
  const { content } = await call<Scene>('scenes.getOne', scene);
  await call('sceneRevisions.create', { sceneId: scene, content });
  const leave = async () => {
    await program.go('/settings');
    await page.goBack();
    await page.waitForSelector(textIn(scene));
  };
  // A locator looks for its element only when it is used, so it can be made before the panel
  // exists and serves for later panels as well.
  const discard = page.locator('[data-testid=scene-rewrite-panel] button::-p-text(Discard)');
  await rewriteScene();
  await page.locator('[data-testid=scene-rewrite-panel] button::-p-text(Apply)').wait();
  await leave();
  // The rewriting was complete but undecided and untouched, so leaving counts as a rejection.
  expect(await shown(scene)).toBe('It was late.');

  const changed = 'The river rose.|Nobody ever slept.';
  // The same edit with two endings. Discard comes first because it restores the old text, from
  // which the second round starts again. Leaving comes last because the checks below the loop need
  // its result.
  for (const end of [() => discard.click(), leave]) {
    await rewriteScene();
    await page.locator('[data-testid=scene-rewrite-panel] button::-p-text(Apply)').wait();
    await putCaretAfter(scene, 'Nobody');
    await page.keyboard.type(' ever');
    await expect.poll(() => stored(scene), patience).toBe(changed);
    // The writer pauses.
    await call('sceneRevisions.keepTyped');
    await end();
    // Compares the functions themselves: after leaving, the edited rewriting stays, while after
    // Discard the old passage is back.
    await expect.poll(() => stored(scene), patience).toBe(end === leave ? changed : 'It was late.');
  }
  expect(await shown(scene)).toBe(changed);
  // One step leads to it, and none back and forth before.
  const steps = await call<UndoHistoryEntry[]>('undoHistory.list', { novelId: await novelInSight() });
  // Three rewritings were begun, one left untouched, one discarded and one kept with the writer's
  // word in it. Only the kept one may stand in the history.
  expect(steps.filter(({ actionType }) => actionType === 'scene.content.revision')).toHaveLength(1);
  await page.focus(textIn(scene));
  await undo();
  await expect.poll(() => stored(scene), patience).toBe('It was late.');
});

test('the prose of a deleted beat stays, and the next undo brings the beat back', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('gone'), paragraph('Morning.', 'b'));
  await generate();
  await page.locator('.scene button::-p-text(Apply)').wait();
  // The beat is deleted while its prose still waits for a decision, so what has to be settled is
  // the fate of words whose buttons disappear with it.
  await page.locator('.scene [aria-label="Delete Beat"]').click();
  const whole = 'It was late.|The river rose.|Nobody slept.|Morning.';
  await page.waitForSelector('[data-id=gone]', { hidden: true });
  await expect.poll(() => stored(scene), patience).toBe(whole);
  await undo();
  await page.waitForSelector('[data-id=gone]');
  expect(await shown(scene)).toBe(whole);
});

test('a double click on the buttons of a beat counts once', async () => {
  const scene = await open(beat('twice'));
  // If the second click counted, it could hit whatever has taken the button's place after the
  // first, such as a button that belongs to the next state of the beat.
  const pressTwice = (name: string) =>
    page.locator(`.scene button::-p-text(${name})`).click({ count: 2, delay: 100 });
  // Reads the labels of the choices that are switched on. A stray second click on one of them
  // would add to the list or empty it.
  const chosen = () => page.$$eval('.scene [aria-pressed=true]', (all) => all.map((one) => one.textContent));
  await press('800 words');
  await pressTwice('General Prose Generation');
  await pressTwice('Apply');
  expect(await shown(scene)).toBe('The river rose.|Nobody slept.');
  // The choices are read after the beat shows its usual buttons again, since accepting changes
  // what stands there.
  await page.locator('.scene button::-p-text(General Prose Generation)').wait();
  expect(await chosen()).toEqual(['800 words']);
});

test('after accepting the prose of a beat the caret is below it', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('entered'), paragraph('Morning.', 'b'));
  // The caret starts inside the beat's instructions. The test with two undos starts outside them,
  // and there the caret stays where it was.
  await putCaretAfter(scene, 'take the boat.');
  await generate();
  await press('Apply');
  // Typed without a click, so the words land wherever accepting has put the caret: at the end of
  // the last new paragraph and not in 'Morning.'.
  await page.keyboard.type(' The boat did not come.');
  expect(await shown(scene)).toBe(
    'It was late.|The river rose.|Nobody slept. The boat did not come.|Morning.',
  );
});

test('two undos at once take back the letter that was typed, then the prose before it', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('quick'), paragraph('Morning.', 'b'));
  // The beat's text names Ann, so this entry gives the scene a mention while the undo steps are
  // made.
  await call('loreEntries.create', { novelId: await novelInSight(), name: 'Ann', type: 'character' });
  // The caret is outside the beat, and accepting must not move it: the '!' that is typed later
  // ends up behind 'late.' and not below the prose.
  await putCaretAfter(scene, 'late.');
  await generate();
  await press('Apply');
  // One letter: a slow machine makes several steps of a word.
  await page.keyboard.type('!');
  expect(await shown(scene)).toBe('It was late.!|The river rose.|Nobody slept.|Morning.');
  await undo();
  // Follows without waiting for the first to take effect, as when a writer holds the keys and
  // presses quickly.
  await undo();
  await expect.poll(() => shown(scene), patience).toBe('It was late.|Morning.');
  await expect.poll(() => stored(scene), patience).toBe('It was late.|Morning.');

  // One undo too many shows the history, which keeps no click from the page.
  await undo();
  await page.waitForSelector('[role=menu]');
  // The menu of the history is still open here, and this click has to reach the beat all the same.
  await generate();
  // The buttons move down as long as the prose grows.
  await page.locator('.scene button::-p-text(Apply)').wait();
  await press('Discard');
  await page.keyboard.type(' No.');
  expect(await shown(scene)).toBe('It was late. No.|Morning.');
});

test('a beat that was folded when the novel was opened writes as soon as it is unfolded', async () => {
  // The attributes are replaced as a whole and not merged, so the id has to be given again next to
  // the fold.
  const scene = await open({ ...beat('folded'), attrs: { id: 'folded', collapsed: true } });
  await press('Show');
  await generate();
  await press('Apply');
  expect(await shown(scene)).toBe('The river rose.|Nobody slept.');
});

test('the button beside a prompt stays where it is while the page learns how much the model can read', async () => {
  await open(beat('still'));
  // Both the button and the label beside it have to be drawn before the position is measured, or
  // the label's arrival would count as a movement.
  const [button] = await Promise.all([
    page.waitForSelector('.scene button[aria-label="Open Prompt Actions"]'),
    page.waitForSelector('.scene ::-p-text(General Prose Generation)'),
  ]);
  const { x } = (await button!.boundingBox())!;
  // This text appears once the page knows the size of the model's context. The position must then
  // be exactly the one from before.
  await page.waitForSelector('.scene ::-p-text(/ 9,000)');
  expect((await button!.boundingBox())!.x).toBe(x);
});

test('a warning goes with the key that mends its cause, and the button below stays where it is', async () => {
  // A beat with an empty paragraph, which is what calls the warning up.
  await open({ type: 'beat', attrs: { id: 'fresh' }, content: [{ type: 'paragraph' }] });
  const warning = '.scene li::-p-text(The beat is)';
  await page.waitForSelector(warning);
  await page.locator('[data-id=fresh] p').click();
  await page.keyboard.type('Ann walks down to the mill.');
  // Looks once and does not wait: the warning has to be gone by the time the last key is handled,
  // not at some later point.
  expect(await page.$(warning)).toBeNull();
});

test('the estimate that is stored for a beat is small, also when its text is long', async () => {
  // Twenty characters fifteen times make 300, so an estimate that repeated the text several times
  // would exceed the limit of 500 below.
  await open({ ...beat('long'), content: [paragraph('They take the boat. '.repeat(15), 'long text')] });
  // The entry is kept under the beat's id. Its length is undefined until something is stored, and
  // the poll goes on until there is a number above 0.
  const remembered = () =>
    page.evaluate(() => localStorage.getItem('tamberlyn:beat:context-estimate:long')?.length);
  await expect.poll(remembered, patience).toBeGreaterThan(0);
  expect(await remembered()).toBeLessThan(500);
});

test('a beat whose connection is switched off is written by the default model, and the writer hears of it', async () => {
  // A second connection, complete but switched off. The beat below names it as its own, which
  // forces the program to choose another.
  const off = await call<{ id: string }>('llmProviders.create', {
    ...models.connection('openai'),
    enabled: false,
  });
  const attrs = { id: 'switched off', model: { connectionId: off.id, modelId: 'model-b' } };
  const scene = await open({ ...beat('switched off'), attrs });
  // The notice has to come before anything is generated, so the writer knows which model will
  // write.
  await page.locator('.MuiSnackbar-root ::-p-text(Reverted to provider default)').wait();
  await generate();
  await press('Apply');
  expect(await shown(scene)).toBe('The river rose.|Nobody slept.');
  // Connections belong to the program and not to the novel, so this one would stay for the tests
  // that follow. One of them takes the first connection in the list.
  await call('llmProviders.remove', off.id);
});

test('the choices of a beat are kept, also when the writer leaves at once', async () => {
  const scene = await open(beat('chosen'));
  await press('400 words');
  // Leaves directly after the click, without giving the delayed save its time, so the choice is
  // kept only if leaving saves it.
  await program.go(`/novels/${await novelInSight()}/storyboard`);
  const chosen = async () => {
    const { content } = await call<{ content: DocumentNode }>('scenes.getOne', scene);
    // The beat is the first block of the scene. Before the save it may have no inputs, which
    // counts as an empty list and lets the poll continue.
    return Object.values(content.content![0]!.attrs!.inputs ?? {});
  };
  await expect.poll(chosen, patience).toHaveLength(1);
});

test('a caret that moves in the very moment in which the model writes stays where it was put', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('moment'), paragraph('Morning.', 'b'));
  Object.assign(models.setting, slowly);
  await generate();
  // The call is pending but no longer processing, which is the state in which its words arrive.
  // The selector isWriting further down stands for the same moment.
  await page.waitForSelector('.ProseMirror [data-ai-call][data-is-pending]:not([data-is-processing])');
  // A busy page tells of a caret late: here not before the model has written on.
  await page.evaluate(() => {
    // Holds back the browser's own events and lets those pass that a script dispatches.
    const hold = (event: Event) => event.isTrusted && event.stopImmediatePropagation();
    // Listening on the window in the capture phase comes before the listeners on the document, so
    // the editor does not hear of the caret.
    window.addEventListener('selectionchange', hold, true);
    // The release is stored on the window because it is needed in a later evaluate, and removing a
    // listener takes the same function and the same capture flag.
    Object.assign(window, { letGo: () => window.removeEventListener('selectionchange', hold, true) });
  });
  const before = await shown(scene);
  await putCaretAfter(scene, 'Morning.');
  // Waits until the model has added words after the caret was moved. Only then has the editor
  // redrawn itself with an outdated idea of the selection.
  await expect.poll(() => shown(scene), patience).not.toBe(before);
  const caret = await page.evaluate(() => {
    (window as unknown as { letGo(): void }).letGo();
    return getSelection()!.focusNode!.textContent;
  });
  expect(caret).toBe('Morning.');
  // Ends the long answer before the quick setting returns, so that it does not run on into the
  // next test.
  await press('Stop');
  Object.assign(models.setting, quickly);
});

test('the preview is there again after a text that was begun from it', async () => {
  await open(beat('seen'));
  const openTweaker = async () => {
    await page.locator('.scene button[aria-label="Open Prompt Actions"]').click();
    await page.locator('[role=menuitem]::-p-text(Tweak and Preview)').click();
  };
  await openTweaker();
  await page.locator('[role=dialog] button[value=preview]').click();
  await page.locator('[role=dialog] [aria-label="System Message"]').wait();
  await page.locator('[role=dialog] button::-p-text(Generate)').click();
  await press('Discard');
  // Opened for the second time, the dialog has to show the preview by itself: the tab is not
  // clicked again.
  await openTweaker();
  await page.locator('[role=dialog] [aria-label="System Message"]').wait();
  await page.keyboard.press('Escape');
  // A dialog that is still closing would lie over the page that the next test clicks on.
  await page.waitForSelector('[role=dialog]', { hidden: true });
});

test('a text that was stopped, tried again and discarded leaves nothing behind', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('second'));
  Object.assign(models.setting, slowly);
  await generate();
  await page.waitForSelector('.ProseMirror [data-ai-call][data-is-pending]:not([data-is-processing])');
  // Turned into plain JSON, because the rectangle itself does not leave the page as an object that
  // can be compared.
  const place = () =>
    page.$eval('.scene ::-p-text(Discard)', (button) => button.getBoundingClientRect().toJSON());
  const whileWriting = await place();
  await press('Stop');
  await page.locator('.scene button::-p-text(Apply)').wait();
  // A button that moved now would slip away from under the pointer.
  expect(await place()).toEqual(whileWriting);
  await press('Retry');
  await page.waitForSelector('.ProseMirror [data-ai-call][data-is-pending]:not([data-is-processing])');
  // Discards in the middle of writing, without a stop before it, so the running call and the words
  // that have arrived must both go.
  await press('Discard');
  await page.locator('.scene button::-p-text(General Prose Generation)').wait();
  expect(await shown(scene)).toBe('It was late.');
  // Looks at the service instead of the page: the map empties only when no request is being
  // answered, so a call that merely vanished from view would be noticed.
  await expect.poll(() => [...models.answering.values()], patience).toEqual([]);
  Object.assign(models.setting, quickly);
  expect(await stored(scene)).toBe('It was late.');
});

test('a stop before the first word leaves no decision open', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('still'));
  // With this fault no word arrives, which leaves time to press Stop before the first one.
  models.setting.fault = 'silent';
  await generate();
  await press('Stop');
  await page.locator('.scene button::-p-text(General Prose Generation)').wait();
  // The same again for the rewriting of a scene, which has its own panel and its own Stop.
  await rewriteScene();
  await page.locator('[data-testid=scene-rewrite-panel] button::-p-text(Stop)').click();
  await page.waitForSelector('[data-testid=scene-rewrite-panel]', { hidden: true });
  // The fault is not part of the quick setting, so it is taken away by hand.
  models.setting.fault = null;
  expect(await page.$('.scene button::-p-text(Apply)')).toBeNull();
  // Writing and saving must still work. A decision that had stayed open unseen could show itself
  // here.
  await putCaretAfter(scene, 'late.');
  await page.keyboard.type(' Nobody came.');
  await expect.poll(() => stored(scene), patience).toBe('It was late. Nobody came.');
});

test('a request that is cancelled in the list of jobs before its first word leaves the beat as it was', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('silent'));
  models.setting.fault = 'silent';
  await generate();
  await page.locator('[data-testid=app-state-indicator]').click();
  await page.locator('[data-ai-job-status=running] button::-p-text(Cancel)').click();
  await page.waitForSelector('[data-ai-job-status=cancelled]');
  // The button has gone, and the list takes its focus back a moment later.
  await page.waitForFunction(() => document.activeElement !== document.body);
  await page.keyboard.press('Escape');
  await page.waitForSelector('[data-ai-job-status]', { hidden: true });
  models.setting.fault = null;
  // The same beat is used again: a cancelled job must leave it neither blocked nor waiting for an
  // answer.
  await generate();
  await press('Apply');
  expect(await shown(scene)).toBe('It was late.|The river rose.|Nobody slept.');
});

test('a selected passage is rewritten in its place, and comes back when the writer likes it better', async () => {
  const scene = await open(paragraph('It was late and cold.', 'a'));
  const rewrite = async () => {
    await putCaretAfter(scene, 'late');
    await page.keyboard.down('Shift');
    // Nine keys for ' and cold', starting from the caret behind 'late'. The space is selected too,
    // the full stop is not.
    for (const _ of ' and cold') await page.keyboard.press('ArrowRight');
    await page.keyboard.up('Shift');
    await page.locator('[aria-label="Rewrite selected text"]').click();
    await page.locator('[role=menuitem]::-p-text(Make longer)').click();
    await page.locator('[data-testid=scene-rewrite-panel] button::-p-text(Apply)').wait();
  };
  await rewrite();
  // The space before the selected words is kept and the full stop after them was never selected:
  // 'It was late', a space, the two paragraphs of the answer, then '.'. Hence the two full stops
  // at the end.
  expect(await shown(scene)).toBe('It was late The river rose.|Nobody slept..');
  await press('Discard');
  expect(await shown(scene)).toBe('It was late and cold.');
  await rewrite();
  await press('Apply');
  await expect.poll(() => stored(scene), patience).toBe('It was late The river rose.|Nobody slept..');
  await undo();
  await expect.poll(() => stored(scene), patience).toBe('It was late and cold.');
  await expect.poll(() => shown(scene), patience).toBe('It was late and cold.');

  // A rewritten passage that is deleted without a decision does not block the next one.
  await rewrite();
  await page.focus(textIn(scene));
  await page.keyboard.down('Control');
  await page.keyboard.press('a');
  await page.keyboard.up('Control');
  await page.keyboard.press('Delete');
  await page.keyboard.type('So late and cold.');
  // The first passage is gone from the text without Apply or Discard. If it still counted as open,
  // this rewriting could not begin.
  await rewrite();
  expect(await shown(scene)).toBe('So late The river rose.|Nobody slept..');
});

test('a rewritten text that was deleted comes back with its choices, whatever was asked for meanwhile', async () => {
  const scene = await open(paragraph('It was late.', 'a'));
  await rewriteScene();
  await page.locator('[data-testid=scene-rewrite-panel] button::-p-text(Apply)').wait();
  await page.focus(textIn(scene));
  await page.keyboard.down('Control');
  await page.keyboard.press('a');
  await page.keyboard.up('Control');
  await page.keyboard.press('Delete');
  // Asks for a rewriting of a scene that has just been emptied. It ends in a message, and it must
  // not displace what the undo needs.
  await rewriteScene();
  await page.waitForSelector('.MuiSnackbar-root');
  await page.focus(textIn(scene));
  await undo();
  // The panel returns together with the text. Discard still has to know the original passage,
  // although another request came in between.
  await page.locator('[data-testid=scene-rewrite-panel] button::-p-text(Discard)').click();
  expect(await shown(scene)).toBe('It was late.');
});

test('the words that were marked are rewritten, whatever a model writes above while the writer still thinks', async () => {
  const scene = await open(beat('above'), paragraph('It was late and cold.', 'a'));
  await putCaretAfter(scene, 'late');
  await page.keyboard.down('Shift');
  for (const _ of ' and cold') await page.keyboard.press('ArrowRight');
  await page.keyboard.up('Shift');
  await page.locator('[aria-label="Rewrite selected text"]').click();
  await page.locator('[role=menuitem]::-p-text(Custom instruction)').click();
  // The dialog takes the focus a moment after it opens, and keys typed before that would go
  // elsewhere.
  await page.waitForFunction(() => document.activeElement?.matches('[role=dialog] textarea'));
  await page.keyboard.type('As a river.');
  // The dialog lies over the button of the beat.
  await page.$eval('.scene button::-p-text(General Prose Generation)', (button) =>
    (button as HTMLElement).click(),
  );
  // The finished prose has pushed the marked words down by two paragraphs before the rewriting
  // starts, so remembered positions would be out of date.
  await page.waitForSelector('.scene button::-p-text(Apply)');
  await page.locator('[role=dialog] button::-p-text(Start the rewrite)').click();
  await page.locator('[data-testid=scene-rewrite-panel] button::-p-text(Apply)').click();
  await press('Discard');
  // The passage was replaced at ' and cold' in the last paragraph, and the beat's own prose,
  // discarded afterwards, is gone from above it.
  await expect.poll(() => stored(scene), patience).toBe('It was late The river rose.|Nobody slept..');
});

/** Long enough to have a line at the foot of the window. */
const manyLines = () =>
  open(...Array.from({ length: 30 }, (_, index) => paragraph(`The river rose ${index}.`, `line ${index}`)));

test('the buttons of a beat that is written at the foot of the window are in sight', async () => {
  const scene = await manyLines();
  // The twentieth block is the line with the number 19, since the numbers begin at 0. It is
  // brought to the lower edge, so whatever appears below it starts out of view.
  await page.$eval(`${textIn(scene)} > :nth-child(20)`, (line) => line.scrollIntoView({ block: 'end' }));
  await putCaretAfter(scene, 'rose 19.');
  await page.keyboard.press('Enter');
  // The sign and the space at the start of a paragraph turn it into a beat. The content had none,
  // so the button measured below belongs to this one.
  await page.keyboard.type('| Ann rows.', { delay: 20 });
  const room = () =>
    page.$eval('.scene button::-p-text(General Prose Generation)', (button) => {
      const { bottom } = button.getBoundingClientRect();
      // The distance from the button to the foot of the window, negative while the button is below
      // it.
      return innerHeight - bottom;
    });
  await expect.poll(room, patience).toBeGreaterThan(0);
});

test('the words that were rewritten at the foot of the window can be read beside the button that takes them', async () => {
  const scene = await manyLines();
  await page.$eval(`${textIn(scene)} > :nth-child(20)`, (line) => line.scrollIntoView({ block: 'end' }));
  // The caret stands before the full stop, so Shift and Home select 'The river rose 19' without
  // it.
  await putCaretAfter(scene, 'rose 19');
  await page.keyboard.down('Shift');
  await page.keyboard.press('Home');
  await page.keyboard.up('Shift');
  await page.locator('[aria-label="Rewrite selected text"]').click();
  await page.locator('[role=menuitem]::-p-text(Make longer)').click();
  await page.locator('[data-testid=scene-rewrite-panel] button::-p-text(Apply)').wait();
  const room = () =>
    page.evaluate(() => {
      // The last marked element is the end of the rewritten words, which is the part that the
      // panel could cover.
      const words = [...document.querySelectorAll('[data-ai-call]')].at(-1)!.getBoundingClientRect();
      const panel = document.querySelector('[data-testid=scene-rewrite-panel]')!.getBoundingClientRect();
      return panel.top - words.bottom;
    });
  await expect.poll(room, patience).toBeGreaterThan(0);
  await page.locator('[data-testid=scene-rewrite-panel] button::-p-text(Discard)').click();
});

test('a button under the pointer stays there when the rewritten words are complete', async () => {
  const scene = await manyLines();
  // The buttons beside a scene stay in the window while it scrolls, but not at its beginning.
  const lowest = await page.$eval(textIn(scene), (text) => {
    window.scrollTo(0, 0);
    const isSeen = (line: Element) => line.getBoundingClientRect().bottom < innerHeight;
    // The last line that fits into the window completely. Its index is also the number in its
    // text, which is how the caret finds it next.
    return [...text.children].findLastIndex(isSeen);
  });
  // A number such as 1 also occurs at the start of 10, but the search takes the first match, and
  // the lower number stands higher up.
  await putCaretAfter(scene, `rose ${lowest}`);
  await page.keyboard.down('Shift');
  await page.keyboard.press('Home');
  await page.keyboard.up('Shift');
  // Slow enough that the position can be measured before the answer is complete. The answer itself
  // stays the short one.
  models.setting.pace = 300;
  await page.locator('[aria-label="Rewrite selected text"]').click();
  await page.locator('[role=menuitem]::-p-text(Make longer)').click();
  await page.waitForSelector('[data-ai-call]');
  const actions = '[aria-label="Act 1 Chapter 1 Scene 1 Actions"]';
  await page.locator(actions).hover();
  const top = () => page.$eval(actions, (button) => button.getBoundingClientRect().top);
  const before = await top();
  await page.locator('[data-testid=scene-rewrite-panel] button::-p-text(Apply)').wait();
  // Two frames, so the page has been laid out and drawn at least once since the panel changed.
  // Measured earlier, a jump could be missed.
  await page.evaluate(
    () => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))),
  );
  expect(await top()).toBe(before);
  Object.assign(models.setting, quickly);
  await page.locator('[data-testid=scene-rewrite-panel] button::-p-text(Discard)').click();
});

test('after Retry by keyboard the focus is on Stop', async () => {
  await open(paragraph('It was late.', 'a'));
  await rewriteScene();
  const panel = '[data-testid=scene-rewrite-panel]';
  await page.locator(`${panel} button::-p-text(Apply)`).wait();
  // Set before Retry, so that the second attempt brings no word and Stop stays for as long as it
  // is needed.
  models.setting.fault = 'silent';
  const again = await page.waitForSelector(`${panel} button::-p-text(Retry)`);
  await again!.focus();
  await page.keyboard.press('Enter');
  await page.waitForSelector(`${panel} button::-p-text(Stop)`);
  // Nothing is focused by the test here. The key ends the rewriting only if the focus has moved to
  // Stop by itself, and otherwise the wait below runs out.
  await page.keyboard.press('Enter');
  await page.waitForSelector(panel, { hidden: true });
  models.setting.fault = null;
});

test('the summary follows the prose that the writer takes, and goes back with it unless they have gone on in it', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('third'));
  const novelId = await novelInSight();
  const prompts = await call<Prompt[]>('prompts.getList', { page: 1, perPage: 200 });
  const { id: regeneratePromptId } = prompts.find(({ type }) => type === 'scene_summarization')!;
  // With this mode the summary is written anew when prose is accepted. The setting is saved for
  // this novel and does not touch the other tests.
  const autoSummarySettings = { mode: 'regenerate', regeneratePromptId, updatePromptId: null, model: null };
  await call('novelPreferences.save', { novelId, autoSummarySettings });
  await generate();
  await press('Apply');
  const summary = async () => (await call<Scene>('scenes.getOne', scene)).summary;
  // The summary is plain text, so it equals the answer with its blank line and has no '|'. It also
  // proves that the newest chat request, read next, is the one for the summary.
  await expect.poll(summary, patience).toBe(answer);
  // The instructions of a beat are no part of the story.
  const told = JSON.stringify(models.asked.findLast(({ path }) => path === '/api/chat')!.body);
  expect(told).toContain('The river rose.');
  expect(told).not.toContain('Ann wakes her brother');
  // The button in the message takes back the prose and its summary together.
  await page.locator('.MuiSnackbar-root button::-p-text(Undo)').click();
  await expect.poll(() => stored(scene), patience).toBe('It was late.');
  expect(await summary()).toBeFalsy();

  await generate();
  await press('Apply');
  // The caret is at the end of the accepted prose, so this removes the full stop and the writer
  // continues the model's sentence.
  await page.keyboard.press('Backspace');
  await page.keyboard.type(', and the boat did not come.');
  await page.locator('.MuiSnackbar-root button::-p-text(Undo)').click();
  // The same button now takes back the summary alone: the prose has the writer's words in it and
  // stays.
  await expect.poll(summary, patience).toBeFalsy();
  const whole = 'It was late.|The river rose.|Nobody slept, and the boat did not come.';
  await expect.poll(() => stored(scene), patience).toBe(whole);
});

test('a summary that the writer asks for is waited for on each page, and theirs comes back with an undo', async () => {
  const scene = await open(paragraph('It was late.', 'a'));
  await page.locator('.outline-panel .summary-text').click();
  await page.keyboard.type('Ann waits.');
  let release = () => {};
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  // Holds the request for the summary until release is called, which gives the test time to change
  // pages while it is under way.
  delayRequest(program, ai.generateSceneSummary.channel, () => released);
  await page.locator('[aria-label="Act 1 Chapter 1 Scene 1 Actions"]').click();
  await page.locator('[role=menuitem]::-p-text(Summarize the Scene)').click();
  await page.locator('[role=menuitem]::-p-text(Scene Summary)').click();
  await page.waitForSelector('.scene-summary-progress');
  const novelId = await novelInSight();
  await program.go(`/novels/${novelId}/storyboard`);
  // The storyboard has to know of a request that was begun on another page. The manuscript, built
  // anew afterwards, has to know it as well.
  await page.waitForSelector('.scene-card .scene-summary-progress');
  await program.go(`/novels/${novelId}/manuscript/all`);
  await page.waitForSelector(textIn(scene));
  await page.waitForSelector('.scene-summary-progress');
  release();
  await page.waitForSelector('.scene-summary ::-p-text(The river rose.)');
  const summary = async () => (await call<Scene>('scenes.getOne', scene)).summary;
  expect(await summary()).toBe(answer);
  // The writer's own summary had been replaced, and one undo brings it back.
  await undo();
  await expect.poll(summary, patience).toBe('Ann waits.');
});

test('a character says something at the caret, and the paragraph closes again when it is discarded', async () => {
  const scene = await open(paragraph('She looked up. He was gone.', 'a'));
  const novelId = await novelInSight();
  const { id: sourceId } = await call<{ id: string }>('loreEntries.create', {
    novelId,
    name: 'Ann',
    type: 'character',
  });
  // Ends with a finished line that waits for a decision. Its buttons are in a floating panel and
  // not in the scene, so press does not find them.
  const ask = async () => {
    await putCaretAfter(scene, 'up.');
    // As the window with the characters does, which alone may ask.
    sendToWindow(program.program.windows.main, floaterOverlay.onDialogueRequest, { sourceId });
    await page.locator('.MuiPopper-root button::-p-text(Apply)').wait();
  };
  await ask();
  // The paragraph is split at the caret, and its second half keeps the space it began with. Of the
  // two paragraphs of the answer only the first is used, because one character says one line.
  expect(await shown(scene)).toBe('She looked up.|The river rose.| He was gone.');
  await expect.poll(() => stored(scene), patience).toBe('She looked up.|The river rose.| He was gone.');
  // Versions that are made meanwhile have the paragraph as one.
  const { content } = await call<Scene>('scenes.getOne', scene);
  // The content that is handed over contains the split and the waiting line. The version must hold
  // the paragraph as it was before.
  const version = await call<SceneRevision>('sceneRevisions.create', { sceneId: scene, content });
  expect(version.contentText).toBe('She looked up. He was gone.');
  await page.locator('.MuiPopper-root button::-p-text(Discard)').click();
  expect(await shown(scene)).toBe('She looked up. He was gone.');
  await ask();
  await page.locator('.MuiPopper-root button::-p-text(Apply)').click();
  await expect.poll(() => stored(scene), patience).toBe('She looked up.|The river rose.| He was gone.');
  await undo();
  // Undoing an accepted line has to join the two halves again and not merely remove the words
  // between them.
  await expect.poll(() => stored(scene), patience).toBe('She looked up. He was gone.');
});

test('a whole scene is rewritten part by part, and the list of jobs leads to its beat', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('between'), paragraph('Morning.', 'b'));
  await rewriteScene();
  const panel = (text: string) => page.locator(`[data-testid=scene-rewrite-panel] ::-p-text(${text})`);
  // The beat divides the scene into two parts, which are rewritten and decided one after the
  // other.
  await panel('Segment 1 / 2').wait();
  await panel('Apply').wait();
  await panel('Discard').click();
  await panel('Segment 2 / 2').wait();
  await panel('Apply').click();
  // The first part was discarded and keeps its words, the second was accepted and replaces
  // 'Morning.'.
  await expect.poll(() => stored(scene), patience).toBe('It was late.|The river rose.|Nobody slept.');

  await generate();
  await page.locator('.scene button::-p-text(Apply)').wait();
  await page.locator('[data-testid=app-state-indicator]').click();
  await page.locator('[data-ai-job-type=scene_beat_generation] ::-p-text(Jump to source)').click();
  // The address names the beat by its id, and the decision that waits there must still be open
  // after the jump.
  await page.waitForFunction(() => location.hash.includes('nodeId=between'));
  await page.locator('.scene button::-p-text(Apply)').wait();
});

/**
 * Two beats between three paragraphs, so a rewriting of the scene goes through three segments.
 */
const openThreeParts = () =>
  open(
    ...[paragraph('It was late.', 'a'), beat('one'), paragraph('Nobody came.', 'b')],
    ...[beat('two'), paragraph('Morning.', 'c')],
  );

/**
 * Makes the summary follow accepted rewritings as well as accepted prose. It reads the novel from
 * the address, so the scene must be open already.
 */
const letSummariesFollow = async () => {
  const prompts = await call<Prompt[]>('prompts.getList', { page: 1, perPage: 200 });
  const { id: regeneratePromptId } = prompts.find(({ type }) => type === 'scene_summarization')!;
  const autoSummarySettings = {
    ...{ mode: 'regenerate', regeneratePromptId, updatePromptId: null, model: null },
    includeRewriteApply: true,
  };
  await call('novelPreferences.save', { novelId: await novelInSight(), autoSummarySettings });
};

test('the parts of a scene that were rewritten are one step, one version and one summary, whatever is typed between them', async () => {
  const scene = await openThreeParts();
  await letSummariesFollow();
  // The service keeps the requests of earlier tests, so later ones are counted from here.
  const asked = models.asked.length;
  await rewriteScene();
  const panel = (text: string) => page.locator(`[data-testid=scene-rewrite-panel] ::-p-text(${text})`);
  await panel('Apply').click();
  await panel('Segment 2 / 3').wait();
  await putCaretAfter(scene, 'Morning.');
  await page.keyboard.type(' Light came.');
  await panel('Apply').wait();
  // Set after the second part is complete and before it is accepted, because accepting starts the
  // third. So the fault hits that part alone.
  models.setting.fault = 'nonsense';
  await panel('Apply').click();
  await panel('Rewrite failed').wait();
  // Put right before the decision that ends the rewriting, since the summary is asked for after it
  // and needs a sound answer.
  models.setting.fault = null;
  await panel('Discard').click();

  const summary = async () => (await call<Scene>('scenes.getOne', scene)).summary;
  await expect.poll(summary, patience).toBe(answer);
  // Three parts, the failed one included, and one summary. A summary for every accepted part would
  // make it more.
  expect(models.asked.slice(asked).filter(({ path }) => path === '/api/chat')).toHaveLength(4);
  const rewritten = 'The river rose.|Nobody slept.|The river rose.|Nobody slept.|Morning. Light came.';
  expect(await stored(scene)).toBe(rewritten);
  const filter = { sceneId: scene };
  const revisions = await call<SceneRevision[]>('sceneRevisions.getList', { filter, perPage: 50 });
  expect(revisions.filter(({ source }) => source === 'ai')).toHaveLength(1);

  await page.focus(textIn(scene));
  await undo();
  // One undo returns both accepted parts, while the words typed in the third part during the work
  // stay.
  await expect.poll(() => stored(scene), patience).toBe('It was late.|Nobody came.|Morning. Light came.');
  expect(await summary()).toBeFalsy();
});

test('the parts of a rewriting that the writer has left can be undone, and their own words since then stay', async () => {
  const scene = await openThreeParts();
  await letSummariesFollow();
  await rewriteScene();
  const panel = (text: string) => page.locator(`[data-testid=scene-rewrite-panel] ::-p-text(${text})`);
  await panel('Apply').click();
  await panel('Segment 2 / 3').wait();
  await putCaretAfter(scene, 'Morning.');
  await page.keyboard.type(' Light came.');
  // Leaves with the first part accepted and the second under way. What was accepted must be kept
  // and summarized, and the rest must return to its old words.
  await program.go('/novels');
  await page.waitForSelector(textIn(scene), { hidden: true });
  await expect.poll(async () => (await call<Scene>('scenes.getOne', scene)).summary, patience).toBe(answer);
  await page.goBack();
  await page.waitForSelector(textIn(scene));
  const taken = 'The river rose.|Nobody slept.|Nobody came.|Morning. Light came.';
  await expect.poll(() => shown(scene), patience).toBe(taken);
  await page.focus(textIn(scene));
  await undo();
  await expect.poll(() => shown(scene), patience).toBe('It was late.|Nobody came.|Morning. Light came.');
});

// Both rows delete the scene while something is undecided in it. What comes back differs: an
// unfinished rewriting returns as the old passage, while prose that waits below a beat returns
// with the scene.
test.each<[when: string, begin: () => Promise<unknown>, whole: string]>([
  [
    'in the middle of its rewriting',
    async () => {
      await rewriteScene();
      const panel = (text: string) => page.locator(`[data-testid=scene-rewrite-panel] ::-p-text(${text})`);
      await panel('Apply').click();
      await panel('Segment 2 / 3').wait();
      // The page then shows the end of the words above the panel.
      await panel('Apply').wait();
    },
    'The river rose.|Nobody slept.|Nobody came.|Morning.',
  ],
  [
    'while prose waits in it',
    async () => {
      await generate();
      await page.locator('.scene button::-p-text(Apply)').wait();
    },
    'It was late.|The river rose.|Nobody slept.|Nobody came.|Morning.',
  ],
])('the next undo brings back a scene that was deleted %s', async (_, begin, whole) => {
  const scene = await openThreeParts();
  await begin();
  await page.locator('[aria-label="Act 1 Chapter 1 Scene 1 Actions"]').click();
  await page.locator('[role=menuitem] ::-p-text(Delete)').click();
  await page.locator('[role=dialog] button::-p-text(Delete)').click();
  await page.waitForSelector(textIn(scene), { hidden: true });
  await page.locator('[aria-label="Open undo history"]').click();
  // The topmost entry of the history is the deletion, so nothing that was settled on the way out
  // may stand above it.
  await page.locator('[role=menu] [role=menuitem]').click();
  await page.waitForSelector(textIn(scene));
  await expect.poll(() => shown(scene), patience).toBe(whole);
});

test('the words of a beat are there after the writer has left while a model wrote, and no model is at work', async () => {
  const scene = await open(paragraph('It was late and cold.', 'a'), beat('left'));
  // About 80,000 characters, so that even at this pace the model is still writing when the page is
  // left.
  const longAnswer = 'The river rose. '.repeat(5000);
  Object.assign(models.setting, { pace: 1, play: () => ({ text: longAnswer }) });
  // Collects errors that the page throws during the whole test. Late words for an editor that is
  // gone could raise one without any visible effect.
  const faults: unknown[] = [];
  page.on('pageerror', (error) => faults.push(error));
  const isWriting =
    '.ProseMirror [data-ai-call][data-is-pending]:not([data-is-processing], [data-is-queued])';
  // Goes only when words are arriving, and comes back only when the service has nothing left to
  // answer. A call that survived the departure would hold the test up here.
  const leave = async () => {
    await page.waitForSelector(isWriting);
    await program.go('/settings');
    await page.waitForSelector(textIn(scene), { hidden: true });
    await expect.poll(() => [...models.answering.values()], patience).toEqual([]);
    await page.goBack();
    await page.waitForSelector(textIn(scene));
  };
  await generate();
  await leave();
  // How far the model got is not fixed, so the pattern asks for one whole sentence and the start
  // of the next.
  expect(await shown(scene)).toMatch(/^It was late and cold\.\|The river rose\. The/);

  await page.focus(textIn(scene));
  await undo();
  await expect.poll(() => shown(scene), patience).toBe('It was late and cold.');
  await rewriteScene();
  await leave();
  // Unlike the prose of a beat, a rewriting that is left half done gives way to the old passage.
  expect(await shown(scene)).toBe('It was late and cold.');
  Object.assign(models.setting, quickly);
  await rewriteScene();
  await page.locator('[data-testid=scene-rewrite-panel] button::-p-text(Discard)').click();

  const novelId = await novelInSight();
  const { id } = await call<{ id: string }>('loreEntries.create', {
    novelId,
    name: 'Ann',
    type: 'character',
  });
  const askForLine = async () => {
    await putCaretAfter(scene, 'cold.');
    sendToWindow(program.program.windows.main, floaterOverlay.onDialogueRequest, { sourceId: id });
  };
  // The line is short, so a slower pace is needed to be still in the middle of it when the page is
  // left.
  models.setting.pace = 150;
  await askForLine();
  await leave();
  expect(await shown(scene)).toBe('It was late and cold.');
  models.setting.pace = 20;
  await askForLine();
  await page.locator('.MuiPopper-root button::-p-text(Apply)').click();
  // The caret was at the end of the paragraph, so there is no second half and the line simply
  // follows.
  expect(await shown(scene)).toBe('It was late and cold.|The river rose.');
  expect(faults).toEqual([]);
});

test('a very long answer that comes at once is drawn piece by piece, and can be stopped on its way', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('long'));
  const [connection] = await call<{ id: string }[]>('llmProviders.list');
  // The answer then arrives in one piece, and how it is drawn is up to the page alone.
  await call('llmProviders.update', connection!.id, { enableStreaming: false });
  // Sixteen characters 20,000 times, 320,000 in all.
  models.setting.play = () => ({ text: 'The river rose. '.repeat(20_000) });
  // Not awaited here: the measuring has to run already when the generation starts, or the first
  // pieces would be missed.
  const drawn = page.evaluate(async (selector) => {
    const text = document.querySelector(selector)!;
    const lengths = [text.textContent!.length];
    // Takes one length per frame until 100,000 characters are there, then presses Stop from within
    // the page, where no time is lost on the way.
    while (lengths.at(-1)! < 100_000) {
      await new Promise(requestAnimationFrame);
      lengths.push(text.textContent!.length);
    }
    [...document.querySelectorAll<HTMLElement>('.scene button')]
      .find(({ textContent }) => textContent === 'Stop')!
      .click();
    // The largest growth between two frames. The first length has no predecessor and counts as no
    // growth. An answer drawn at once would give 320,000.
    return Math.max(...lengths.map((length, index) => length - (lengths[index - 1] ?? length)));
  }, textIn(scene));
  await generate();
  expect(await drawn).toBeLessThan(50_000);
  await page.locator('.scene button::-p-text(Apply)').wait();
  // Far below the full length, so the stop took effect while the rest was still to be drawn.
  expect((await shown(scene)).length).toBeLessThan(200_000);
  await press('Discard');
  // The connection is shared by the tests, so streaming has to be on again, and the short answer
  // back, before the next one.
  await call('llmProviders.update', connection!.id, { enableStreaming: true });
  models.setting.play = () => ({ text: answer });
});

test('an undo takes back the prose that was just taken, wherever the writer typed before', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('next'));
  const chapter = (await call<Scene>('scenes.getOne', scene)).chapterId;
  // A second scene in the same chapter, which the manuscript shows below the first as an editor of
  // its own.
  const other = await call<Scene>('scenes.create', { chapterId: chapter });
  await page.waitForSelector(textIn(other.id));
  await generate();
  await page.locator('.scene button::-p-text(Apply)').wait();
  await page.focus(textIn(other.id));
  await page.keyboard.type('Morning.');
  await press('Apply');
  // The last words were typed in the other scene, yet this lands behind 'Nobody slept.', so
  // accepting has moved the focus as well as the caret.
  await page.keyboard.type('!');
  expect(await shown(scene)).toBe('It was late.|The river rose.|Nobody slept.!');
  await undo();
  // Takes back the prose and not 'Morning.', which was typed earlier than the prose was accepted,
  // though later than it was written.
  await undo();
  await expect.poll(() => shown(scene), patience).toBe('It was late.');
  expect(await shown(other.id)).toBe('Morning.');
});

test('the words that a model wrote before it failed wait for a decision, with the reason of the failure', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('cut'));
  // The connection breaks off after part of the answer. How much of it arrives is not fixed, so
  // the checks ask only for its first word.
  Object.assign(models.setting, { fault: 'cut', play: () => ({ text: 'Once the river rose.' }) });
  await generate();
  await page.locator('.scene [role=alert]::-p-text(connection)').wait();
  Object.assign(models.setting, { fault: null, play: () => ({ text: answer }) });
  expect(await shown(scene)).toMatch(/^It was late\.\|Once/);
  await press('Apply');
  await expect.poll(() => stored(scene), patience).toMatch(/^It was late\.\|Once/);
});

const noteText = '[data-steady-rich-text-editor-root] .ProseMirror';

/** Opens a new note, types in it, and has all of it rewritten. Returns a function that reads the stored text. */
async function rewriteNote() {
  await open(paragraph('It was late.', 'a'));
  const novelId = await novelInSight();
  const content = { type: 'doc', content: [paragraph('Ask the miller.', 'n')] };
  const { id } = await call<{ id: string }>('notes.create', { novelId, name: 'Ideas', content });
  await page.locator('[role=tab]::-p-text(Note Book)').click();
  await page.locator('::-p-text(Ideas)').click();
  // Reads the note from storage with its paragraph breaks unchanged, so it can be compared with
  // the answer directly.
  const note = async () => docToPlainText((await call<{ content: unknown }>('notes.getOne', id)).content);
  await page.locator(noteText).click();
  await page.keyboard.press('End');
  await page.keyboard.type(' Soon.');
  // The typed word must be saved as a step of its own before the rewriting begins, because the
  // tests undo the two separately.
  await expect.poll(note, patience).toBe('Ask the miller. Soon.');
  await page.keyboard.down('Control');
  await page.keyboard.press('a');
  await page.keyboard.up('Control');
  // The button exists before it can be used, and it is enabled once there is a selection.
  await page.locator('[aria-label="Rewrite selected text"]:not(:disabled)').click();
  await page.locator('[role=menuitem]::-p-text(Make longer)').click();
  await page.locator('[data-testid=scene-rewrite-panel] button::-p-text(Apply)').wait();
  return note;
}

test('a note is rewritten too, as one step of its own undo', async () => {
  const note = await rewriteNote();
  await page.locator('[data-testid=scene-rewrite-panel] button::-p-text(Apply)').click();
  await expect.poll(note, patience).toBe(answer);
  // The note has a history of its own, and the focus decides that the undo goes there and not to
  // the scene.
  await page.focus(noteText);
  await undo();
  await expect.poll(note, patience).toBe('Ask the miller. Soon.');
  await undo();
  await expect.poll(note, patience).toBe('Ask the miller.');
});

test('an undo does not bring back a rewriting that the writer has edited in a note and then rejected', async () => {
  const note = await rewriteNote();
  await page.focus(noteText);
  await page.keyboard.press('Home');
  // One letter into the line, so the typed word stands within the model's text and not at its
  // edge.
  await page.keyboard.press('ArrowRight');
  await page.keyboard.type('ever');
  await expect.poll(note, patience).toContain('ever');
  await page.locator('[data-testid=scene-rewrite-panel] button::-p-text(Discard)').click();
  await expect.poll(note, patience).toBe('Ask the miller. Soon.');
  await page.focus(noteText);
  await undo();
  // Waits for any change at all. The next line then tells whether it was the right one: the step
  // before ' Soon.', and not the rejected rewriting.
  await expect.poll(note, patience).not.toBe('Ask the miller. Soon.');
  expect(await note()).toBe('Ask the miller.');
});

test('an entry that is hidden from models cannot be chosen for a beat, and is marked where it was chosen before', async () => {
  const scene = await open(beat('hidden'));
  const novelId = await novelInSight();
  const entry = (name: string, aiVisibility = 'visible') =>
    call<{ id: string }>('loreEntries.create', { name, novelId, type: 'character', aiVisibility });
  // The beat's text names Ann, but an entry hidden from models does not count as a mention, so the
  // warning is there at first.
  await entry('Ann', 'hidden');
  const { id } = await entry('Bea');
  // Gives pairs of name and whether the item is disabled. The first three letters are enough to
  // tell the two names apart from whatever else the item shows.
  const choices = () =>
    page.$$eval('[role=menuitemcheckbox]', (items) =>
      items
        .filter(({ textContent }) => /^(Ann|Bea)/.test(textContent))
        .map((item) => [item.textContent.slice(0, 3), item.ariaDisabled === 'true']),
    );
  // Waits for the warning to be there or to be gone, as asked, so one helper serves both
  // directions.
  const warns = (isWarned: boolean) =>
    page.waitForFunction(
      (selector, expected) =>
        document.querySelector(selector)!.textContent!.includes("don't mention any Lore") === expected,
      patience,
      textIn(scene),
      isWarned,
    );
  await warns(true);
  await press('Add context');
  await page.locator('[role=menuitem]::-p-text(Lore Entries)').click();
  await page.locator('[role=menuitemcheckbox]::-p-text(Bea)').click();
  expect(await choices()).toEqual([
    ['Ann', true],
    ['Bea', false],
  ]);
  // Choosing Bea gives the beat an entry that may be sent, which removes the reason for the
  // warning.
  await warns(false);
  // Hidden only after it was chosen. The choice stays on the beat with a mark, and since nothing
  // is left to send, the warning returns.
  await call('loreEntries.update', id, { aiVisibility: 'hidden' });
  await page.waitForSelector('.scene ::-p-text(Bea: not sent)');
  await warns(true);
});
