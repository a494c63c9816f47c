/*
 * Drives a `SceneRevisionKeeper` by hand, calling what an editor would call, and compares the
 * revisions that it sends. Fake timers control pauses and slow answers, and a stub collects the
 * revisions instead of storing them. Every test starts with a new keeper and an empty list. The
 * order in the list matters as much as its length, because each revision is also a step of the
 * undo history.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { SceneRevisionCreateInput } from '#shared/records/revisions';
import { lineOfRequests } from '../kit/in-turn';
import type { SceneContent } from '../novel/scene-texts';
import { SceneRevisionKeeper } from './scene-revisions';

/**
 * What the keeper has sent so far, in the order of sending.
 */
let kept: SceneRevisionCreateInput[];
let keeper: SceneRevisionKeeper;
/**
 * Read through `latest` at the moment the keeper asks. Assigning it changes the scene's text
 * without telling the keeper, which hears of edits only through `changed` and `stepped`.
 */
let text: SceneContent;
let inTurn: ReturnType<typeof lineOfRequests>;
const save = vi.fn(async () => {});
const saveAsItWas = vi.fn(async () => {});

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // Idle work becomes a fake timer of 0 milliseconds, so it runs as soon as a test advances the
  // time.
  vi.stubGlobal('requestIdleCallback', (work: () => void) => setTimeout(work, 0));
  vi.stubGlobal('cancelIdleCallback', clearTimeout);
  kept = [];
  text = null;
  inTurn = lineOfRequests();
  vi.stubGlobal('sceneRevisions', { create: async (input: SceneRevisionCreateInput) => kept.push(input) });
  keeper = new SceneRevisionKeeper({
    sceneId: 'scene',
    latest: () => text,
    save,
    saveAsItWas,
    inTurn,
    onKept: () => {},
  });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  save.mockReset();
});

const later = (milliseconds: number) => vi.advanceTimersByTimeAsync(milliseconds);

test('one revision when the writer pauses or leaves, none without an edit', async () => {
  keeper.entered();
  keeper.left();
  await later(100);
  expect(kept).toEqual([]);
  keeper.entered();
  keeper.changed();
  await later(29_000);
  keeper.changed();
  // The timer fires 30 seconds after the first change, sees that the second came at 29, and starts
  // again for the 29 that are left. The revision is therefore due at 59 seconds, not at 58.
  await later(29_000);
  expect(kept).toEqual([]);
  await later(1_000);
  expect(kept).toHaveLength(1);
  keeper.left();
  await later(100);
  expect(kept).toHaveLength(1);
});

test('a revision goes out right behind its text, however late that is answered', async () => {
  keeper.entered();
  keeper.changed();
  // `sent` is called while `save` is still unanswered, and the revision has to follow at that
  // moment.
  save.mockImplementationOnce(async () => {
    keeper.sent(text);
    await later(1000);
    expect(kept).toHaveLength(1);
  });
  await keeper.keep('auto');
  keeper.changed();
  // This time the text is on its way before `keep` is called, so the revision goes out even before
  // `save` runs.
  keeper.sent(text);
  save.mockImplementationOnce(async () => expect(kept).toHaveLength(2));
  await keeper.keep('auto');
  expect(kept).toHaveLength(2);
  // The keeper catches errors and logs them, including a failed `expect` inside the `save` mocks
  // above. Only this line makes such a failure visible.
  expect(console.error).not.toHaveBeenCalled();
});

test('a text of which much goes at once is stored and kept as it was, unless an undo takes it away', async () => {
  keeper.entered(900);
  keeper.changed(901);
  // `stepped` takes over the size without comparing it. The later `changed(3)` is compared with
  // 901, and a drop of 898 is more than the limit of 500.
  keeper.stepped(3);
  keeper.stepped(901);
  await later(0);
  expect(kept).toEqual([]);
  keeper.changed(3);
  await later(0);
  expect(saveAsItWas).toHaveBeenCalledOnce();
  expect(kept).toHaveLength(1);
});

test('an AI text is kept under its own undo group, in a scene that the writer never entered', async () => {
  keeper.changed();
  await keeper.keep('auto');
  expect(kept).toEqual([]);
  await keeper.applied('ai', { undoGroupId: 'group', textBefore: { type: 'doc', content: [] } });
  expect(kept).toMatchObject([
    { source: 'auto', content: { type: 'doc' }, __undoGroupId: null },
    { source: 'ai', __undoGroupId: 'group' },
  ]);
});

test('what was applied is kept as it was then, though the writer types on and takes that back', async () => {
  const applied = { type: 'doc', content: [{ type: 'paragraph' }] } as const;
  text = applied as unknown as SceneContent;
  // Not awaited yet: the keeper must read the applied text within this call, before the next line
  // replaces it.
  const isKept = keeper.applied('ai', { undoGroupId: 'group', textBefore: { type: 'doc', content: [] } });
  text = null;
  keeper.changed();
  keeper.stepped();
  await isKept;
  expect(kept[1]).toMatchObject({ content: applied, __undoGroupId: 'group' });
});

test('what was applied is kept as one step, though the writer leaves the scene or undoes at the same moment', async () => {
  keeper.entered();
  keeper.changed();
  save.mockImplementationOnce(() => later(100).then());
  const pause = keeper.keep('auto');
  // The pause is still waiting for `save`. When that returns, it finds that something was applied
  // meanwhile and stores nothing, as the text before is kept already.
  const applied = keeper.applied('auto', { undoGroupId: 'group', textBefore: { type: 'doc', content: [] } });
  keeper.stepped();
  await Promise.all([pause, applied]);
  // `stepped` has counted all edits as kept, so this adds no third revision.
  await keeper.keepLatest();
  expect(kept.map(({ __undoGroupId }) => __undoGroupId)).toEqual([null, 'group']);
});

test('what was applied is kept as one step, though the writer leaves the scene before its text is stored', async () => {
  text = { type: 'doc', content: [{ type: 'paragraph' }] };
  const saving = async () => {
    // The text counts as sent while its own version still waits in line. The pause after `left`
    // must not overtake that version with the same words and no group.
    keeper.sent(text);
    keeper.left();
    await later(100);
  };
  saveAsItWas.mockImplementationOnce(() => inTurn(saving));
  await keeper.applied('auto', { undoGroupId: 'group', textBefore: { type: 'doc', content: [] } });
  // The pause may still add its revision behind these two.
  expect(kept.slice(0, 2).map(({ __undoGroupId }) => __undoGroupId)).toEqual([null, 'group']);
});

test('an undo within the text is kept by the program, what was typed when the page goes away by the page', async () => {
  keeper.entered();
  keeper.changed();
  keeper.stepped();
  await later(60_000);
  await keeper.keepLatest();
  expect(kept).toEqual([]);
  keeper.changed();
  // `dispose` returns no promise, so advancing the time by 0 lets its work finish.
  keeper.dispose();
  await later(0);
  expect(kept).toHaveLength(1);
});

test('a revision stays due when the text cannot be saved or was changed meanwhile', async () => {
  keeper.entered();
  keeper.changed();
  save.mockRejectedValueOnce(new Error('disk full'));
  await keeper.keep('auto');
  expect(kept).toEqual([]);
  // The edit during saving makes the count differ from the one at the start. This revision is
  // stored, yet the next `keep` finds another one due.
  save.mockImplementationOnce(async () => keeper.changed());
  await keeper.keep('auto');
  await keeper.keep('auto');
  expect(kept).toHaveLength(2);
});
