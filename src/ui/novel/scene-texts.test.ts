/*
 * Runs `SceneTexts` against an in-memory program and checks which texts it requests, which version
 * wins and when words are counted. `program` holds what is stored and `requests` logs the ids of
 * each call. `beforeAnswer` runs while an answer is on its way, so that a test can slip a save or
 * a deletion into a running read.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { SceneText } from '#shared/channels/structure';
import { plainTextToDoc } from '#shared/documents/index';
import { SceneTexts } from './scene-texts';

const text = plainTextToDoc;
/**
 * Dates are compared as strings, so '1', '2' and '3' are enough to order versions.
 */
const stamps = (ids: string[], updatedAt = '1') => ids.map((id) => ({ id, updatedAt }));

let program: Record<string, SceneText>;
let requests: string[][];
let beforeAnswer: () => void;

const store = (id: string, words: string, updatedAt = '1') => {
  program[id] = { id, content: text(words), updatedAt };
};
const readTexts = () =>
  new SceneTexts(async (ids) => {
    requests.push(ids);
    // The data are collected before `beforeAnswer` runs. The answer therefore shows the state at
    // the time of the request, and can be overtaken.
    const data = ids.flatMap((id) => program[id] ?? []);
    await Promise.resolve();
    beforeAnswer();
    return { data };
  });

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('requestIdleCallback', (work: () => void) => setTimeout(work, 0));
  program = {};
  requests = [];
  beforeAnswer = () => {};
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('the scene that the writer is in is read first, and the words are counted when all scenes are read', async () => {
  for (const id of ['a', 'b', 'c', 'd']) store(id, 'one two three');
  const texts = readTexts();
  const counts: (number | null)[] = [];
  texts.subscribe(() => counts.push(texts.wordCount));
  await texts.read(stamps(['a', 'b', 'c', 'd']), 'c');
  // From `c`, the distances of a, b, c, d are 2, 1, 0, 1. The stable sort puts `b` before `d`, and
  // the first request takes two scenes.
  expect(requests[0]).toEqual(['c', 'b']);
  // The count stays null after the first answer, then becomes 4 × 3 = 12. The set ignores how many
  // reports there were.
  expect(new Set(counts)).toEqual(new Set([null, 12]));
});

test('a reload reads texts that have changed elsewhere, and never replaces typed or newly saved ones', async () => {
  for (const id of ['typed', 'saved', 'changed', 'same']) store(id, 'old');
  const texts = readTexts();
  await texts.read(stamps(Object.keys(program)));
  requests = [];
  texts.typed('typed', text('mine'));
  store('typed', 'theirs', '2');
  store('changed', 'theirs', '2');
  store('saved', 'overtaken', '2');
  const mine = text('mine, saved');
  // This save has date 3 and lands before the answer with date 2, which must then be dropped.
  beforeAnswer = () => texts.saved('saved', mine, '3');
  await texts.read([...stamps(['saved', 'typed', 'changed'], '2'), ...stamps(['same'])]);
  // `same` still has date 1 in the list and is not requested. `typed` is requested, but only its
  // stored text is replaced.
  expect(requests.flat().sort()).toEqual(['changed', 'saved', 'typed']);
  expect(texts.latest('typed')).toEqual(text('mine'));
  expect(texts.latest('changed')).toEqual(text('theirs'));
  expect(texts.latest('saved')).toBe(mine);
});

test('a text that is read before a novel opens counts even if the list of scenes is old, but never replaces a later save', async () => {
  for (const id of ['a', 'b']) store(id, 'old');
  const texts = readTexts();
  await texts.read(stamps(['a', 'b']));
  store('a', 'theirs', '2');
  const mine = text('mine');
  beforeAnswer = () => texts.saved('b', mine, '3');
  // Both stamps equal the known dates, so `read` would request nothing. `readAround` asks anyway
  // and compares the dates of the answer: 2 beats 1 for `a`, while 1 loses to the saved 3 for `b`.
  await texts.readAround(stamps(['a', 'b']));
  expect([texts.latest('a'), texts.dateOf('a'), texts.latest('b')]).toEqual([text('theirs'), '2', mine]);
});

test('an edit that was undone before any save does not hide later texts', async () => {
  store('a', 'one two three');
  const texts = readTexts();
  await texts.read(stamps(['a']));
  texts.typed('a', text('one two three'));
  // Without this call the typed text would remain, and `latest` would prefer it to the later
  // 'four'.
  texts.settled('a');
  store('a', 'four', '2');
  await texts.read(stamps(['a'], '2'));
  expect([texts.latest('a'), texts.wordsOf(['a'])]).toEqual([text('four'), 1]);
});

test('a scene that is added during the last answer is read too', async () => {
  for (const id of ['a', 'b']) store(id, 'one two three');
  const texts = readTexts();
  texts.subscribe(() => {
    // The microtask starts the second read while the first is still finishing. Once `b` is stored,
    // the condition stops further reads.
    if (texts.stored('b') === undefined) queueMicrotask(() => texts.read(stamps(['a', 'b'])));
  });
  await texts.read(stamps(['a']));
  // Nobody awaits the second read, so the test polls until 3 + 3 words are counted.
  await vi.waitFor(() => expect(texts.wordCount).toBe(6));
});

test('a scene that is deleted while it is read is not counted', async () => {
  for (const id of ['a', 'b']) store(id, 'one two three');
  const texts = readTexts();
  // `read` shortens the list of wanted scenes at once, before its own reading starts. The answer
  // that then arrives for `b` finds no wanted scene and is dropped.
  beforeAnswer = () => texts.read(stamps(['a']));
  await texts.read(stamps(['a', 'b']));
  expect(texts.wordCount).toBe(3);
});

test('a text that an undo has restored is counted again', async () => {
  store('a', 'one two three');
  const texts = readTexts();
  await texts.read(stamps(['a']));
  texts.saved('a', text('one two'), '2');
  expect([texts.wordCount, texts.wordsOf(['a'])]).toEqual([2, 2]);
});

test('words are counted while the writer goes on typing, without sections that do not count', async () => {
  store('a', 'one');
  const texts = readTexts();
  await texts.read(stamps(['a']));
  // Twelve keys, 50 ms apart, take 600 ms, which is longer than the typing interval of 300 ms.
  // Only 'one two' counts; the two words of the aside are excluded.
  for (let key = 0; key < 12; key += 1) {
    const aside = {
      type: 'collapsible',
      attrs: { excludeFromWordCount: true },
      content: text('not these').content,
    };
    texts.typed('a', { type: 'doc', content: [...text('one two').content, aside] });
    await vi.advanceTimersByTimeAsync(50);
  }
  expect(texts.wordCount).toBe(2);
});

test('the words of an unchanged text are counted once, since every scene on the page asks for them after each change', async () => {
  store('a', 'one');
  const texts = readTexts();
  await texts.read(stamps(['a']));
  const { content } = text('one two');
  const readBlocks = vi.fn(() => content);
  texts.typed('a', {
    type: 'doc',
    // The getter reveals each time the blocks are read. The first count is cached under the
    // document object, so the two later questions do not touch its content.
    get content() {
      return readBlocks();
    },
  });
  expect([texts.wordsOf(['a']), texts.wordsOf(['a']), texts.wordCount]).toEqual([2, 2, 2]);
  expect(readBlocks).toHaveBeenCalledOnce();
});
