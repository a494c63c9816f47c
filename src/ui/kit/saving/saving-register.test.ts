/*
 * Checks how the register combines the statuses of many keys into one, and how `ensureSaved` runs
 * the save handlers and then waits for that status to settle. Tests play the fields themselves by
 * reporting statuses and registering handlers, and the fake clock lets them stop between those two
 * phases.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { deferred } from '../../../../test/support/waiting';
import { SavingRegister } from './saving-register';

let register: SavingRegister;
beforeEach(() => {
  vi.useFakeTimers();
  register = new SavingRegister();
});
afterEach(() => vi.useRealTimers());

describe('the status of the page', () => {
  test.each([
    [['dirty', 'error', 'saving'], 'saving'],
    [['dirty', 'error'], 'error'],
    [['dirty', 'saved'], 'dirty'],
    [['idle', 'saved'], 'saved'],
  ] as const)('%j is %s', (statuses, expected) => {
    // Each status gets a key of its own, as a second report under the same key would replace the
    // first.
    for (const [index, status] of statuses.entries()) register.reportStatus(`key-${index}`, status);
    expect(register.globalStatus).toBe(expected);
  });
});

describe('ensureSaved', () => {
  test('flushes every handler and waits for a save that is still running', async () => {
    register.reportStatus('title', 'dirty');
    // The handler returns before its save is done, so `ensureSaved` must go on waiting for the
    // reported status.
    register.registerSaveHandler('title', () => register.reportStatus('title', 'saving'));
    const saved = vi.fn();
    register.ensureSaved().then(saved);
    await vi.advanceTimersByTimeAsync(1000);
    expect(saved).not.toHaveBeenCalled();
    register.reportStatus('title', 'saved');
    await vi.advanceTimersByTimeAsync(0);
    expect(saved).toHaveBeenCalledWith('saved');
  });

  test('lets a page close when its texts are saved, although a model has written more since then', async () => {
    const [answer, receiveAnswer] = deferred();
    register.registerSaveHandler('scene', () => answer);
    register.reportStatus('scene', 'saving');
    const saved = vi.fn();
    register.ensureSaved({ onlyPresent: true }).then(saved);
    await vi.advanceTimersByTimeAsync(1000);
    expect(saved).not.toHaveBeenCalled();
    // The page is dirty again when the handler answers. Without `onlyPresent`, the promise would
    // now wait for `saved`.
    register.reportStatus('scene', 'dirty');
    receiveAnswer();
    await vi.advanceTimersByTimeAsync(0);
    expect(saved).toHaveBeenCalled();
  });

  test('fails when a handler fails, and when a save that it waits for fails', async () => {
    vi.spyOn(console, 'error').mockImplementation(() => {});
    const unregister = register.registerSaveHandler('title', () => Promise.reject(new Error('disk full')));
    await expect(register.ensureSaved()).rejects.toThrow('Failed to save changes.');
    unregister();
    register.reportStatus('scene', 'saving');
    const waiting = expect(register.ensureSaved()).rejects.toThrow('Failed to save changes.');
    // Lets `ensureSaved` get past the handlers and start waiting. An error reported earlier would
    // be found by its first check, and the rejection of a waiting call would go untested.
    await vi.advanceTimersByTimeAsync(0);
    register.reportStatus('scene', 'error');
    await waiting;
  });

  test('gives up after its time limit, also when a handler never answers', async () => {
    register.registerSaveHandler('scene', () => new Promise(() => {}));
    // The expectation is attached before the clock moves, so that the rejection has a handler when
    // it comes.
    const waiting = expect(register.ensureSaved({ timeout: 50 })).rejects.toThrow('Timed out');
    await vi.advanceTimersByTimeAsync(50);
    await waiting;
  });
});

test('resetting the statuses ends the wait for them and keeps the save handlers', async () => {
  const flush = vi.fn();
  register.registerSaveHandler('scene', flush);
  register.reportStatus('scene', 'dirty');
  // A timeout of 0 means no limit, so it is the reset alone that can end this wait.
  const waiting = register.ensureSaved({ timeout: 0 });
  await vi.advanceTimersByTimeAsync(0);
  register.resetStatuses();
  await expect(waiting).resolves.toBe('saved');
  await register.ensureSaved();
  expect(flush).toHaveBeenCalledTimes(2);
});

test('unregistering an old handler keeps the newer one with the same key', async () => {
  const newer = vi.fn();
  const unregister = register.registerSaveHandler('scene', vi.fn());
  register.registerSaveHandler('scene', newer);
  // The old function removes a handler only if it is still the one registered, so a component that
  // closes late does not remove its successor's.
  unregister();
  await register.ensureSaved();
  expect(newer).toHaveBeenCalledOnce();
});
