/*
 * Tests the marks for spelling and grammar in the running program, together with their card, the
 * steps by F7 and toolbar, undo, settings and restarts. A test usually lets `writeNovel` store and
 * open a novel of its own, waits with `untilMarked` for exactly the expected words, and then acts
 * by mouse and keyboard. Separate novels matter, because learnt words and ignored findings are
 * stored and would change the marks of other tests. Program and folder are shared, and the restart
 * test exchanges the program, so the helpers read the variable at each call.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { KeyInput } from 'puppeteer-core';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { ignoredGrammarOccurrences, novelPreferences, textCheck } from '#shared/channels/index';
import type { SceneText } from '#shared/channels/structure';
import { docToPlainText, type EditorDocument } from '#shared/documents/index';
import type { NovelPreferences } from '#shared/records/preferences';
import type { Act, Scene } from '#shared/records/structure';
import type { SceneTextCheckResult } from '#shared/records/textcheck';
import { DASH_RULE_IDS, HYPHENATION_RULE_IDS } from '#shared/textcheck/rules';
import { Router } from '../../src/main/app/router';
import texts from '../../src/ui/i18n/locales/en/novels.json';
import { delayRequest } from '../support/delayed-requests';
import { startProgram } from '../support/program';
import { paragraph } from '../support/small-novel';
import { deferred, eventually, patience } from '../support/waiting';

/** The running program, with the real engine for the writing checks. */
let program: Awaited<ReturnType<typeof startProgram>>;
const folder = mkdtempSync(join(tmpdir(), 'tamberlyn-checks-'));
/**
 * A function of its own, since the restart test calls it again with the same folder.
 */
const start = async () => {
  program = await startProgram({ scripted: false, dataDir: folder });
  await program.page.setViewport({ width: 1300, height: 1000 });
  // Waits until the program has chosen its first route, so that it does not interfere with the
  // route a test sets next.
  await program.page.waitForFunction(() => location.hash.startsWith('#/novels'));
};
beforeAll(start);
afterAll(async () => {
  await program.stop();
  rmSync(folder, { recursive: true, force: true });
});

const textIn = (sceneId: string) => `[data-scene-id="${sceneId}"] .scene-text .ProseMirror`;

async function openNovel(novelId: string, sceneId: string) {
  await program.page.evaluate((hash) => {
    location.hash = hash;
  }, `#/novels/${novelId}/manuscript/all`);
  // Waits for the editor of the scene, not for its marks. These come later, and `untilMarked`
  // waits for them.
  await program.page.waitForSelector(textIn(sceneId));
}

async function writeNovel(...texts: EditorDocument[]) {
  const { call } = program;
  const { data: novel } = (await call('novels.create', { title: 'The Weir' })) as { data: { id: string } };
  // Grammar checks are switched on before any text is opened, so that the first check already
  // includes them.
  await call('novelPreferences.save', {
    novelId: novel.id,
    spellcheckSettings: { grammarCheckEnabled: true },
  });
  const { data: acts } = (await call('acts.getOutline', novel.id)) as { data: Act[] };
  const chapter = acts[0]!.chapters![0]!;
  // The new novel brings one scene, and the loop creates the others: none for one text, two for
  // three texts.
  const ids = [chapter.scenes![0]!.id];
  while (ids.length < texts.length)
    ids.push(((await call('scenes.create', { chapterId: chapter.id })) as { data: Scene }).data.id);
  // All texts are stored before the novel is opened, so the page loads them as existing ones and
  // not as something just typed.
  for (const [index, content] of texts.entries()) await call('scenes.update', ids[index], { content });
  await openNovel(novel.id, ids[0]!);
  return { novelId: novel.id, ids };
}

/**
 * The marks of both kinds in the order of the page. Where one lies inside another, the page shows
 * them as separate pieces of text.
 */
const marked = () =>
  program.page.$$eval('.spellcheck-misspelled, .grammar-check-finding', (marks) =>
    marks.map(({ textContent }) => textContent),
  );
/**
 * The list must match in number and order. Without arguments it waits until no mark is left.
 */
const untilMarked = (...words: string[]) => eventually(async () => expect(await marked()).toEqual(words));
/**
 * Reads the text in the editor, which can be ahead of what is stored.
 */
