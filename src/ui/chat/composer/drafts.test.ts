import { beforeEach, expect, test, vi } from 'vitest';
import { adoptDraft, chatDrafts, draftKey, moveDraftToNovel } from './drafts';

const inNovel = (conversationId: string | null, novelId = 'novel') => ({ conversationId, novelId });
/**
 * `unbegun` has no conversation id, so its key is the very slot where the novel keeps a left
 * draft.
 */
const [plot, names, unbegun] = [inNovel('plot'), inNovel('names'), inNovel(null)];
const write = (place: typeof plot, text: string) =>
  chatDrafts.write(draftKey(place), { text, attachments: [] });
const textIn = (place: typeof plot) => chatDrafts.read(draftKey(place))?.text;

/** Switches the composer of a window from one chat to another. */
const turn = (from: typeof plot, to: typeof plot) => {
  // Leaving comes first: it fills the slot of the novel, from which the next chat then adopts.
  moveDraftToNovel(from);
  adoptDraft(to);
};

let isFull: boolean;
beforeEach(() => {
  isFull = false;
  const stored: Record<string, string> = {};
  const methods = {
    getItem: (key: string) => stored[key] ?? null,
    setItem: (key: string, value: string) => {
      if (isFull) throw new Error('QuotaExceededError');
      stored[key] = value;
    },
    removeItem: (key: string) => {
      delete stored[key];
    },
  };
  // Defined this way the methods are not enumerable, so `Object.keys(localStorage)` in
  // `adoptDraft` finds only stored keys.
  for (const [name, value] of Object.entries(methods)) Object.defineProperty(stored, name, { value });
  vi.stubGlobal('localStorage', stored);
});

test('a draft follows the writer to a chat without a draft, even in another novel', () => {
  write(unbegun, 'Who ');
  turn(unbegun, plot);
  turn(plot, names);
  expect([textIn(plot), textIn(names)]).toEqual([undefined, 'Who ']);
  const inOtherNovel = inNovel('ice', 'other');
  // The slot of `other` is empty, so the draft is found by the search through all novels.
  turn(names, inOtherNovel);
  expect(textIn(inOtherNovel)).toBe('Who ');
});

test('a draft never replaces another draft', () => {
  write(plot, 'Who ');
  write(names, 'When ');
  // "Who " shuttles between `plot` and the novel, while "When " stays in `names`: its way out is
  // blocked whenever the slot is taken.
  for (const [from, to] of [
    [plot, names],
    [names, plot],
    [plot, unbegun],
    [unbegun, names],
    [names, plot],
  ] as const)
    turn(from, to);
  expect([textIn(plot), textIn(names)].sort()).toEqual(['When ', 'Who ']);
});

test('a draft stays in the composer when the storage is full', () => {
  isFull = true;
  write(plot, 'Who ');
  // Nothing was stored, so the read sees the same null as after the write and returns the cached
  // draft.
  expect(textIn(plot)).toBe('Who ');
});

test.each([
  ['nonsense', '{', null],
  ['a text', '"text"', null],
  [
    'parts of a draft',
    '{"text":3,"attachments":[{"type":"scene","entityId":"1"},{"type":"cat","entityId":"2"}]}',
    { text: '', attachments: [{ type: 'scene', entityId: '1' }] },
  ],
])('of %s in the storage only the valid part is read', (_, stored, read) => {
  localStorage.setItem(draftKey(plot), stored);
  expect(chatDrafts.read(draftKey(plot))).toEqual(read);
});
