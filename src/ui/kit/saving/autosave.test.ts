/*
 * Drives the saver under a fake clock, with a plain object in the role of the program that records
 * each stored text's undo group. A real `SavingRegister` connects the two, so tests read the page
 * status from it and can flush through it. Typed edits wait for a timer and the default save
 * answers 100 ms later, so tests move the clock before they look at what was stored.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { GoneError } from '#shared/errors';
import { type AutosaveOptions, EditSaver, saverFor } from './autosave';
import { SavingRegister } from './saving-register';

let register: SavingRegister;
let program: { title: string; undoGroups: string[]; fails?: Error };

/**
 * `options` is spread last, so a test can replace `save`. The saver is made directly and not by
 * `saverFor`, so unsaved edits that another test left under the key `title` are not continued
 * here.
 */
function editTitle(options: Partial<AutosaveOptions<string>> = {}) {
  const autosave = new EditSaver<string>(register, {
    statusKey: 'title',
    stored: program.title,
    save: async (title, undoGroupId) => {
      await new Promise((resolve) => setTimeout(resolve, 100));
      if (program.fails) throw program.fails;
      program.title = title;
      program.undoGroups.push(undoGroupId);
    },
    ...options,
  });
  return { autosave, leave: autosave.attach() };
}

beforeEach(() => {
  vi.useFakeTimers();
  register = new SavingRegister();
  program = { title: 'Fog', undoGroups: [] };
});
afterEach(() => vi.useRealTimers());

test('quick edits are saved together, and an edit during that save is saved separately', async () => {
  const { autosave } = editTitle();
  autosave.change('Fog b');
  await vi.advanceTimersByTimeAsync(400);
  autosave.change('Fog ba');
  // The edit at 400 ms started the pause again, so the save leaves at 900 ms. Now, at 950 ms, its
  // answer is still 50 ms away.
  await vi.advanceTimersByTimeAsync(550);
  expect(register.globalStatus).toBe('saving');
  autosave.change('Fog bank');
  await vi.advanceTimersByTimeAsync(50);
  expect(program.title).toBe('Fog ba');
  expect(register.globalStatus).toBe('dirty');
  await vi.advanceTimersByTimeAsync(600);
  expect(program.title).toBe('Fog bank');
  expect(register.globalStatus).toBe('saved');
  // The writer has paused, so this is the next undo step.
  expect(new Set(program.undoGroups).size).toBe(2);
  expect(program.undoGroups).toHaveLength(2);
});

test('a save does not wait for the previous one, whose failure is reported only if the next attempt fails too', async () => {
  const onFailure = vi.fn();
  const answers: ((error?: Error) => void)[] = [];
  const sent: string[] = [];
  const save = (title: string) => {
    sent.push(title);
    return new Promise<void>((resolve, reject) =>
      answers.push((error) => (error ? reject(error) : resolve())),
    );
  };
  const { autosave } = editTitle({ save, onFailure });
  autosave.change('Mist');
  autosave.saveNow();
  autosave.change('Rain');
  const saved = autosave.flush();
  expect(sent).toEqual(['Mist', 'Rain']);
  answers[0]!(new Error('The disk is full'));
  // This text was sent while the first save had no answer, so its error is dropped. With no timer
  // running, the saver sends it again, and `saved` waits for that third answer.
  answers[1]!(new Error('The text was changed during the last save.'));
  await vi.advanceTimersByTimeAsync(0);
  expect(sent).toEqual(['Mist', 'Rain', 'Rain']);
  expect(onFailure).not.toHaveBeenCalled();
  answers[2]!();
  await saved;
  expect(register.globalStatus).toBe('saved');
});