const written = (sceneId: string) => program.page.$eval(textIn(sceneId), ({ textContent }) => textContent);
/**
 * Holds all keys down together and releases them in reverse, so `press('Control', 'z')` is one
 * shortcut and not two keys in turn.
 */
const press = async (...keys: KeyInput[]) => {
  for (const key of keys) await program.page.keyboard.down(key);
  for (const key of keys.toReversed()) await program.page.keyboard.up(key);
};
const inCard = (part: string) => `[data-testid="writing-check-${part}"]`;
/**
 * Throws while no card is open. Where the card may still be on its way, the call belongs inside
 * `eventually`.
 */
const shownText = () => program.page.$eval(inCard('text'), ({ textContent }) => textContent);

/** Puts the caret into the text node that begins with these words. */
async function putCaret(sceneId: string, words: string, offset = words.length) {
  await program.page.focus(textIn(sceneId));
  await program.page.evaluate(
    (selector, searched, place) => {
      // Marks split a paragraph into several text nodes. "He could of gone." becomes "He could ",
      // "of" and " gone.", so a search must name the beginning of one of these pieces, and the
      // offset counts from there.
      const texts = document.createTreeWalker(document.querySelector(selector)!, NodeFilter.SHOW_TEXT);
      while (texts.nextNode())
        if (texts.currentNode.textContent!.startsWith(searched))
          return getSelection()!.collapse(texts.currentNode, place);
      throw new Error(`"${searched}" is not there`);
    },
    textIn(sceneId),
    words,
    offset,
  );
  // The editor notices a new selection a moment later.
  await program.page.evaluate(() => new Promise((done) => setTimeout(done, 50)));
}

