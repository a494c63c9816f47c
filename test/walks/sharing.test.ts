/*
 * Lets two authors change one text at the same time and checks that no sentence is lost, doubled
 * or torn. One author types in the page, whose requests pass through a mock that delays the
 * answers and refuses some saves; the other one reads and saves straight through the router. Each
 * seed runs once for a scene, a note and an entry, in a new novel but in the same program. At the
 * end the mock is removed, and the stored text, the shown text and the list of sentences must
 * agree.
 */
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { loreEntries, notes, scenes } from '#shared/channels/index';
import { type DocumentNode, docToPlainText, toEditorDocument } from '#shared/documents/index';
import type { Act } from '#shared/records/structure';
import { paragraphs } from '../manuscript/novel';
import { startProgram } from '../support/program';
import { createRandom } from '../support/seeded-random';
import { paragraph } from '../support/small-novel';
import { eventually } from '../support/waiting';

/**
 * The writer and another author add sentences to the same text, while answers of the program are late and some saves are
 * refused. `WALKS=1,2,3 STEPS=100` runs the walks with these seeds and 100 steps each.
 */
const seeds = (process.env.WALKS ?? '1').split(',').map(Number);
const steps = Number(process.env.STEPS ?? 15);
vi.setConfig({ testTimeout: 60_000 + steps * 10_000 });

let program: Awaited<ReturnType<typeof startProgram>>;
beforeAll(async () => {
  program = await startProgram();
  await program.page.setViewport({ width: 1300, height: 900 });
});
afterAll(() => program?.stop());

interface Stored {
  id: string;
  updatedAt: string;
  content?: unknown;
  description?: unknown;
}
const call = async <Answer>(member: string, ...args: unknown[]) =>
  ((await program.call(member, ...args)) as { data: Answer }).data;

/**
 * `field` and `write` belong together: an entry keeps its document as a JSON string in
 * `description`, the other two keep the document itself in `content`.
 */
const kinds = {
  scene: { records: 'scenes', field: 'content', channels: scenes, tab: '', write: (text: unknown) => text },
  note: {
    records: 'notes',
    field: 'content',
    channels: notes,
    tab: 'Note Book',
    write: (text: unknown) => text,
  },
  entry: {
    records: 'loreEntries',
    field: 'description',
    channels: loreEntries,
    tab: 'Lore Book',
    write: JSON.stringify,
  },
} as const;

