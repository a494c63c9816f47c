/*
 * Runs the services of the main process on one long novel and compares each with a simpler task.
 * Saving and finding are timed call by call against a plain SQL statement, and their medians are
 * reported. The other measurements pass their work to `besideNovelCopy`. Except for the merge,
 * which works on documents in memory, all share one story and one database, so each finds what the
 * earlier ones have left.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buildStory } from '../src/main/app/story';
import { StoryChangeEvents } from '../src/main/app/story-change-events';
import { mergeIntoText } from '../src/main/records/merge-documents';
import { watchRecords } from '../src/main/records/watch-records';
import { type DatabaseHandles, openDatabase } from '../src/main/storage/database';
import type { EditorDocument } from '../src/shared/documents/index';
import { longNovel, storeLongNovel, writeLongScene } from '../test/support/long-novel';
import type { Measurement } from './measurements';
import { besideNovelCopy } from './novel-copy';
import { measureReplies } from './replies.bench';
import { median, timeOf } from './times';

type Story = ReturnType<typeof buildStory>;

/** Measures the program's services with a long novel in a database on the disk. */
export async function measureStory(): Promise<Measurement[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tamberlyn-bench-'));
  storeLongNovel(folder);
  const handles = openDatabase(join(folder, 'app.db'));
  try {
    const story = buildStory(handles);
    // The search index and the mentions are complete before anything is timed, so that no
    // measurement pays for building them.
    await story.novelSearchIndex.rebuildAllDocuments();
    await story.mentions.rescanNovel(longNovel.id);
    // The elements are evaluated from top to bottom. The oldest pick comes last, because it moves
    // every scene many times and leaves thousands of entries in the undo log.
    return [
      measureSaving(story, handles),
      measureFinding(story, handles),
      await measureMerging(),
      await measureRenaming(story),
      await measureDeleting(story, handles),
      ...(await measureReplies(story, handles)),
      await measureOldestPick(story),
    ];
  } finally {
    handles.sqlite.close();
    rmSync(folder, { recursive: true });
  }
}

/** Measures saving. Each scene gets new words near its start, which moves all names after them. */
function measureSaving({ scenes }: Story, { sqlite }: DatabaseHandles): Measurement {
  // The floor of a save: the same kind of row is written, but without any of the service's work.
  const update = sqlite.prepare('UPDATE scenes SET content = ?, updated_at = ? WHERE id = ?');
  const saves: number[] = [];
  /** The text on which each save is based. The page sends it too. */
  const knownDates = new Map<string, string>();
  const updates: number[] = [];
  // 600 rounds over 150 scenes save each scene four times. `scene-1` gets one, four, seven and
  // three repetitions, so no save repeats the text of the one before.
  for (let round = 0; round < 600; round += 1) {
    const number = (round % 150) + 1;
    const id = `scene-${number}`;
    const content = writeLongScene(number);
    const text = content.content![3]!.content![0]!;
    text.text = `${'and then '.repeat(1 + (round % 7))}${text.text}`;
    const json = JSON.stringify(content);
    updates.push(timeOf(() => update.run(json, new Date().toISOString(), id)));
    // The plain update has just stored the text without this word. Without the addition, the
    // service would be given content that is already in the row.
    text.text = `So ${text.text}`;
    // The first save of a scene has no earlier answer to refer to and sends the current time.
    // Later ones send the `updatedAt` that the previous save returned.
    const knownDate = knownDates.get(id) ?? new Date().toISOString();
    saves.push(
      timeOf(() => knownDates.set(id, scenes.update(id, { content, edit: { knownDate } }).updatedAt)),
    );
  }
  // The first 100 rounds are dropped, so that the costs of warming up do not count. Each median
  // comes from the remaining 500.
  return {
    name: 'save a scene with its mentions and search documents',
    takes: median(saves.slice(100)),
    floor: median(updates.slice(100)),
    limit: 5,
  };
}

const words = 'water river rain night mother stone light door hand table garden winter letter window'.split(
  ' ',
);

function measureFinding({ novelSearchIndex }: Story, { sqlite }: DatabaseHandles): Measurement {
  // A pattern that begins with a wildcard cannot use an ordinary index, so SQLite has to look
  // through the texts of the novel. That makes it a fair floor for a search.
  const query = sqlite.prepare(
    'SELECT scene_id FROM novel_search_documents WHERE novel_id = ? AND text LIKE ?',
  );
  const searches: number[] = [];
  const queries: number[] = [];
  // Each of the 14 words is sought in three forms, such as 'water', 'waters' and 'the water',
  // which makes 42 searches.
  for (const word of [...words, ...words.map((word) => `${word}s`), ...words.map((word) => `the ${word}`)]) {
    queries.push(timeOf(() => query.all(longNovel.id, `%${word}%`)));
    const request = { novelId: longNovel.id, query: word, caseSensitive: false, wholeWord: false };
    searches.push(timeOf(() => novelSearchIndex.searchNovel(request)));
  }
  return {
    name: 'find a word in the whole novel',
    takes: median(searches),
    floor: median(queries),
    limit: 3,
  };
}