describe('corrections', () => {
  test('new mistakes are marked, and can be corrected by keyboard across scenes', async () => {
    // The emoji takes up three units of a JavaScript string. Positions behind it come out wrong if
    // characters are counted in one place and units in another.
    const { ids } = await writeNovel(paragraph('Teh river rose.'), paragraph('🌧️ It rained.'));
    await untilMarked('Teh');
    await putCaret(ids[1]!, '🌧️ It rained.');
    await program.page.keyboard.type(' Nobody beleived it.');
    await untilMarked('Teh', 'beleived');
    // The caret stands behind the last mistake, so the search goes round to the first scene.
    await press('F7');
    await program.page.waitForSelector(inCard('text'));
    expect(await shownText()).toBe('Teh');
    await press('Enter');
    expect(await written(ids[0]!)).toBe('The river rose.');
    await press('F7');
    await eventually(async () => expect(await shownText()).toBe('beleived'));
    // Gives the toolbar time to appear, as its absence would mean little right after the key
    // press.
    await wait(300);
    expect(await program.page.$('[role="toolbar"][aria-keyshortcuts]')).toBeNull();
    await press('Tab');
    await press('Enter');
    await eventually(async () => expect(await written(ids[1]!)).toBe('🌧️ It rained. Nobody believed it.'));
    await program.page.keyboard.type('!');
    // The exclamation mark shows where the caret is after the correction: right behind the new
    // word, not at the end of the scene.
    expect(await written(ids[1]!)).toBe('🌧️ It rained. Nobody believed! it.');
    await untilMarked();
  });

  test.each(['after its correction', 'while the same word is open further on'])(
    'F7 goes to a word that an undo has brought back %s',
    async (moment) => {
      const { ids } = await writeNovel(paragraph('Teh river rose. Teh weir was wierd.'));
      await untilMarked('Teh', 'Teh', 'wierd');
      // The caret stands before the first word, so that F7 begins with it and not with the second
      // "Teh".
      await putCaret(ids[0]!, 'Teh', 0);
      await press('F7');
      await press('Enter');
      await untilMarked('Teh', 'wierd');
      // In the second case the card of the other "Teh" is already open when the undo comes.
      if (moment.startsWith('while')) await press('F7');
      await press('Control', 'z');
      await untilMarked('Teh', 'Teh', 'wierd');
      await press('F7');
      await program.page.waitForSelector(inCard('text'));
      const selected = await program.page.evaluate(() => {
        const { anchorOffset, focusOffset } = getSelection()!;
        return [anchorOffset, focusOffset];
      });
      expect(selected).toEqual([0, 3]);
    },
  );

  // The mistake is followed by a full stop and a closing quotation mark, and the undo is pressed
  // while the card of the other scene is open.
  test('F7 goes to a word that an undo has brought back in another scene, whatever stands behind it', async () => {
    const { ids } = await writeNovel(paragraph('“It was wierd.”'), paragraph('Nobody beleived it.'));
    await untilMarked('wierd', 'beleived');
    await putCaret(ids[0]!, '“', 0);
    await press('F7');
    await press('Enter');
    await untilMarked('beleived');
    await press('F7');
    await press('Control', 'z');
    await untilMarked('wierd', 'beleived');
    // The third step shows that F7 goes round after the last finding and does not stay on the
    // restored word.
    for (const word of ['wierd', 'beleived', 'wierd']) {
      await press('F7');
      await eventually(async () => expect(await shownText()).toBe(word));
    }
  });

  test('a mark disappears when its words change, and returns with them', async () => {
    const { ids } = await writeNovel(paragraph('He could of gone. Then it rained.'));
    await untilMarked('of');
    // Puts the caret between the two letters, so that the next key turns "of" into "oxf".
    await putCaret(ids[0]!, 'of', 1);
    await program.page.keyboard.type('x');
    // Checked at once and without `eventually`, because the mark must go with the change and not
    // wait for the next check.
    expect(await marked()).toEqual([]);
    await press('Control', 'z');
    await eventually(async () => expect(await written(ids[0]!)).toContain('could of gone'));
    await untilMarked('of');
    // Five characters in front of the finding move it. Its mark has to move along.
    await putCaret(ids[0]!, 'He could ', 0);
    await program.page.keyboard.type('Yes. ');
    await untilMarked('of');
  });

  test('all quotation marks can be replaced at once, and restored by one undo', async () => {
    const text = '"No," she said. "Never." He left.';
    const { ids } = await writeNovel(paragraph(text));
    await untilMarked('"', '"', '"', '"');
    await program.page.click('.grammar-check-finding');
    const all = await program.page.waitForSelector(inCard('contextual-action'));
    // The button names how many places it will change: two pairs of quotation marks are 4.
    expect(await all!.evaluate(({ textContent }) => textContent)).toContain('4');
    await all!.click();
    expect(await written(ids[0]!)).toBe('“No,” she said. “Never.” He left.');
    // The four replacements form one step, so a single undo takes them all back.
    await press('Control', 'z');
    await eventually(async () => expect(await written(ids[0]!)).toBe(text));
  });

  test('one click corrects a mistake in several scenes, and one undo in any of them reverts it', async () => {
    const texts = ['He could of gone. ', 'She could of stayed. ', 'It should of rained.'];
    const { novelId, ids } = await writeNovel(...texts.map(paragraph));
    // The expected texts. `replace` with a string changes the first match, and each text has one.
    const corrected = texts.map((text) => text.replace(' of ', ' have '));
    const shown = () => Promise.all(ids.map(written));
    const stored = async () => {
      const { data } = (await program.call('scenes.getTexts', ids)) as { data: SceneText[] };
      // Looks each text up by its id, so the result has the order of `ids` whatever the order of
      // the reply.
      return ids.map((id) => docToPlainText(data.find((text) => text.id === id)!.content));
    };
    await untilMarked('of', 'of', 'of');
    // An edit made before the correction. It is part of `before` and must survive when the
    // correction is undone.
    await putCaret(ids[1]!, 'She could ', 0);
    await program.page.keyboard.type('Yes. ');
    const before = await shown();
    const revisions = async () =>
      ((await program.call('novelRevisions.getHistory', novelId)) as { data: unknown[] }).data.length;

    await program.page.click('.grammar-check-finding');
    const all = await program.page.waitForSelector(inCard('contextual-action'));
    expect(await all!.evaluate(({ textContent }) => textContent)).toContain('all 3');
    await all!.click();
    // The sentence typed above has to be in the expected text too, since the correction leaves it
    // alone.
    corrected[1] = `Yes. ${corrected[1]}`;
    expect(await shown()).toEqual(corrected);
    await putCaret(ids[2]!, 'It should ', 0);
    // An edit made after the correction, in another scene than the first one. The first undo takes
    // back this typing, and the second takes back the correction in all three scenes.
    await program.page.keyboard.type('So. ');
    await press('Control', 'z');
    await eventually(async () => expect(await shown()).toEqual(corrected));
    // Counted between the two undos and compared at the end. The limit there shows that typing and
    // correcting do not fill the history with a revision for each small step.
    const kept = await revisions();
    await press('Control', 'z');
    await eventually(async () => expect(await shown()).toEqual(before));
    // The first two texts end with a space that the stored plain text does not have, hence the
    // `trim`.
    expect(await stored()).toEqual(before.map((text) => text.trim()));
    // Redo must bring back the correction in all scenes as well.
    await press('Control', 'Shift', 'z');
    await eventually(async () => expect(await shown()).toEqual(corrected));
    // After undo, redo and undo again, the findings must be back and still be correctable with one
    // click.
    await press('Control', 'z');
    await untilMarked('of', 'of', 'of');
    await program.page.$eval('.grammar-check-finding', (mark) => mark.scrollIntoView({ block: 'center' }));
    await program.page.click('.grammar-check-finding');
    await program.page.locator(inCard('contextual-action')).click();
    await eventually(async () => expect(await shown()).toEqual(corrected));
    await press('Control', 'z');
    await eventually(async () => expect(await shown()).toEqual(before));
    expect(kept).toBeLessThan(10);
  });
});

