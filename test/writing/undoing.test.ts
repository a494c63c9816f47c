/*
 * Undo and redo are pressed in a real page after typing, rewriting, generated prose, chats,
 * summaries and labels have changed a scene. Most cases are rows of one table: a row's action runs
 * after three typed sentences, then the scene is compared after each press. Three longer tests
 * follow for requests stopped midway, a passage corrected in the meantime, and changes from a
 * chat. The helpers steer the simulated model through `models.setting`, which the tests share, so
 * `play` has to be set before the request it should answer.
 */
import type { KeyInput } from 'puppeteer-core';
import { beforeAll, expect, onTestFinished, test } from 'vitest';
import type { Scene } from '#shared/records/structure';
import { setLabels } from '../manuscript/novel';
import { untilCalm } from '../support/inspect-page';
import {
  beat,
  call,
  generate,
  models,
  open,
  openNovelId,
  page,
  paragraph,
  patience,
  program,
  putCaretAfter,
  quickly,
  redo,
  rewriteButton,
  rewriteSelection,
  shown,
  startOnce,
  summarizeScene,
  textIn,
  undo,
} from './scene';

startOnce();
// Registered after `startOnce`, because the call needs the running program.
beforeAll(() => call('labels.create', { label: 'Fog', color: 'blue' }));

/** Types without a pause between the letters, which would begin another step. */
async function typeBehind(scene: string, words: string, typed: string) {
  await putCaretAfter(scene, words);
  // The presses are sent in order, none waiting for the one before. Sentences still become steps
  // of their own: ` One. Two. Three.` takes three presses of undo.
  await Promise.all(Array.from(typed, (letter) => page.keyboard.press(letter as KeyInput)));
}
/**
 * "Morning." stands in the paragraph after the beat, so this sentence appears behind the line, as
 * in `One Two Three|Four`.
 */
const typeFour = (scene: string) => typeBehind(scene, 'Morning.', ' Four.');

async function askToRewrite(scene: string, words = 'Three.', answer = 'New.') {
  models.setting.play = () => ({ text: answer });
  await putCaretAfter(scene, words);
  await page.keyboard.down('Shift');
  // Selects backwards from the caret, one press for each character: six for "Three.". The words
  // must therefore stand directly before the caret.
  for (const _ of words) await page.keyboard.press('ArrowLeft');
  await page.keyboard.up('Shift');
  await rewriteSelection();
}
async function rewriteThree(scene: string) {
  await askToRewrite(scene);
  // Returns with the new text in the scene but neither applied nor discarded; the rows decide what
  // happens to it.
  await rewriteButton('Apply').wait();
}
const decide = (decision: 'Apply' | 'Discard') => rewriteButton(decision).click();

async function writeBelowBeat(scene: string) {
  models.setting.play = () => ({ text: 'Prose.' });
  await generate();
  await page.waitForSelector(`${textIn(scene)} ::-p-text(Prose.)`);
}

/** Asks a question in a new chat, and waits for the whole reply. */
async function askChat(novelId?: string) {
  const { conversation, branch } = await call<Record<'conversation' | 'branch', { id: string }>>(
    'chat.createConversation',
    { novelId },
  );
  const question = { conversationId: conversation.id, branchId: branch.id, text: 'Is it late?' };
  // The function runs in the page and cannot see variables of the test, so the question is passed
  // in as an argument.
  await page.evaluate((request) => {
    const { chat } = window as unknown as { chat: { sendMessage: (...args: object[]) => void } };
    // The promise's own callbacks serve as `onComplete` and `onError`: the call lasts until the
    // reply has ended, and an error fails the test.
    return new Promise((onComplete, onError) => {
      chat.sendMessage(request, { onData() {}, onComplete, onError });
    });
  }, question);
}

/** Asks a chat, whose model changes a word with its tools. */
async function letChatCorrect(scene: string, word: string, corrected: string) {
  const { play } = models.setting;
  onTestFinished(() => void Object.assign(models.setting, { play }));
  // The number of tool results in the messages tells how far the chat has come: with none the
  // model reads the scene, with one it sends back the corrected text, with two it ends. A request
  // that offers no tools gets an empty text and does not advance this sequence.
  models.setting.play = ({ tools, messages }) => {
    if (!tools.length) return { text: '' };
    const results = messages.filter(({ role }) => role === 'tool');
    if (!results.length) return { calls: [{ name: 'get_scenes', arguments: { ids: [scene] } }] };
    if (results.length > 1) return { text: 'Done.' };
    // `replace` with a string changes the first occurrence only, so the word should be one that
    // does not appear earlier in the scene.
    const contentText = JSON.parse(results[0]!.content).scenes[0].manuscript.replace(word, corrected);
    return { calls: [{ name: 'update_scene', arguments: { id: scene, contentText } }] };
  };
  await askChat(await openNovelId());
  await expect.poll(() => shown(scene), patience).toContain(`${corrected}.`);
}