test.each(
  seeds.flatMap((seed) => (['scene', 'note', 'entry'] as const).map((kind) => [kind, seed] as const)),
)('each sentence of two authors who write in the same text stays whole: %s, walk %i', async (kind, seed) => {
  const { page } = program;
  const { records, field, channels, tab, write } = kinds[kind];
  const dice = createRandom(seed);
  /** The number of requests differs from run to run, and must not change what the authors do. */
  const delays = createRandom(seed);
  const { id: novelId } = await call<Stored>('novels.create', { title: `Way ${seed}` });
  const [act] = await call<Act[]>('acts.getOutline', novelId);
  const scene = act!.chapters![0]!.scenes![0]!;
  // A new novel already has a scene, while a note or an entry has to be created.
  const { id } =
    kind === 'scene' ? scene : await call<Stored>(`${records}.create`, { novelId, name: 'Mara' });
  await call(`${records}.update`, id, { [field]: write(paragraph('Start.')) });
  const editor = `${tab ? '[role=dialog]' : '.scene-text'} .ProseMirror`;
  await program.go(`/novels/${novelId}/manuscript/all`);
  await page.waitForSelector('.scene-text .ProseMirror');
  if (tab) {
    await page.locator(`aside [role=tab][aria-label="${tab}"]`).click();
    await page.locator(`[data-stop="${id}"]`).click();
  }
  await page.locator(editor).click();

  const { router } = program.program;
  // Bound before the mock takes its place, so this still reaches the real method. The mock itself
  // calls it too, and would otherwise call itself.
  const ask = router.handleRequest.bind(router);
  /** Asks the program as another window would, without delay. */
  const askAtOnce = async (channel: string, payload: unknown) =>
    ((await ask(channel, payload, undefined as never)) as { data: Stored }).data;
  const read = async () => {
    const record = await askAtOnce(channels.getOne.channel, id);
    return { text: toEditorDocument(record[field] as string), knownDate: record.updatedAt };
  };
  // A save that is let through reaches the program at once, and only its answer is late, so the
  // other author can change the text before the page hears of its own save. A refused save does
  // not reach the program.
  const line = vi.spyOn(router, 'handleRequest').mockImplementation(async (...question) => {
    const isSave = question[0] === channels.update.channel;
    const isRefused = isSave && delays.below(8) === 0;
    const answer = isRefused ? Promise.reject(new Error('The disk is full.')) : ask(...question);
    // `allSettled` does not throw on a refusal, so a refused answer is as late as any other; the
    // `return` then passes the refusal on.
    await Promise.allSettled([answer, new Promise((resolve) => setTimeout(resolve, delays.below(900)))]);
    return answer;
  });
  // The program is shared, so the mock must go even when a test fails.
  onTestFinished(() => line.mockRestore());

  const done: string[] = [];
  const sentences = ['Start.'];
  // Both authors draw from one count, such as writer1. and other2., so each sentence occurs once.
  const sentence = (author: string) => {
    const words = `${author}${sentences.length}.`;
    sentences.push(words);
    return words;
  };
  const press = async (...keys: ('Home' | 'End' | 'Enter' | 'ArrowUp' | 'ArrowDown')[]) => {
    done.push(keys.join('+'));
    for (const key of keys) await page.keyboard.press(key);
  };
  const type = async () => {
    const words = sentence('writer');
    done.push(words);
    await page.keyboard.type(` ${words}`, { delay: dice.below(2) * 30 });
  };
  /** Adds a sentence to a paragraph or as a new one, which has an id if it comes from an editor and none from a tool. */
  const changeElsewhere = async () => {
    const { text: document, knownDate } = await read();
    const words = sentence('other');
    const text = (text: string) => ({ type: 'text', text });
    const blocks: DocumentNode[] = [...document.content!];
    const at = dice.below(blocks.length);
    const { content = [] } = blocks[at]!;
    // Way 0 puts the sentence before the text of the block, 1 after it, and 2 makes a new
    // paragraph in front of the block.
    const way = dice.below(3);
    if (way === 2) blocks.splice(at, 0, ...dice.pick([paragraph, paragraphs])(words).content!);
    else
      blocks[at] = {
        ...blocks[at]!,
        content: way ? [...content, text(` ${words}`)] : [text(`${words} `), ...content],
      };
    done.push(`${words} at ${at}, way ${way}`);
    const value = write({ ...document, content: blocks });
    // Names the text and the date that this change started from; both come from the same read.
    const edit = { known: kind === 'entry' ? { [field]: write(document) } : document, knownDate };
    // The page would not hear of a scene whose text alone was saved by a page, because no other one can show it.
    const others = kind === 'scene' ? { summary: words } : {};
    await askAtOnce(channels.update.channel, { id, data: { [field]: value, ...others, edit } });
  };
  // Typing and changes from elsewhere are listed twice, so each has two chances in nine.
  const actions = [
    type,
    type,
    changeElsewhere,
    changeElsewhere,
    () => press('End', 'Enter'),
    () => press('End'),
    () => press('ArrowUp', 'End'),
    () => press('ArrowDown', 'End'),
    () => new Promise((resolve) => setTimeout(resolve, dice.below(1500))),
  ];
  for (let step = 0; step < steps; step += 1) await dice.pick(actions)();
  // From here no save is refused, so a change whose last save failed can still be stored.
  line.mockRestore();

  await eventually(async () => {
    const { text } = await read();
    const stored = text.content!.map((block) => docToPlainText(block));
    // A sentence that was typed into another one shows up as a fragment such as er1., and a
    // doubled one makes the list longer. Both lists are sorted, because the order of the authors'
    // sentences is free.
    const all = stored.join(' ').match(/[A-Za-z]+\d*\./g);
    expect(all?.toSorted(), done.join('\n')).toEqual(sentences.toSorted());
    const shown = await page.$$eval(`${editor} p`, (lines) => lines.map((line) => line.textContent.trim()));
    expect(shown, done.join('\n')).toEqual(stored);
  });
});