test('a finding in a folded section is shown when the writer steps to it', async () => {
  const attrs = { collapsed: true };
  const section = { type: 'collapsible', attrs, content: paragraph('A wierd rain fell.').content };
  // Thirty paragraphs stand before the section and thirty after it, so the section is child 31 of
  // the editor and the page is long enough to scroll.
  const lines = Array.from({ length: 30 }, (_, index) => paragraph(`Night ${index}.`).content![0]!);
  const { ids } = await writeNovel({ type: 'doc', content: [...lines, section, ...lines] });
  const { page } = program;
  await page.$eval(`${textIn(ids[0]!)} > :nth-child(31)`, (folded) =>
    folded.scrollIntoView({ block: 'center' }),
  );
  await untilMarked('wierd');
  // Puts the caret a little above the section, which is in view already. F7 should then unfold it
  // without moving the page, as the two readings of `scrollY` confirm.
  await page.click(`${textIn(ids[0]!)} > :nth-child(28)`);
  const place = await page.evaluate(() => scrollY);
  await press('F7');
  await page.waitForSelector(inCard('text'));
  expect(await page.evaluate(() => getSelection()!.toString())).toBe('wierd');
  expect(await page.evaluate(() => scrollY)).toBe(place);
});

test.each(['mouse', 'keyboard'])(
  'the toolbar steps through the findings of all scenes, by %s',
  async (by) => {
    await writeNovel(paragraph('Teh weir was wierd.'), paragraph('Nobody beleived it.'));
    await untilMarked('Teh', 'wierd', 'beleived');
    const use = async (button: string) => {
      if (by === 'mouse') return program.page.locator(button).click();
      // `focus` fails at once if the button is missing, so its appearance is awaited first. A
      // click by locator waits by itself.
      await program.page.locator(button).wait();
      await program.page.focus(button);
      await press('Enter');
    };
    // The fourth step goes from the last finding round to the first, and the fifth goes back
    // across the same border.
    for (const [step, word] of [
      ['Next', 'Teh'],
      ['Next', 'wierd'],
      ['Next', 'beleived'],
      ['Next', 'Teh'],
      ['Previous', 'beleived'],
    ]) {
      // The dialog is opened anew for each step.
      await use('[data-testid=spellcheck-quick-access]');
      await use(`[role=dialog] button::-p-text(${step})`);
      await eventually(async () => expect(await shownText()).toBe(word));
    }
  },
);

test('F7 in the empty field of a chat goes to the first scene below the bars', async () => {
  // Thirty-one paragraphs make the second scene long enough to fill the window once it is scrolled
  // to the top.
  const long = ['A wierd rain fell.', ...Array<string>(30).fill('Nobody slept.')];
  const content = long.flatMap((text) => paragraph(text).content!);
  const { ids } = await writeNovel(paragraph('Teh river rose.'), { type: 'doc', content });
  await untilMarked('Teh', 'wierd');
  const openTab = (name: string) => program.page.locator(`aside [role=tab][aria-label="${name}"]`).click();
  await openTab('Chat');
  // The caret is in the chat and gives no place in the manuscript, so the step has to go by what
  // is in view.
  const stepFromChat = async () => {
    await program.page.locator('[aria-label="Ask about your story…"]').click();
    await press('F7');
    await program.page.waitForSelector(inCard('text'));
    return shownText();
  };
  expect(await stepFromChat()).toBe('Teh');
  // Moves the first scene out of view above. Its "Teh" must now be passed over in favour of
  // "wierd".
  await program.page.$eval(textIn(ids[1]!), (text) => text.scrollIntoView());
  expect(await stepFromChat()).toBe('wierd');
  // Leaves the chat, so that its field does not stand beside the text in later tests.
  await openTab('Lore Book');
});