test('text is saved regularly while a key is held down', async () => {
  const { autosave } = editTitle();
  for (let keys = 1; keys <= 200; keys += 1) {
    autosave.change('o'.repeat(keys));
    await vi.advanceTimersByTimeAsync(30);
    const unsaved = keys - (program.title === 'Fog' ? 0 : program.title.length);
    // Keys come every 30 ms, so the 500 ms pause is not reached and the 2000 ms limit sends the
    // text. The first save leaves with 67 letters and is answered at 2100 ms, so the check at key
    // 69 finds 69 * 30 = 2070 ms unsaved.
    expect(unsaved * 30).toBeLessThan(2300);
  }
});

test('typing without a pause is one undo step, however often it is saved', async () => {
  const { autosave } = editTitle();
  const type = async (letters: string) => {
    for (const letter of letters) {
      autosave.change((title) => title + letter);
      await vi.advanceTimersByTimeAsync(200);
    }
  };
  await type('She rowed on and on until the lamps were small.');
  // 47 letters at 200 ms take 9400 ms, with saves at 2000, 4000, 6000 and 8000 ms. These leave the
  // undo group in place, because without focus handlers it takes a gap of 500 ms between edits to
  // end it.
  expect(program.undoGroups.length).toBeGreaterThan(3);
  expect(new Set(program.undoGroups).size).toBe(1);
  await vi.advanceTimersByTimeAsync(1000);
  await type('Then she slept.');
  expect(new Set(program.undoGroups).size).toBe(2);
});

test('all edits between focus and blur are one undo step', async () => {
  const { autosave } = editTitle();
  for (const [first, second] of [
    ['a', 'b'],
    ['c', 'd'],
  ]) {
    // Focus opens the group and blur ends it. Without focus, the 1000 ms between the two edits
    // would count as a pause and split them.
    autosave.focusHandlers.onFocus();
    autosave.change(first!);
    await allSaved();
    autosave.change(second!);
    autosave.focusHandlers.onBlur();
    await allSaved();
  }
  const [a, b, c, d] = program.undoGroups;
  expect([a, c]).toEqual([b, d]);
  expect(a).not.toBe(c);
});

test('text typed after an undo is a new undo step, even without leaving the field', async () => {
  const { autosave } = editTitle();
  autosave.focusHandlers.onFocus();
  autosave.change('Mist');
  await allSaved();
  // The saver last sent `Mist`, so a different stored value makes it drop the group that focus
  // opened. The next edit starts a new one.
  autosave.setStored('Fog');
  autosave.change('Rain');
  await allSaved();
  expect(new Set(program.undoGroups).size).toBe(2);
});

/**
 * Long enough for the pause and the answer, 500 + 100 ms, but too short for the retry, which
 * follows 1500 ms after a failure.
 */
const allSaved = () => vi.advanceTimersByTimeAsync(1000);

test('each undo and redo in a field is saved separately, with its direction', async () => {
  const saved: string[] = [];
  const save = async (title: string, _group: string, { step }: { step?: string | null }) =>
    void saved.push(`${step}: ${title}`);
  const { autosave } = editTitle({ save });
  autosave.change('Fog bank');
  for (const title of ['Fog b', 'Fog']) autosave.change(title, 'undo');
  autosave.change('Fog b', 'redo');
  await allSaved();
  // The first undo changes the direction, which sends the typed text before the step is set, hence
  // its `undefined`.
  expect(saved).toEqual(['undefined: Fog bank', 'undo: Fog b', 'undo: Fog', 'redo: Fog b']);
});

test('a new stored value never replaces unsaved edits, and is shown when there are none', async () => {
  const { autosave } = editTitle();
  autosave.change('Mine');
  autosave.setStored('Theirs');
  expect(autosave.value).toBe('Mine');
  await allSaved();
  autosave.setStored('Theirs');
  expect(autosave.value).toBe('Theirs');
});

test('a new stored value is shown if the writer has reverted their edits', () => {
  const { autosave } = editTitle();
  autosave.change('Fog b');
  autosave.change('Fog');
  // No time has passed, so it is this call that finds the value equal to the last one sent and
  // counts the edits as saved. Otherwise `Rain` would be held back.
  autosave.setStored('Rain');
  expect(autosave.value).toBe('Rain');
  expect(register.globalStatus).toBe('saved');
});