async function openAgain(scene: string) {
  await program.go('/settings');
  // The old text must be gone first, or the last wait could be met by the page that is being left.
  await page.waitForSelector(textIn(scene), { hidden: true });
  await page.goBack();
  await page.waitForSelector(`${textIn(scene)} ::-p-text(Three.)`);
}

/**
 * After three typed sentences, the writer does something, then undoes and redoes it step by step. The scene is described by its
 * sentences; "New" has replaced "Three", and those of other paragraphs stand behind a line.
 */
test.each<[does: string, act: (scene: string) => Promise<unknown>, undone: string[], redone: string[]]>([
  [
    'has the last one rewritten',
    rewriteThree,
    ['One Two Three', 'One Two', 'One'],
    ['One Two', 'One Two Three', 'One Two New'],
  ],
  [
    'applies the new one, and types another',
    async (scene) => {
      await rewriteThree(scene);
      // Applying adds no step of its own: the first undo removes "Four", the second already brings
      // "Three" back.
      await decide('Apply');
      await typeFour(scene);
    },
    ['One Two New', 'One Two Three', 'One Two', 'One'],
    ['One Two', 'One Two Three', 'One Two New', 'One Two New|Four'],
  ],
  [
    'types another while the new one waits, and then applies that',
    async (scene) => {
      await rewriteThree(scene);
      await typeFour(scene);
      // Applied after "Four" was typed, the rewriting counts as the newest step, so the first undo
      // restores "Three" and leaves "Four" standing.
      await decide('Apply');
    },
    ['One Two Three|Four', 'One Two Three', 'One Two', 'One'],
    ['One Two', 'One Two Three', 'One Two Three|Four', 'One Two New|Four'],
  ],
  [
    'types another behind the new one',
    async (scene) => {
      await rewriteThree(scene);
      await typeBehind(scene, 'New.', ' Four.');
    },
    ['One Two New', 'One Two Three', 'One Two'],
    ['One Two Three', 'One Two New', 'One Two New Four'],
  ],
  [
    'changes a word of the new one',
    async (scene) => {
      await rewriteThree(scene);
      // The caret stands between "New" and its full stop, so the result is "Newer.".
      await typeBehind(scene, 'New', 'er');
    },
    ['One Two New', 'One Two Three', 'One Two'],
    ['One Two Three', 'One Two New', 'One Two Newer'],
  ],
  [
    'has the whole line rewritten, undoes and redoes two steps, and applies it',
    async (scene) => {
      // The selection includes the space before "One.", 17 characters in all.
      await askToRewrite(scene, ' One. Two. Three.');
      await rewriteButton('Apply').wait();
      // Two steps back reach `One Two`, two forward bring the new text again, and it must still be
      // possible to apply it.
      for (const press of [undo, undo, redo, redo]) await press();
      await decide('Apply');
    },
    ['One Two Three', 'One Two', 'One'],
    ['One Two', 'One Two Three', 'New'],
  ],
  [
    'discards the new one',
    async (scene) => {
      await rewriteThree(scene);
      // A discarded text leaves no step: the first undo already removes "Three", and redo ends
      // with it.
      await decide('Discard');
    },
    ['One Two', 'One'],
    ['One Two', 'One Two Three'],
  ],
  [
    'opens the scene again before the last one is rewritten',
    async (scene) => {
      await openAgain(scene);
      await rewriteThree(scene);
    },
    ['One Two Three'],
    ['One Two New'],
  ],
  [
    'has prose written below a beat while the new one waits',
    async (scene) => {
      await rewriteThree(scene);
      await writeBelowBeat(scene);
    },
    ['One Two New', 'One Two Three', 'One Two'],
    ['One Two Three', 'One Two New', 'One Two New|Prose'],
  ],
  [
    'labels the scene while prose waits',
    async (scene) => {
      await writeBelowBeat(scene);
      await setLabels(page, scene, 'Fog');
      await undo();
      // The comparison below sees sentences and not labels, so the removal of the label is awaited
      // here.
      await page.waitForSelector(`#scene-${scene} .MuiChip-root`, { hidden: true });
    },
    ['One Two Three', 'One Two'],
    ['One Two Three', 'One Two Three|Prose'],
  ],
  [
    'has a new summary written, and types another',
    async (scene) => {
      await page.click('.scene-summary [role=textbox]');
      await page.waitForSelector('.scene-summary .ProseMirror:focus');
      await page.keyboard.type('Ann waits.');
      // Restores the usual answer, since rows before this one leave their own `play` behind.
      Object.assign(models.setting, quickly);
      await summarizeScene();
      await page.waitForSelector('.scene-summary ::-p-text(The river rose.)');
      // Both undone states read the same: the first press removes "Four", the second takes back
      // the summary, which the sentences do not show.
      await typeFour(scene);
    },
    ['One Two Three', 'One Two Three'],
    ['One Two Three', 'One Two Three|Four'],
  ],
  [
    'lets a chat change another line while the new one waits',
    async (scene) => {
      await rewriteThree(scene);
      // "Evening" shows up in the comparison because only "Morning." is stripped from the text.
      await letChatCorrect(scene, 'Morning', 'Evening');
    },
    ['One Two New', 'One Two Three', 'One Two'],
    ['One Two Three', 'One Two New', 'One Two New|Evening'],
  ],
  [
    'takes the new one back, and lets a chat change another line',
    async (scene) => {
      await rewriteThree(scene);
      await undo();
      await letChatCorrect(scene, 'Morning', 'Evening');
      // The rewriting returns although the chat has changed another paragraph, and becomes the
      // newest step: the next undo gives `One Two Three|Evening`.
      await redo();
      await page.waitForSelector(`${textIn(scene)} ::-p-text(New.)`);
    },
    ['One Two Three|Evening', 'One Two Three', 'One Two'],
    ['One Two Three', 'One Two Three|Evening', 'One Two New|Evening'],
  ],
  [
    'lets a chat change another line and put it back',
    async (scene) => {
      await letChatCorrect(scene, 'Morning', 'Evening');
      // Two corrections and three sentences make five steps. The sixth undo finds nothing left, so
      // the first redo brings "One".
      await letChatCorrect(scene, 'Evening', 'Morning');
    },
    ['One Two Three|Evening', 'One Two Three', 'One Two', 'One', '', ''],
    ['One', 'One Two', 'One Two Three', 'One Two Three|Evening', 'One Two Three'],
  ],
  [
    'chooses the newest entry of the menu while the new one waits',
    async (scene) => {
      await rewriteThree(scene);
      await page.click('[aria-label="Open undo history"]');
      await page.locator('[role=menuitem]').click();
      await page.waitForSelector(`${textIn(scene)} ::-p-text(Three.)`);
    },
    ['One Two', 'One'],
    ['One Two', 'One Two Three', 'One Two New'],
  ],
])(
  'undo takes back one thing with each press, and redo brings it again, after the writer %s',
  async (...row) => {
    const [, act, undone, redone] = row;
    // The first paragraph takes the typed sentences, the beat is there for generated prose, and
    // the last one stands for text elsewhere in the scene.
    const scene = await open(paragraph('It was late.', 'a'), beat('b'), paragraph('Morning.', 'c'));
    await typeBehind(scene, 'late.', ' One. Two. Three.');
    await act(scene);
    const sentences = async () => {
      // Removes the text the scene began with. `It was late. One. Two.|Morning. Four.` becomes
      // `One Two|Four` once full stops, outer spaces and empty lines are gone as well.
      const own = (await shown(scene)).replace('It was late.', '').replace(/Morning\.(?= |$)/, '');
      const lines = own.replaceAll('.', '').split('|');
      return lines
        .map((line) => line.trim())
        .filter(Boolean)
        .join('|');
    };
    for (const [press, states] of [
      [undo, undone],
      [redo, redone],
    ] as const)
      for (const state of states) {
        await press();
        // The next press waits until this state has been reached.
        await expect.poll(sentences, patience).toBe(state);
      }
  },
);

