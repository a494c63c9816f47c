/*
 * Runs seeded random walks of 150 actions against a story on a test database, with a small model
 * of a scene editor that keeps its own text stacks beside the stored undo history. After each
 * action, a text that was replaced rather than extended must be found among the scene revisions,
 * and several actions also check their own round trip. A walk ends by undoing everything to reach
 * the starting rows and redoing everything to return to the end rows. The actions share the
 * current story, the open editor and the faked clock, so each one builds on what the earlier ones
 * left.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createTestDatabase } from '../../../../test/support/database';
import { createRandom } from '../../../../test/support/seeded-random';
import { insertSmallNovel, paragraph } from '../../../../test/support/small-novel';
import { readStoryRows } from '../../../../test/support/story-rows';
import { docToPlainText } from '../../../shared/documents/index';
import { buildStory } from '../../app/story';

beforeEach(() => {
  // Only the date is faked, so it stands still until the test advances it, while real timers and
  // promises go on working.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-03-01T10:00:00.000Z') });
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/** An editor with a scene, which saves, stores revisions and undoes as the page does. */
function openEditor(story: ReturnType<typeof buildStory>, sceneId: string) {
  const read = () => story.scenes.getOne(sceneId)!;
  // The date goes along with each save and is replaced by the one that the save returns, so the
  // next save refers to the row as this editor last wrote it.
  let { updatedAt: knownDate } = read();
  let text = docToPlainText(read().content as never);
  const past: string[] = [];
  let future: string[] = [];
  // False from the moment something is typed until a revision is requested, so repeated calls of
  // `keep` store nothing new.
  let isKept = true;
  const save = (step?: 'undo' | 'redo') => {
    const saved = story.scenes.update(sceneId, { content: paragraph(text), edit: { knownDate, step } });
    knownDate = saved.updatedAt;
  };
  const keep = () => {
    if (!isKept) story.sceneRevisions.storeTyped();
    isKept = true;
  };
  // Moves one text between the stacks: with past [A] and current text B, an undo leaves past
  // empty, A as the text and future [B]. Typed text is kept first, so B is stored as a revision
  // before it is left. The scene itself is written only by `save`.
  const step = (direction: 'undo' | 'redo') => {
    const [from, to] = direction === 'undo' ? [past, future] : [future, past];
    if (!from.length) return false;
    keep();
    to.push(text);
    text = from.pop()!;
    story.undoHistory.syncSceneRevision({ sceneId, content: paragraph(text), direction });
    return true;
  };
  return {
    sceneId,
    read: () => text,
    earlier: () => past,
    write(next: string) {
      past.push(text);
      // New typing drops the texts that could still be redone in the editor.
      future = [];
      text = next;
      isKept = false;
      save();
    },
    keep,
    /** Undoes or redoes several steps in the editor. A slow writer is saved in between. */
    walk(direction: 'undo' | 'redo', steps: number, isSavedOnTheWay = () => false) {
      // The count can stay below the request when the stack runs out, so callers repeat the
      // returned number and not the requested one.
      let stepsDone = 0;
      while (stepsDone < steps && step(direction)) {
        stepsDone += 1;
        if (isSavedOnTheWay()) save(direction);
      }
      if (stepsDone) save(direction);
      return stepsDone;
    },
  };
}

const walks = Number(process.env.WALKS ?? 12);

