/*
 * Drags content with a real mouse in a browser, then checks where it lands and where the writer's
 * next letters go. The test driven by the table opens two scenes, puts the caret in the first,
 * measures both ends of the drag, drags and types, and then steps through undo and redo. The other
 * tests cover a hand that slips during a click, text that changes in the middle of a drag, fields
 * outside the scene text and content from another window. Points are pixels measured on the page
 * as it is laid out, so a scene has to be open before its points are taken.
 */
import type { TiptapEditorHTMLElement } from '@tiptap/core';
import type { KeyInput, Target } from 'puppeteer-core';
import { expect, onTestFinished, test } from 'vitest';
import type { EditorDocument } from '#shared/documents/index';
import { eventually } from '../support/waiting';
import { behind, centreOf, dragFrom, handleOf, type Point, select } from './drag';
import {
  call,
  openNovel,
  page,
  paragraphs,
  pressWithControl,
  program,
  putCaretAfter,
  shown,
  startOnce,
  textIn,
} from './novel';

startOnce();

const sectionTitle = '[aria-label="Section title"]';

/** The text of a document. Its sections stand in brackets, with their titles. */
const read = ({ content = [] }: Partial<EditorDocument>): string =>
  content
    .map(({ type, text, attrs, ...block }) =>
      type === 'collapsible' ? `[${attrs!.title}: ${read(block)}]` : (text ?? read(block)),
    )
    .join(content[0]?.type === 'text' ? '' : '|')
    .replaceAll('\u00a0', ' ');

/** Types words as one undo step. On a busy machine, a pause between the letters would make them two. */
const typeAtOnce = (words: string) =>
  Promise.all(Array.from(words, (letter) => page.keyboard.press(letter as KeyInput)));

interface Drag {
  what: string;
  /**
   * Runs before "to", which receives its result, so a target can be given relative to the start.
   */
  from: () => Promise<Point>;
  to: (from: Point) => Promise<Point> | Point;
  /**
   * Goes down only after the drag has begun and comes up after the mouse button, so it is held at
   * the moment of the drop.
   */
  key?: KeyInput;
  /** The text after the drag, with a "_" where the writer goes on. */
  result: string;
}

/**
 * The drags start from "Low tide.|Fog rose.|[Plan: Nobody slept.] / Morning." with the caret after
 * "Low". A dragged paragraph leaves the writer at "Low", even when that paragraph itself moves.
 * Dragged words take the writer along, so the "_" stands right behind them.
 */
const drags: Drag[] = [
  {
    what: 'a paragraph that goes to another scene',
    from: () => handleOf('Fog rose'),
    to: () => behind('Morning.'),
    result: 'Low_ tide.|[Plan: Nobody slept.] / Morning.|Fog rose.',
  },
  {
    what: 'the paragraph of the writer that goes to another scene',
    from: () => handleOf('Low'),
    to: () => behind('Morning.'),
    result: 'Fog rose.|[Plan: Nobody slept.] / Morning.|Low_ tide.',
  },
  {
    what: 'the paragraph of the writer that is copied',
    from: () => handleOf('Low'),
    to: () => behind('Morning.'),
    key: 'Control',
    result: 'Low_ tide.|Fog rose.|[Plan: Nobody slept.] / Morning.|Low tide.',
  },
  {
    what: 'a paragraph that goes into the section on whose title it is dropped',
    from: () => handleOf('Fog rose'),
    to: () => centreOf(sectionTitle),
    result: 'Low_ tide.|[Plan: Fog rose.|Nobody slept.] / Morning.',
  },
  {
    what: 'a paragraph that cannot become the title of a chapter',
    from: () => handleOf('Fog rose'),
    to: () => centreOf('[aria-label="Chapter title"]'),
    result: 'Low_ tide.|Fog rose.|[Plan: Nobody slept.] / Morning.',
  },
  {
    what: 'words that go to another scene',
    from: () => select('Fog rose'),
    to: () => behind('Morning'),
    result: 'Low tide.|Fog .|[Plan: Nobody slept.] / Morningrose_.',
  },
  {
    what: 'words that are dropped where they were',
    from: () => select('Fog rose'),
    // Six pixels left of the press is still within the selected word, so the drop changes no text.
    to: ({ x, y }) => ({ x: x - 6, y }),
    result: 'Low tide.|Fog rose_.|[Plan: Nobody slept.] / Morning.',
  },
];