/** Measures the merge of a scene of 20,000 words in which another author has changed every paragraph. */
async function measureMerging(): Promise<Measurement> {
  const content = Array.from({ length: 10 }, (_, index) => writeLongScene(index + 1).content!).flat();
  // Builds a new document from the shared paragraphs without changing them, so that the three
  // versions stay independent. Only the first text node of a paragraph is kept, which suits
  // paragraphs with a single one.
  const write = (change: (text: string, paragraph: number) => string): EditorDocument => ({
    type: 'doc',
    content: content.map((paragraph, index) => {
      const [text] = paragraph.content!;
      return { ...paragraph, content: [{ ...text!, text: change(text!.text!, index) }] };
    }),
  });
  const known = write((text) => text);
  // Needs more than 300 paragraphs. With fewer, the writer's own version would equal the known one
  // and there would be nothing of theirs to merge.
  const own = write((text, paragraph) => (paragraph === 300 ? `${text} And then she went home.` : text));
  // Without the `g` flag only the first match in a paragraph changes: 'Then Anna said nothing'
  // becomes 'Then Beatrice said nothing'. A paragraph without the phrase stays equal.
  const theirs = write((text) => text.replace(/ \w+ said nothing/, ' Beatrice said nothing'));
  const merge = async () => mergeIntoText('scene', own, [known, theirs]);
  return {
    name: 'merge a scene of 20,000 words that was changed in every paragraph',
    ...(await besideNovelCopy(15, merge)),
    limit: 2,
  };
}

async function measureRenaming({ loreEntries }: Story): Promise<Measurement> {
  const hold = await besideNovelCopy(5, (round) => {
    // The round makes each name new. An equal name would leave no mentions to update.
    loreEntries.update('lore-7', { name: `Renamed ${round}` });
    return loreEntries.whenMentionsUpdated();
  });
  return { name: 'rename a lore entry: longest hold of the main loop', ...hold, limit: 2 };
}

/** Measures creating and deleting an entry whose name is in every paragraph, like that of a main character. */
async function measureDeleting(
  { loreEntries, mentions }: Story,
  { sqlite }: DatabaseHandles,
): Promise<Measurement> {
  // The receivers do nothing, so the handling of the changes is measured without windows,
  // spellchecker or text checks behind it.
  const events = new StoryChangeEvents({
    broadcast: () => {},
    spellcheck: { invalidateLoreWordsCache: () => {} },
    rechecks: { refreshSceneTextChecks: async () => {}, refreshNovelTextChecks: async () => {} },
  });
  // Has to precede the rounds, or their changes would not reach the handler.
  watchRecords(sqlite, events.handleChanges);
  const hold = await besideNovelCopy(3, async () => {
    const { id } = loreEntries.create({ novelId: longNovel.id, name: 'The' });
    await mentions.rescanNovel(longNovel.id);
    // Removing the entry is part of the measured work, and it lets the next round create the same
    // name again.
    loreEntries.remove(id);
  });
  return {
    name: 'create and delete an entry with 20,000 mentions: longest hold of the main loop',
    ...hold,
    limit: 2,
  };
}

/** Measures the undo of the oldest of 5,000 moves, which the writer picks from the history, and its redo. */
async function measureOldestPick({ scenes, undoHistory, undoLog }: Story): Promise<Measurement> {
  // Reads the current chapter first, because earlier rounds have already moved the scene.
  const move = (sceneId: string, toChapterId: string) => {
    const { chapterId } = scenes.getOne(sceneId)!;
    scenes.move({ sceneId, fromChapterId: chapterId, toChapterId, fromOrder: [], toOrder: [sceneId] });
  };
  // 34 rounds of 150 scenes make 5,100 moves. The target shifts by 7 chapters per round: `scene-1`
  // goes to `chapter-9`, then to `chapter-16`. A scene is thus never sent to the chapter where the
  // previous round put it.
  for (let round = 1; round <= 34; round += 1)
    for (let scene = 1; scene <= 150; scene += 1)
      move(`scene-${scene}`, `chapter-${((scene + round * 7) % 30) + 1}`);
  const moves = undoLog.listAround({ entityType: 'scene', entityId: 'scene-1', actionType: 'scene.move' });
  // Relies on `done` running from the newest move to the oldest, so that its last entry is the
  // first move of `scene-1`.
  const { id } = moves.done.at(-1)!;
  const hold = await besideNovelCopy(5, async () => {
    await undoHistory.undo({ id });
    // The redo restores what the undo took back, so every round can pick the same id.
    await undoHistory.redo({ id });
  });
  return {
    name: 'undo and redo the oldest of 5,000 moves: longest hold of the main loop',
    ...hold,
    limit: 2,
  };
}