test('opening a text does not check it as a draft', async () => {
  const text = 'Teh weir was quiet.';
  // Set on the prototype, since the router of the running program exists already.
  const requests = vi.spyOn(Router.prototype, 'handleRequest');
  await writeNovel(paragraph(text));
  await program.page.waitForSelector('.spellcheck-misspelled');
  // A check of a draft could follow with some delay, so the absence below is tested after a pause.
  await wait(600);
  const { calls } = requests.mock;
  // Makes sure that the spy has seen requests at all. With an empty list the next expectation
  // would pass without meaning.
  expect(calls).not.toEqual([]);
  expect(calls).not.toContainEqual([
    textCheck.checkDraft.channel,
    expect.objectContaining({ text }),
    expect.anything(),
  ]);
  // Nothing in this file restores spies after each test, so it is done here.
  requests.mockRestore();
});

test('a misspelt word has its own colour inside a marked sentence', async () => {
  // A sentence of 50 words, 45 of them from the repetition, so that it is marked as a whole. The
  // misspelt word lies inside and splits that mark into pieces, of which "It was " is the first.
  await writeNovel(paragraph(`It was beleived that ${'he came and '.repeat(15)}went.`));
  await eventually(async () => {
    const lines = await program.page.$$eval('.grammar-check-finding', (marks) =>
      marks.map((mark) => [mark.textContent, getComputedStyle(mark).textDecorationColor] as const),
    );
    const colours = new Map(lines);
    // Both pieces are compared by their text. Without this line, a missing mark would also count
    // as a different colour.
    expect(colours.get('beleived')).toBeDefined();
    expect(colours.get('beleived')).not.toBe(colours.get('It was '));
  });
});

// Each row names a setting, whose help text has the same name with `InfoContent` added, and the
// rules that may report its examples.
test.each([
  ['commaBeforeAnd', ['COMMA_BEFORE_AND']],
  ['wordRepeatBeginning', ['ENGLISH_WORD_REPEAT_BEGINNING_RULE']],
  ['doubleHyphen', ['TWO_HYPHENS']],
  ['plainEnglishReplace', ['EN_PLAIN_ENGLISH_REPLACE']],
  ['tooLongSentence', ['TOO_LONG_SENTENCE']],
  ['compoundHyphenation', HYPHENATION_RULE_IDS],
  ['dashPunctuation', DASH_RULE_IDS],
] as const)(
  'the examples in the help for %s are found by its rule',
  async (setting, ruleIds: readonly string[]) => {
    const { data: novel } = (await program.call('novels.create', { title: setting })) as {
      data: { id: string };
    };
    // Turns on the rules that the examples need. The limit of 16 words lets an example of moderate
    // length count as too long.
    await program.call('novelPreferences.save', {
      novelId: novel.id,
      spellcheckSettings: {
        grammarCheckEnabled: true,
        doubleHyphenRuleEnabled: true,
        plainEnglishReplaceRuleEnabled: true,
        tooLongSentence: { enabled: true, maxWords: 16 },
        quoteStyle: 'straight',
      },
    });
    const help = texts.settings.spellcheck[`${setting}InfoContent`];
    // Takes the first part of each line in the form of a dash, a wrong text, an arrow and a better
    // text. The wrong one is what the rule has to find.
    const examples = [...help.matchAll(/^- `(.+)` → `.+`$/gm)];
    // If the help text were written in another form, the loop would have nothing to do and the
    // test would pass for no reason.
    expect(examples).not.toEqual([]);
    for (const [, text] of examples) {
      const { data } = (await program.call('textCheck.checkDraft', { text, novelId: novel.id })) as {
        data: SceneTextCheckResult;
      };
      // Other rules may report something as well. It is enough that one finding belongs to this
      // setting.
      expect(
        data.grammarFindings.filter(({ ruleId }) => ruleIds.includes(ruleId)),
        text,
      ).not.toEqual([]);
    }
  },
);