test('undo stops a request that has no words yet, or the words so far, and then takes back the last sentence', async () => {
  onTestFinished(() => void Object.assign(models.setting, quickly, { fault: null }));
  const scene = await open(paragraph('It was late.', 'a'));
  await typeBehind(scene, 'late.', ' One. Two. Three.');
  // Words that end in `$` must be the whole rest of the scene; without it more may follow, as it
  // does while an answer is still arriving.
  const shows = (words: string) =>
    expect
      .poll(async () => (await shown(scene)).trim(), patience)
      .toMatch(new RegExp(`^It was late. ${words}`));
  // The model stays silent, so the first undo has a request to stop but no new words to remove,
  // and "Three." must remain.
  models.setting.fault = 'silent';
  await askToRewrite(scene);
  await page.waitForSelector(`${textIn(scene)} [data-ai-call]`);
  await undo();
  await page.waitForSelector(`${textIn(scene)} [data-ai-call]`, { hidden: true });
  await shows('One. Two. Three.$');

  models.setting.fault = null;
  models.setting.pace = 100;
  // Five hundred repetitions at a slower pace keep the answer arriving while undo is pressed.
  await askToRewrite(scene, 'Three.', 'New. '.repeat(500));
  await shows('One. Two. New. New.');
  await undo();
  await shows('One. Two. Three.$');
  // Redo brings back the words that had arrived before the request was stopped.
  await redo();
  await shows('One. Two. New. New.');
  await undo();
  // The first of these two presses removes the new words again, the second takes back the typed
  // "Three.".
  await undo();
  await shows('One. Two.$');
});