test('a failed save is reported, keeps the text, and is repeated by the next flush', async () => {
  const onFailure = vi.fn();
  const { autosave } = editTitle({ onFailure });
  program.fails = new Error("Error invoking remote method 'acts:update': Error: The disk is full");
  autosave.change('Mist');
  await allSaved();
  expect(onFailure).toHaveBeenCalledWith('The disk is full');
  expect(register.globalStatus).toBe('error');
  expect(autosave.value).toBe('Mist');
  program.fails = undefined;
  // Awaiting this before the clock moves would hang, since the answer comes from a fake timer.
  const saved = register.ensureSaved();
  await allSaved();
  await expect(saved).resolves.toBe('saved');
  expect(program.title).toBe('Mist');
});

test('an edit that could not be saved is kept after its field has closed, and saved before the page closes', async () => {
  const { autosave, leave } = editTitle();
  program.fails = new Error('The disk is full');
  autosave.change('Mist');
  // Closing sends the edit at once. While it is unsaved the saver keeps its save handler, so
  // `ensureSaved` can still reach it.
  leave();
  await allSaved();
  expect(register.globalStatus).toBe('error');
  program.fails = undefined;
  const saved = register.ensureSaved();
  await allSaved();
  await saved;
  expect(program.title).toBe('Mist');
});

test('an edit of a deleted record does not prevent leaving the page', async () => {
  const { autosave, leave } = editTitle();
  program.fails = new GoneError('Act to update not found');
  autosave.change('Mist');
  // With no component attached, the error for a gone record makes the saver discard the edit
  // instead of retrying it.
  leave();
  await allSaved();
  expect(register.globalStatus).toBe('saved');
});

test('discarding an edit cancels its save and shows the stored value, even during a save', async () => {
  const { autosave } = editTitle();
  autosave.change('Mist');
  autosave.discard();
  await allSaved();
  expect(program.title).toBe('Fog');
  autosave.change('Rain');
  await vi.advanceTimersByTimeAsync(550);
  // The save left at 500 ms and is answered at 600 ms, so this falls between. The late answer must
  // not bring `Rain` back into the field.
  autosave.discard();
  await allSaved();
  expect(autosave.value).toBe('Fog');
  expect(register.globalStatus).toBe('saved');
});

test('replacing a long text with a single letter is a separate undo step', async () => {
  const { autosave } = editTitle();
  autosave.focusHandlers.onFocus();
  const text = 'The river rises, and Ann rows on towards the weir.';
  autosave.change(text);
  await allSaved();
  // This removes 50 - 1 = 49 characters, more than the limit of 40, so the group ends although the
  // field still has focus.
  autosave.change('x');
  await allSaved();
  expect(program.title).toBe('x');
  expect(new Set(program.undoGroups).size).toBe(2);
});

test('an edit that could not be saved appears again in the next field for the same value, and in no other', async () => {
  const stored: Record<string, string> = { fog: 'off', rain: 'off' };
  let isFull = true;
  const open = (novelId: string) =>
    saverFor(register, {
      statusKey: `summaries-${novelId}`,
      stored: stored[novelId]!,
      save: async (mode) => {
        if (isFull) throw new Error('The disk is full');
        stored[novelId] = mode;
      },
    });
  const inFog = open('fog');
  const detach = inFog.attach();
  inFog.change('smart');
  detach();
  await allSaved();
  expect(open('rain').value).toBe('off');
  expect(open('fog').value).toBe('smart');
  isFull = false;
  // Nothing flushes here. The retry, 1500 ms after the failure, stores the text without an open
  // field.
  await vi.advanceTimersByTimeAsync(3000);
  expect(stored).toEqual({ fog: 'smart', rain: 'off' });
});