test('the card of a finding links to the setting of its rule, and switching that off removes the mark', async () => {
  const { novelId, ids } = await writeNovel(paragraph('She laughed and he left the house at noon.'));
  await untilMarked('laughed and');
  await program.page.click('.grammar-check-finding');
  await program.page.locator(inCard('settings')).click();
  await program.page.locator('label ::-p-text(Comma before and/or/but)').click();
  // The new setting must be stored before the novel is opened again, or the old one might still
  // apply.
  await eventually(async () => {
    const { data } = (await program.call('novelPreferences.get', novelId)) as { data: NovelPreferences };
    expect(data.spellcheckSettings).toMatchObject({ commaBeforeAndRuleEnabled: false });
  });
  await openNovel(novelId, ids[0]!);
  await untilMarked();
});

test('the window of a chat and the main window keep what the other has changed in the writing checks', async () => {
  const { novelId } = await writeNovel(paragraph('The fog lifts.'));
  const { data } = (await program.call('chat.createConversation', { novelId, title: 'Plot' })) as {
    data: { conversation: { id: string } };
  };
  const { id: conversationId } = data.conversation;
  // The main window shows the settings, so that changes from the other window can be watched
  // there.
  await program.go(`/novels/${novelId}/settings/spellcheck`);
  await program.call('chat.openDetached', { conversationId });
  const chat = (await program.windows()).find((page) => page.url().includes(conversationId))!;
  // The new window gets the same patience as the other waits in these tests.
  chat.setDefaultTimeout(patience);
  const word = '.MuiChip-root ::-p-text(Ostrevek)';
  const question = '[role=textbox][aria-label="Ask about your story…"]';
  await chat.locator(question).click();
  // Holds a name that no dictionary knows, in a sentence of 42 words, so one text yields both a
  // spelling and a grammar finding.
  await chat.keyboard.type(`Ostrevek ${'rises and '.repeat(20)} falls.`);
  await chat.locator('.spellcheck-misspelled').click();
  // Learns the word in the chat window. It must then appear in the settings of the main window
  // without a reload.
  await chat.locator(inCard('type-action')).click();
  await program.page.waitForSelector(word);
  // A change from the other side. The dialog in the chat window, opened below, has to show it as
  // checked.
  await program.page.locator('label::-p-text(Plain English suggestions)').click();

  await chat.locator('.grammar-check-finding ::-p-text(falls)').click();
  await chat.locator(inCard('settings')).click();
  await chat.locator('[role=dialog] label:has(:checked)::-p-text(Plain English suggestions)').wait();
  await chat.locator('[role=dialog] label::-p-text(Double hyphens as dashes)').click();
  await program.page.waitForSelector('label:has(:checked)::-p-text(Double hyphens as dashes)');
  // The chat window has just saved another setting. The learnt word must still be there, as saving
  // one change may not overwrite another.
  await program.page.waitForSelector(word);
  await chat.locator('[role=dialog] .MuiChip-root svg').click();
  // With `hidden`, this waits until the word is gone from the main window.
  await program.page.waitForSelector(word, { hidden: true });
  await chat.keyboard.press('Escape');
  // The word is no longer learnt, so the chat has to mark it again although its text has not
  // changed.
  await chat.waitForSelector('.spellcheck-misspelled::-p-text(Ostrevek)');
  // Closing the dialog must give the focus back to the field, so that the writer can go on typing.
  await chat.waitForSelector(`${question}:focus`);
  // Closes the second window, so that the following tests run with the main one alone.
  await program.call('chat.closeDetached', { conversationId });
});

test('a learnt word is not marked again by a check that started before it was stored', async () => {
  const { ids } = await writeNovel(paragraph('He went to Zorvath.'));
  await untilMarked('Zorvath');
  // `checked` stays pending until `release` is called. The saving of the preferences is held back
  // for that long.
  const [checked, release] = deferred();
  delayRequest(program, novelPreferences.save.channel, () => checked);
  await program.page.click('.spellcheck-misspelled');
  await program.page.locator(inCard('type-action')).click();
  await program.page.focus(textIn(ids[0]!));
  await press('End');
  // The new mistake starts a check while the learnt word is not stored yet, so the engine may
  // still report that word.
  await program.page.keyboard.type(' Soon teh rain fell.');
  // Once "teh" is marked, the result of that check has arrived. The list allows no second word, so
  // "Zorvath" must have been left out.
  await untilMarked('teh');
  release();
});