test('redo leaves a passage alone that a chat has corrected since its new text was taken back', async () => {
  const scene = await open(paragraph('It was late.', 'a'));
  await typeBehind(scene, 'late.', ' One. Two. Three.');
  await askToRewrite(scene, 'One. Two. Three.', 'One. Two. New.');
  await rewriteButton('Apply').wait();
  await undo();
  // The correction falls inside the passage that redo would replace.
  await letChatCorrect(scene, 'One', 'Uno');
  await redo();
  // Nothing should change, so there is no new state to poll for; the page is given time to settle
  // before it is compared.
  await untilCalm(page);
  // "Discard" would lead back to the text without the correction.
  expect(await shown(scene)).toBe('It was late. Uno. Two. Three.');
});

test('after the writer has gone from their text to a chat, undo first takes back what that has changed since', async () => {
  onTestFinished(() => void Object.assign(models.setting, quickly));
  const scene = await open(paragraph('It was late.', 'a'));
  await typeBehind(scene, 'late.', ' One. Two.');
  const playTool = (name: string, args: object) => {
    // The tool is called unless the last message is already a tool's result, which gives one call
    // for each question and then "Done.".
    models.setting.play = ({ tools, messages }) =>
      tools.length && messages.at(-1)!.role !== 'tool'
        ? { calls: [{ name, arguments: args }] }
        : { text: 'Done.' };
  };
  playTool('update_scene', { id: scene, summary: 'Rain.' });
  await page.locator('aside [role=tab][aria-label="Chat"]').click();
  await page.locator('aside:has([aria-label="Send chat message"]) [role=textbox]').click();
  await page.keyboard.type('What happens?');
  await page.keyboard.press('Enter');
  await page.waitForSelector('[role=feed] ::-p-text(Done.)');
  // A chat about another novel changes nothing here.
  playTool('create_note', { name: 'Boats' });
  await askChat((await call<{ id: string }>('novels.create', { title: 'The Sluice' })).id);
  const state = async () => {
    const { summary } = await call<Scene>('scenes.getOne', scene);
    return [(await shown(scene)).trim(), summary];
  };
  // Listed from the newest state to the oldest. Undo walks through the last three, and redo
  // returns through the first three in reverse, ending with the summary "Rain.".
  const states = [
    ['It was late. One. Two.', 'Rain.'],
    ['It was late. One. Two.', null],
    ['It was late. One.', null],
    ['It was late.', null],
  ];
  await expect.poll(state, patience).toEqual(states[0]);
  for (const [button, order] of [
    ['Undo', states.slice(1)],
    ['Redo', states.slice(0, -1).toReversed()],
  ] as const)
    for (const expected of order) {
      await page.locator(`[aria-label="${button}"]`).click();
      await expect.poll(state, patience).toEqual(expected);
    }
});
