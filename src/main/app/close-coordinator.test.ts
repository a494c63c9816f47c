/*
 * Plays closing and quitting through with a `WindowCloseCoordinator` whose actions are mocks. The
 * tests call the handlers in the order in which events might arrive, and count how often the page
 * is asked and what its answer triggers. A handler that returns true means that closing has to
 * wait.
 */
import { expect, test, vi } from 'vitest';
import { WindowCloseCoordinator } from './close-coordinator';

function open({ hasTargetWindow = true } = {}) {
  const actions = {
    hasTargetWindow: () => hasTargetWindow,
    requestRendererClose: vi.fn(),
    closeWindow: vi.fn(),
    quitApp: vi.fn(),
  };
  return { actions, closing: new WindowCloseCoordinator(actions) };
}

test('the page is asked once, and if anything wants to quit the program, its answer quits', () => {
  const { actions, closing } = open();
  expect(closing.handleWindowCloseRequest()).toBe(true);
  expect(closing.handleWindowCloseRequest()).toBe(true);
  expect(closing.handleBeforeQuit()).toBe(true);
  // This close comes after the quit and must not weaken it: the stored intent stays 'app-quit'.
  expect(closing.handleWindowCloseRequest()).toBe(true);
  expect(actions.requestRendererClose).toHaveBeenCalledTimes(1);

  closing.confirmClose();
  expect(actions.quitApp).toHaveBeenCalledTimes(1);
  expect(actions.closeWindow).not.toHaveBeenCalled();
  // The confirmed answer lets both through, so the quit that it triggers does not ask the page
  // once more.
  expect(closing.handleBeforeQuit()).toBe(false);
  expect(closing.handleWindowCloseRequest()).toBe(false);
});

test('a page that declines is asked again next time, and an answer without a question is ignored', () => {
  const { actions, closing } = open();
  closing.confirmClose();
  expect(closing.canWindowClose()).toBe(false);
  closing.handleBeforeQuit();
  closing.declineClose();
  closing.confirmClose();
  // The declined quit is forgotten, so this question is for a closing window only, and its answer
  // calls `closeWindow`.
  closing.handleWindowCloseRequest();
  expect(actions.requestRendererClose).toHaveBeenCalledTimes(2);
  closing.confirmClose();
  expect(actions.closeWindow).toHaveBeenCalledTimes(1);
  expect(actions.quitApp).not.toHaveBeenCalled();
});

test('a page that is loaded while an answer is pending is asked again', () => {
  const { actions, closing } = open();
  closing.handlePageEntered();
  expect(actions.requestRendererClose).not.toHaveBeenCalled();
  closing.handleBeforeQuit();
  closing.handlePageEntered();
  expect(actions.requestRendererClose).toHaveBeenCalledTimes(2);
  closing.confirmClose();
  // The answer has settled the question, so a further page is not asked and the count stays at 2.
  closing.handlePageEntered();
  expect(actions.requestRendererClose).toHaveBeenCalledTimes(2);
  expect(actions.quitApp).toHaveBeenCalledTimes(1);
});

test('windows close at once when there is no page to ask', () => {
  const { actions, closing } = open({ hasTargetWindow: false });
  expect(closing.handleBeforeQuit()).toBe(false);
  expect(closing.handleWindowCloseRequest()).toBe(false);
  expect(actions.requestRendererClose).not.toHaveBeenCalled();
});