test('a finding that is ignored late closes only its own card', async () => {
  const { ids } = await writeNovel(paragraph('He could of gone. She should of stayed.'));
  await untilMarked('of', 'of');
  await program.page.click('.grammar-check-finding');
  const [stored, release] = deferred();
  // Holds back the storing of the ignored finding, so that the writer can step on before it is
  // done.
  delayRequest(program, ignoredGrammarOccurrences.create.channel, () => stored);
  await program.page.locator(inCard('type-action')).click();
  // The card now belongs to the second "of". The late reply concerns the first and must not close
  // it.
  await press('F7');
  release();
  await untilMarked('of');
  // Throws if the card has been closed, and so tests that it is still open.
  expect(await shownText()).toBe('of');
  await program.page.locator(inCard('type-action')).click();
  await program.page.waitForSelector(inCard('text'), { hidden: true });
  // Ignoring a finding removes its mark and leaves the words as they are.
  expect(await written(ids[0]!)).toBe('He could of gone. She should of stayed.');
});

test('ignored findings and learnt words are not marked again after a restart', async () => {
  const { novelId, ids } = await writeNovel(
    paragraph('He could of gone to Zorvath.'),
    paragraph('Zorvath was far.'),
  );
  await untilMarked('of', 'Zorvath', 'Zorvath');
  await program.page.click('.spellcheck-misspelled');
  await program.page.locator(inCard('type-action')).click();
  // The word was learnt in one scene, and its mark has to disappear from both.
  await untilMarked('of');
  await program.page.click('.grammar-check-finding');
  await program.page.locator(inCard('type-action')).click();
  await untilMarked();
  // The marks go before the word is known to be stored, so this waits for the stored preferences
  // before the program is stopped. They must still hold the setting from `writeNovel` too.
  await eventually(async () => {
    const { data } = (await program.call('novelPreferences.get', novelId)) as { data: NovelPreferences };
    expect(data.spellcheckSettings).toMatchObject({ customWords: ['Zorvath'], grammarCheckEnabled: true });
  });

  await program.stop();
  await start();
  await openNovel(novelId, ids[0]!);
  await program.page.focus(textIn(ids[0]!));
  await press('End');
  // Typing into the same paragraph makes the program check it again. When "teh" is marked, the old
  // finding and the learnt word would be back as well if they had been forgotten.
  await program.page.keyboard.type(' He staid, and teh rain fell.');
  await untilMarked('teh');
});

test('mistakes in summaries are marked without any click, and one click on a suggestion corrects them', async () => {
  const { novelId, ids } = await writeNovel(paragraph('The fog lifts.'));
  await program.call('scenes.update', ids[0], { summary: 'She finds nothng.' });
  // Moves the pointer into the corner, so that no mark appears because something lies under it.
  await program.page.mouse.move(0, 0);
  // Leaves the novel and opens it again, so that the page loads the summary that was stored behind
  // its back.
  await program.go('/novels');
  await openNovel(novelId, ids[0]!);
  await untilMarked('nothng');
  await program.go(`/novels/${novelId}/storyboard`);
  await untilMarked('nothng');
  await program.page.locator('.spellcheck-misspelled').click();
  await program.page.locator(inCard('suggestion')).click();
  // The corrected summary is read from the program and not from the page, which shows that it has
  // been saved.
  await eventually(async () => {
    const { data } = (await program.call('scenes.getOne', ids[0])) as { data: Scene };
    expect(data.summary).toBe('She finds nothing.');
  });
});

test('a new name in the lore is no mistake in summaries, until its entry is deleted', async () => {
  const { novelId, ids } = await writeNovel(paragraph('The fog lifts.'));
  await program.call('scenes.update', ids[0], { summary: 'She finds Ostrevek.' });
  await untilMarked('Ostrevek');
  const entry = (await program.call('loreEntries.create', { novelId, name: 'Ostrevek' })) as {
    data: { id: string };
  };
  // The page is not opened again. The new entry alone must remove the mark, and its deletion below
  // must bring it back.
  await untilMarked();
  await program.call('loreEntries.delete', entry.data.id);
  await untilMarked('Ostrevek');
});