const openScenes = () => {
  const content = paragraphs('Nobody slept.').content!;
  const section = { type: 'collapsible', attrs: { title: 'Plan' }, content };
  return openNovel(
    { type: 'doc', content: [...paragraphs('Low tide.', 'Fog rose.').content!, section] },
    paragraphs('Morning.'),
  );
};

test.each(drags)('after a drag of $what, the writer goes on, and undo and redo follow', async (drag) => {
  const { sceneIds } = await openScenes();
  const [first, last] = sceneIds as [string, string];
  const textOf = (documents: EditorDocument[]) => documents.map(read).join(' / ');
  const shows = (expected: string) =>
    eventually(async () => {
      const documents = await page.$$eval('.scene-text .ProseMirror', (texts) =>
        texts.map((text) => (text as TiptapEditorHTMLElement).editor!.getJSON()),
      );
      expect(textOf(documents as EditorDocument[])).toBe(expected);
    });
  // Asks for the scenes again until the stored text matches, since saving may lag behind the page.
  // The order of the ids is kept, so the first scene stands before the " / ".
  const stores = (expected: string) =>
    eventually(async () => {
      const scenes = await Promise.all([first, last].map((id) => call('scenes.getOne', id)));
      expect(
        textOf((scenes as { data: { content: EditorDocument } }[]).map(({ data }) => data.content)),
      ).toBe(expected);
    });

  const before = 'Low tide.|Fog rose.|[Plan: Nobody slept.] / Morning.';
  // The caret has to be set before the start is found: select() replaces it with a selection,
  // while handleOf() only moves the pointer.
  await putCaretAfter(page, first, 'Low');
  const from = await drag.from();
  await dragFrom(from, await drag.to(from), drag.key);
  await typeAtOnce(' on');
  // "Low_ tide." becomes "Low tide." right after the drop and "Low on tide." once the words are
  // typed.
  const [dropped, typed] = [drag.result.replace('_', ''), drag.result.replace('_', ' on')];
  await shows(typed);
  await stores(typed);
  // A drop that changes nothing must not add an undo step. For the chapter title, the dropped text
  // equals the text before, so one undo leads from the typed text to the start; otherwise it takes
  // two.
  const states = dropped === before ? [before, typed] : [before, dropped, typed];
  // The typed text is already on the page, so undo begins with the state before it.
  for (const state of states.toReversed().slice(1)) {
    await pressWithControl(page, 'z');
    await shows(state);
  }
  for (const state of states.slice(1)) {
    await pressWithControl(page, 'y');
    await shows(state);
  }
  await stores(typed);
});

test('after a block was dragged, the next letters go on where the writer was', async () => {
  const section = { type: 'collapsible', content: paragraphs('Nobody slept.').content! };
  const content = [...paragraphs('Low tide.', 'Fog.').content!, section];
  const { sceneIds } = await openNovel({ type: 'doc', content });
  const [scene] = sceneIds as [string];
  await putCaretAfter(page, scene, 'Low');

  // The hand moves during a click.
  const grip = await centreOf(`${textIn(scene)} [data-drag-handle]`);
  // A drag this short leaves the block in place, and the caret stays after "Low", so "er" makes
  // "Lower".
  await dragFrom(grip, { x: grip.x + 6, y: grip.y + 1 });
  await page.keyboard.type('er');
  expect(await shown(page, scene)).toMatch(/^Lower tide\.Fog\..*Nobody slept\.$/);

  const own = `${textIn(scene)} > p`;
  const handle = '[aria-label="Drag block or open options"]';
  await page.hover(own);
  const fog = await centreOf(`${own} + p`);
  await dragFrom(await centreOf(handle), { x: 1280, y: fog.y });
  await page.keyboard.type('ed');
  await page.hover(own);
  // Eight pixels below the middle of "Fog." puts the paragraph behind it. The caret moves along
  // inside the paragraph, so "Lowered" goes on as "Lowered the".
  await dragFrom(await centreOf(handle), { ...fog, y: fog.y + 8 });
  await page.keyboard.type(' the');
  expect(await shown(page, scene)).toMatch(/^Fog\.Lowered the tide\..*Nobody slept\.$/);
});