test.each(Array.from({ length: walks }, (_, index) => index + 1))(
  'every replaced text stays in a revision, and redo reverses undo exactly: walk %i',
  async (seed) => {
    const { pick, below } = createRandom(seed);
    const handles = createTestDatabase();
    insertSmallNovel(handles.db, { dawn: 'Ann rows.', noon: 'Tom waits.', dusk: 'Rain.' });
    let story = buildStory(handles);
    // Read before the note and the lore entry are created, so undoing everything must take back
    // these two creations as well.
    const start = readStoryRows(handles.sqlite);
    const { id: noteId } = story.notes.create({ novelId: 'novel', content: paragraph('Ask.') as never });
    let loreId = story.loreEntries.create({ novelId: 'novel', name: 'Ann' }).id;
    let editor: ReturnType<typeof openEditor> | null = null;
    let wordCount = 0;
    // Each call gives a new word, w1., w2. and so on, so a typed or replaced text can be told from
    // the others.
    const word = () => {
      wordCount += 1;
      return `w${wordCount}.`;
    };
    const done: string[] = [];

    const rows = () => readStoryRows(handles.sqlite);
    const versions = () =>
      new Set(handles.sqlite.prepare('select content_text from scene_revisions').pluck().all() as string[]);
    const texts = () =>
      Object.fromEntries(
        (
          handles.sqlite.prepare('select id, content from scenes').all() as { id: string; content: string }[]
        ).map(({ id, content }) => [id, docToPlainText(JSON.parse(content))]),
      );
    const isVisible = (sceneId: string) => story.scenes.getOne(sceneId) !== null;
    const open = () => {
      const scenes = ['dawn', 'noon', 'dusk'].filter(isVisible);
      if (!editor && scenes.length) editor = openEditor(story, pick(scenes));
      return editor;
    };
    const leave = () => {
      editor?.keep();
      editor = null;
    };
    const keyStep = async (direction: 'undo' | 'redo') => {
      // A step may fall in the same millisecond as the one before it or a second later, so the
      // order must hold in both cases.
      vi.advanceTimersByTime(pick([0, 1000]));
      const [newest] = story.undoHistory.list({ status: direction });
      if (newest) await story.undoHistory[direction]({ id: newest.id, by: 'key' });
      return newest !== undefined;
    };

    const actions: Record<string, () => unknown> = {
      type: () => open()?.write(`${open()!.read()} ${word()}`),
      typeOn: () => open()?.write(`${open()!.read()} ${word()}`),
      /** Writes an earlier text again, as by pasting back what was cut. */
      repeat() {
        const texts = open()?.earlier() ?? [];
        // The current text is kept before an earlier one replaces it, since the result need not
        // start with it and the loop then expects it in a revision.
        editor?.keep();
        vi.advanceTimersByTime(1000);
        if (texts.length) editor!.write(pick(texts));
      },
      pause: () => editor?.keep(),
      leave,
      undoInText: () => open()?.walk('undo', 1 + below(3), () => !below(3)),
      redoInText: () => open()?.walk('redo', 1 + below(3), () => !below(3)),
      summary: () => story.scenes.update(pick(['dawn', 'noon']), { summary: word(), __undoGroupId: word() }),
      // An undo can have taken back the creation of the note, so it is looked up before it is
      // changed.
      note: () =>
        story.notes.getOne(noteId) && story.notes.update(noteId, { content: paragraph(word()) as never }),
      lore: () =>
        story.loreEntries.getOne(loreId) && story.loreEntries.update(loreId, { description: word() }),
      newLore() {
        loreId = story.loreEntries.create({ novelId: 'novel', name: word() }).id;
      },
      removeLore: () => story.loreEntries.getOne(loreId) && story.loreEntries.remove(loreId),
      reorder: () => story.scenes.reorder('chapter', ['dusk', 'dawn', 'noon'].filter(isVisible)),
      remove() {
        leave();
        // The first scene is not among the choices, so this action leaves a scene to type in.
        const id = pick(['noon', 'dusk']);
        if (isVisible(id)) story.scenes.remove(id);
      },
      tool() {
        const options = { source: 'chat_tool', undoGroupId: `chat_message:${word()}` } as const;
        // Both scenes are changed under one group id. An open editor is not kept first, so text
        // typed just before passes the later check only if the update itself stores it.
        for (const id of ['dawn', 'noon'].filter(isVisible)) {
          story.scenes.update(id, { content: paragraph(word()), summary: word() }, options);
        }
        // The page shows the new text.
        if (editor?.sceneId === 'dusk') leave();
        else editor = null;
      },
      /** The writer types in one scene while the model changes the next. */
      longReply() {
        const options = { source: 'chat_tool', undoGroupId: `chat_message:${word()}` } as const;
        leave();
        for (const id of ['dawn', 'noon'].filter(isVisible)) {
          story.scenes.update(id, { content: paragraph(word()) }, options);
          vi.advanceTimersByTime(1000);
          editor = openEditor(story, id);
          editor.write(`${editor.read()} ${word()}`);
          // If the scene is not left, the next round replaces the editor without keeping its typed
          // text.
          if (below(2)) leave();
          vi.advanceTimersByTime(1000);
        }
      },
      restart() {
        // The program crashes and starts again.
        story = buildStory(handles);
        // The new story shares the database but none of the old one's memory. The editor is
        // dropped without `keep`, since it still calls the old story.
        editor = null;
      },
      async undoAndRedo() {
        // Typed text is kept before the rows are read, so that revision belongs to the state that
        // the redo must restore.
        leave();
        const before = rows();
        const steps = 1 + below(6);
        let stepsDone = 0;
        while (stepsDone < steps && (await keyStep('undo'))) stepsDone += 1;
        if (below(2)) story = buildStory(handles);
        for (let count = 0; count < stepsDone; count += 1) await keyStep('redo');
        expect(rows(), `${stepsDone} steps back and forth`).toEqual(before);
      },
      async undoAndRedoAtOnce() {
        // The clock does not move between these steps, so they all carry the same millisecond. The
        // editor is not left first, so typed text may still be without a revision.
        const before = texts();
        const steps = 1 + below(6);
        let stepsDone = 0;
        while (stepsDone < steps && (await story.undoHistory.undo())) stepsDone += 1;
        for (let count = 0; count < stepsDone; count += 1) await story.undoHistory.redo();
        editor = null;
        expect(texts(), `${stepsDone} steps back and forth`).toEqual(before);
      },
      async undoInTextAndRedoLater() {
        const scene = open();
        if (!scene) return;
        const before = scene.read();
        const stepsDone = scene.walk('undo', 1 + below(6), () => !below(3));
        // Some steps may already be redone in the editor, yet the loop below tries the full
        // number. With 4 back and 1 forward it makes 4 tries, and `keyStep` does nothing once the
        // list is empty.
        if (stepsDone && below(2)) scene.walk('redo', below(stepsDone));
        if (below(2)) actions.restart!();
        else leave();
        for (let count = 0; count < stepsDone; count += 1) await keyStep('redo');
        expect(texts()[scene.sceneId], `${stepsDone} steps in the text`).toBe(before);
      },
      async undo() {
        leave();
        await keyStep('undo');
      },
      async redo() {
        leave();
        await keyStep('redo');
      },
    };

    try {
      for (let count = 0; count < 150; count += 1) {
        const name = pick(Object.keys(actions));
        done.push(name);
        const before = texts();
        await actions[name]!();
        vi.advanceTimersByTime(pick([500, 3000, 20_000]));
        const [after, kept] = [texts(), versions()];
        for (const [id, text] of Object.entries(before)) {
          // "Ann rows." changed to "Ann rows. w1." is only continued and needs no revision, but
          // changed to "w2." it must be in one. An unchanged text passes too. Removed scenes are
          // compared as well, so their rows must still exist.
          const isTypedOn = after[id]!.startsWith(text);
          if (!isTypedOn) expect(kept, `"${text}" of ${id}`).toContain(text);
        }
      }
      leave();
      // Picks among the first eight entries instead of the newest, so ranges of steps are undone
      // or redone out of turn before the final check.
      for (let count = 0; count < 10; count += 1) {
        const status = pick(['undo', 'redo'] as const);
        const steps = story.undoHistory.list({ status, limit: 8 });
        if (steps.length) await story.undoHistory[status]({ id: pick(steps).id });
      }
      // The work is done in the loop conditions, which end when no step is left. Redoing
      // everything first makes `end` the furthest state that the last redo can reach again.
      while (await story.undoHistory.redo());
      const end = rows();
      while (await story.undoHistory.undo());
      expect(rows(), 'start').toEqual(start);
      while (await story.undoHistory.redo());
      expect(rows(), 'end').toEqual(end);
    } catch (error) {
      // The seed and the names of the actions are printed so that a failed walk can be repeated
      // and followed.
      console.error(`Walk ${seed}: ${done.join(' ')}`);
      throw error;
    }
  },
);
