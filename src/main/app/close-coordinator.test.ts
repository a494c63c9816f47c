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

test('the page is asked once, and its answer serves the strongest wish', () => {
  const { actions, closing } = open();
  expect(closing.handleWindowCloseRequest()).toBe(true);
  expect(closing.handleWindowCloseRequest()).toBe(true);
  expect(closing.handleBeforeQuit()).toBe(true);
  expect(closing.handleWindowCloseRequest()).toBe(true);
  expect(actions.requestRendererClose).toHaveBeenCalledTimes(1);

  closing.confirmClose();
  expect(actions.quitApp).toHaveBeenCalledTimes(1);
  expect(actions.closeWindow).not.toHaveBeenCalled();
  expect(closing.handleBeforeQuit()).toBe(false);
  expect(closing.handleWindowCloseRequest()).toBe(false);
});

test('a page that declines is asked again, and an answer to no question does nothing', () => {
  const { actions, closing } = open();
  closing.confirmClose();
  expect(closing.canWindowClose()).toBe(false);
  closing.handleBeforeQuit();
  closing.declineClose();
  closing.confirmClose();
  closing.handleWindowCloseRequest();
  expect(actions.requestRendererClose).toHaveBeenCalledTimes(2);
  closing.confirmClose();
  expect(actions.closeWindow).toHaveBeenCalledTimes(1);
  expect(actions.quitApp).not.toHaveBeenCalled();
});

test('a page that comes while an answer is due is asked itself', () => {
  const { actions, closing } = open();
  closing.handlePageEntered();
  expect(actions.requestRendererClose).not.toHaveBeenCalled();
  closing.handleBeforeQuit();
  closing.handlePageEntered();
  expect(actions.requestRendererClose).toHaveBeenCalledTimes(2);
  closing.confirmClose();
  closing.handlePageEntered();
  expect(actions.requestRendererClose).toHaveBeenCalledTimes(2);
  expect(actions.quitApp).toHaveBeenCalledTimes(1);
});

test('nothing waits where there is no page to ask', () => {
  const { actions, closing } = open({ hasTargetWindow: false });
  expect(closing.handleBeforeQuit()).toBe(false);
  expect(closing.handleWindowCloseRequest()).toBe(false);
  expect(actions.requestRendererClose).not.toHaveBeenCalled();
});