test('a paragraph that others change while it is dragged is not doubled', async () => {
  const [first] = (await openScenes()).sceneIds as [string];
  await putCaretAfter(page, first, 'Low');
  const from = await handleOf('Fog rose');
  const to = await behind('Morning.');
  // The steps of the drag are written out because the change has to fall between the press and the
  // release.
  await page.mouse.move(from.x, from.y);
  await page.mouse.down();
  await page.mouse.move(from.x + 5, from.y, { steps: 3 });
  await page.$eval(textIn(first), (text) => {
    const { editor } = text as TiptapEditorHTMLElement;
    // Position 15 lies right behind "Fog": 9 letters of "Low tide.", 2 for the edges of that
    // paragraph, 1 for the start of the next and 3 letters. "Fog rose." thus becomes "Foggy night
    // rose." while it is held.
    editor!.view.dispatch(editor!.state.tr.insertText('gy night', 'Low tide.'.length + 6));
  });
  await page.mouse.move(to.x, to.y, { steps: 5 });
  await page.mouse.up();
  await page.keyboard.type(' on');
  // Takes only paragraphs directly in a scene, so "Nobody slept." inside the section is not in the
  // list.
  const texts = await page.$$eval('.scene-text .ProseMirror > p', (all) =>
    all.map((text) => text.textContent),
  );
  expect(texts.join('|').replaceAll('\u00a0', ' ')).toBe('Low on tide.|Foggy night rose.|Morning.');
});

test('a section that is dragged while the writer types its title keeps them there', async () => {
  const [, last] = (await openScenes()).sceneIds as [string, string];
  await page.click(sectionTitle);
  await page.keyboard.press('End');
  await dragFrom(await centreOf('[data-drag-handle]'), await behind('Morning.'));
  await page.keyboard.type(' on');
  await page.waitForSelector(`${textIn(last)} ${sectionTitle}[value="Plan on"]`);
});

test.each([
  ['the title of a section', sectionTitle, 'Planrose on'],
  ['the title of a chapter', '[aria-label="Chapter title"]', 'Untitled Chapterrose on'],
  ['a summary', '.scene-summary [role=textbox]', 'rose on'],
  ['a search', 'aside [role=tabpanel] input', 'rose on'],
])('words are copied into %s, and the writer goes on behind them', async (_, selector, expected) => {
  const { sceneIds } = await openScenes();
  await page.locator('aside [role=tab][aria-label="Lore Book"]').click();
  const from = await select('Fog rose');
  // Aims near the right end of the field, so the words land behind text that is already there:
  // "Plan" becomes "Planrose".
  await dragFrom(from, await centreOf(selector, 0.9));
  await page.keyboard.type(' on');
  const content = () =>
    page.$eval(selector, (field) => (field as HTMLInputElement).value ?? field.textContent);
  await eventually(async () => expect((await content()).replace('\u00a0', ' ')).toBe(expected));
  // The words stay in the scene as well, so this is a copy and not a move.
  expect(await shown(page, sceneIds[0]!)).toContain('Fog rose.');
  // One Backspace for each character of "rose on" empties the search again.
  if (selector.startsWith('aside')) for (const _letter of expected) await page.keyboard.press('Backspace');
});

test.each([
  [
    'a link',
    {
      items: ['text/uri-list', 'text/plain'].map((mimeType) => ({ mimeType, data: 'https://example.com/' })),
    },
  ],
  ['a file', { items: [], files: [import.meta.filename] }],
])('%s from another window is not opened', async (_, data) => {
  const [scene] = (await openScenes()).sceneIds as [string];
  const opened: string[] = [];
  const note = (target: Target) => opened.push(target.url());
  // Notes the address of each page or other target the browser opens from here on. The listener is
  // removed even when the test fails.
  program.browser.on('targetcreated', note);
  onTestFinished(() => void program.browser.off('targetcreated', note));
  const address = page.url();
  const session = await page.createCDPSession();
  const drop = async (point: Point, dropped: object) => {
    // A drag from outside has no mouse press in the page, so its events are sent to the browser
    // directly, in the order of a real drag.
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
      await session.send('Input.dispatchDragEvent', {
        type,
        ...point,
        data: { items: [], dragOperationsMask: 1, ...dropped },
      });
  };
  await drop(await centreOf('aside'), data);
  await drop(await centreOf('[aria-label="Chapter title"]'), { ...data, items: data.items.slice(0, 1) });
  // Only "gy" may arrive: with " night" typed behind it, "Fog rose." reads "Foggy night rose.",
  // with no "x" from the script between.
  await drop(await behind('Fog'), {
    items: [{ mimeType: 'text/html', data: '<script>x</script><b>gy</b>' }],
  });
  await page.keyboard.type(' night');
  await eventually(async () => expect(await shown(page, scene)).toContain('Foggy night rose.'));
  // One comparison covers both failures: leaving the page changes the first address, and a new tab
  // or window adds another.
  expect([page.url(), ...opened]).toEqual([address]);
});
