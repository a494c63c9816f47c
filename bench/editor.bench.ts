import { join } from 'node:path';
import type { CDPSession, KeyInput, Page } from 'puppeteer-core';
import type { Workbench } from '../test/editor/workbench';
import { openPage } from '../test/support/browser';
import { busyTime, settle } from './keys';
import { median } from './times';

declare const workbench: Workbench;

const loreNames = 300;
/** The rounds are many and short. The speed of a machine changes within seconds, and should change for all editors alike. */
const rounds = 12;
const keys = 40;

/** The compared editors. In `beside` and `bareBeside`, a model writes a word above the caret with every key. */
type Side = 'editor' | 'beside' | 'bare' | 'bareBeside';

/**
 * Measures the time that one key takes on the page's main thread, in milliseconds, with all work that follows from it.
 * It compares the complete editor with a bare one that has the same text and typography.
 */
export async function measureTyping(
  words: number,
  sides: Side[] = ['editor', 'beside', 'bare', 'bareBeside'],
): Promise<Record<Side, number>> {
  const { page, stop } = await openPage(join(import.meta.dirname, '../test/editor'));
  try {
    const session = await page.createCDPSession();
    await session.send('Performance.enable', { timeDomain: 'threadTicks' });
    await page.evaluate(openBoth, words, loreNames);
    const costs: Record<Side, number[]> = { editor: [], beside: [], bare: [], bareBeside: [] };
    for (let round = 0; round < rounds; round++) {
      for (const side of sides) {
        const isBare = side.startsWith('bare');
        await page.evaluate(putCaretInTheMiddle, isBare ? 'bare' : 'editor');
        if (side === 'beside') await page.evaluate(beginWriting);
        await settle(page);
        const write = { beside: writeWords, bareBeside: writeWordBare, editor: null, bare: null }[side];
        const measured = await typeKeys(page, session, write);
        if (side === 'beside') await page.evaluate(endWriting);
        // The first keys after a change of editor are slower.
        costs[side].push(...measured.slice(10));
      }
    }
    const { editor, beside, bare, bareBeside } = costs;
    return {
      editor: median(editor),
      beside: median(beside),
      bare: median(bare),
      bareBeside: median(bareBeside),
    };
  } finally {
    await stop();
  }
}

/** Measures the time for which the page holds when the whole text of a scene changes at once. */
async function measureChange(words: number, change: () => void, changeBare: () => void) {
  const { page, stop } = await openPage(join(import.meta.dirname, '../test/editor'));
  try {
    const session = await page.createCDPSession();
    await session.send('Performance.enable', { timeDomain: 'threadTicks' });
    await page.evaluate(openBoth, words, loreNames);
    const costs = { editor: [] as number[], bare: [] as number[] };
    for (let round = 0; round < rounds; round++)
      for (const side of ['editor', 'bare'] as const) {
        await page.evaluate(putCaretInTheMiddle, side);
        await settle(page);
        const before = await busyTime(session);
        await page.evaluate(side === 'editor' ? change : changeBare);
        await settle(page);
        costs[side].push((await busyTime(session)) - before);
      }
    return { editor: median(costs.editor), bare: median(costs.bare) };
  } finally {
    await stop();
  }
}

/** A chat brings the paragraphs of a scene into another order. The bare editor only draws the new text. */
export const measureMoving = (words: number) => measureChange(words, moveParagraphs, moveParagraphsBare);

/** A novel of 4,000 paragraphs is pasted, and the paste is undone. The bare editor puts the old text back. */
export const measurePasting = () => measureChange(1_000, pasteNovel, pasteNovelBare);

function pasteNovel() {
  const editor = workbench.cards[0]!.editor!;
  editor.view.pasteHTML('<p>The river rose and fell, and nobody slept.</p>'.repeat(4_000));
  editor.commands.undo();
}

function pasteNovelBare() {
  const { doc } = bareView.state;
  bareView.pasteHTML('<p>The river rose and fell, and nobody slept.</p>'.repeat(4_000));
  bareView.dispatch(bareView.state.tr.replaceWith(0, bareView.state.doc.content.size, doc.content));
}

