/*
 * Merges a chat into a main window whose opening hangs on a deferred promise, with fake timers in
 * place of real waiting.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { deferred } from '../../../test/support/waiting';
import { DetachedChats } from './detached-chats';
import type { ProgramWindows } from './windows';

test('the last window stays open until the main window is there, however long that takes to open', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const chat = { id: 'plot', novelId: 'weir', title: 'Plot' };
  const [isOpen, finishOpening] = deferred();
  let reportGone = () => {};
  const close = vi.fn(() => reportGone());
  const chatWindow = {
    close,
    onCloseAsked: () => {},
    // Listeners are chained, because both the merge and the closing wait for the same window to be
    // gone.
    onGone(listener: () => void) {
      const others = reportGone;
      reportGone = () => [others, listener].forEach((tell) => void tell());
    },
  };
  const windows = { open: async () => chatWindow, broadcast: () => {}, createMainWindow: () => isOpen };
  const chats = new DetachedChats(windows as unknown as ProgramWindows);
  await chats.openDetachedChatWindow(chat);
  const merged = chats.mergeChatToMain(chat);
  // A minute is far beyond the merge limit of 5000 ms, so the timer has fired and its callback now
  // waits for the main window.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(close).not.toHaveBeenCalled();
  finishOpening();
  await merged;
  await vi.advanceTimersByTimeAsync(0);
  expect(close).toHaveBeenCalledOnce();
});