function moveParagraphs() {
  const editor = workbench.cards[0]!.editor!;
  const { content = [] } = editor.getJSON();
  const places = content.map((_, index) => (index * 37) % 101);
  const order = [...places.keys()].sort((one, other) => places[one]! - places[other]!);
  workbench.replaceDocument(editor, { type: 'doc', content: order.map((index) => content[index]!) });
}

function moveParagraphsBare() {
  const { doc, tr } = bareView.state;
  const places = doc.children.map((_, index) => (index * 37) % 101);
  const order = [...places.keys()].sort((one, other) => places[one]! - places[other]!);
  bareView.dispatch(
    tr.replaceWith(
      0,
      doc.content.size,
      order.map((index) => doc.child(index)),
    ),
  );
}

function openBoth(wordCount: number, entryCount: number) {
  const entries = workbench.manyEntries(entryCount);
  const scene = workbench.longScene(wordCount, entries);
  workbench.open({ value: scene, loreEntries: entries, sceneId: 'measured' });
  const surface = document.querySelector('.ProseMirror')!.parentElement!.parentElement!;
  surface.id = 'editor';
  const bare = document.createElement('div');
  bare.id = 'bare';
  bare.className = surface.className;
  // The bare editor gets the same card around it.
  const card = surface.closest('section')!.cloneNode() as HTMLElement;
  card.append(bare);
  surface.closest('main')!.append(card);
  Object.assign(globalThis, { bareView: workbench.openBareEditor(scene, bare) });
}

function putCaretInTheMiddle(side: string) {
  for (const id of ['editor', 'bare']) document.getElementById(id)!.hidden = id !== side;
  const view = document.querySelector<HTMLElement>(`#${side} .ProseMirror`)!;
  const paragraph = view.children[Math.floor(view.children.length / 2)]!;
  paragraph.scrollIntoView({ block: 'center' });
  view.focus();
  const text = document.createTreeWalker(paragraph, NodeFilter.SHOW_TEXT).nextNode()!;
  getSelection()!.collapse(text, Math.min(5, text.textContent!.length));
}

function beginWriting() {
  const place = { from: 0, to: 0, isInline: false };
  workbench.models.awaitText(workbench.cards[0]!.editor!, { callId: 'bench', place, label: '' });
}

/** Shows words of a model. Without `isShown`, it only prepares them, which gives the cost of the measurement itself. */
function writeWords(count: number, isShown: boolean) {
  const written = Array.from({ length: count }, (_, word) => 'the river rose and fell'.split(' ')[word % 5]);
  const paragraphs = written.join(' ').match(/(?:\S+ ?){1,60}/g)!;
  const blocks = paragraphs.map((text) => ({ type: 'paragraph', content: [{ type: 'text', text }] }));
  if (isShown) workbench.models.showText(workbench.cards[0]!.editor!, 'bench', blocks);
}

declare const bareView: ReturnType<typeof workbench.openBareEditor>;

function writeWordBare(_: number, isShown: boolean) {
  if (isShown) bareView.dispatch(bareView.state.tr.insertText('river ', 1));
}

function endWriting() {
  workbench.models.removeText(workbench.cards[0]!.editor!, 'bench');
}

async function typeKeys(page: Page, session: CDPSession, write: typeof writeWords | null): Promise<number[]> {
  const costs: number[] = [];
  let before = await busyTime(session);
  const idle: number[] = [];
  for (let key = 0; key < 5; key++) {
    if (write) await page.evaluate(write, 300, false);
    await settle(page);
    const after = await busyTime(session);
    idle.push(after - before);
    before = after;
  }
  for (let key = 0; key < keys; key++) {
    if (write) await page.evaluate(write, 300 + key, true);
    await page.keyboard.press('the rain fell '[key % 14] as KeyInput);
    await settle(page);
    const after = await busyTime(session);
    costs.push(after - before - median(idle));
    before = after;
  }
  return costs;
}
