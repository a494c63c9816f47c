import type { Page } from '#host';
import * as channels from '#shared/channels/index';
import { sendToWindow } from '../broadcast';
import type { Router } from '../router';
import type { ProgramWindows } from '../windows';
import type { FloaterOverlay } from './overlay';

/** Serves the channels between the manuscript and the overlay with the floaters. */
export function serveFloaterOverlay(router: Router, overlay: FloaterOverlay, windows: ProgramWindows) {
  const area = channels.floaterOverlay;
  const done = { success: true };
  /** Wraps a handler so that only the overlay page can call it. */
  const fromOverlay =
    <Payload>(act: (payload: Payload) => unknown) =>
    (payload: Payload, caller: Page) => {
      const isAllowed = overlay.isOverlay(caller);
      if (isAllowed) act(payload);
      return { success: isAllowed };
    };

  router.answer(area.getState, (_, caller) => overlay.answerState(caller));
  router.answer(area.getDialogueState, () => overlay.dialogueState);
  router.answer(area.getPinnedSources, () => ({ sourceIds: overlay.pinnedSources }));
  router.answer(area.updateState, async (wish) => {
    await overlay.updateState(wish ?? {});
    return done;
  });
  router.answer(area.updateDialogueState, (wish, caller) => {
    if (overlay.isOverlay(caller)) return { success: false };
    overlay.updateDialogueState(wish ?? {});
    return done;
  });
  router.answer(area.setPinnedSource, async (wish) => {
    const success = await overlay.setPinnedSource(wish ?? {});
    return { success, pinned: success && wish.pinned !== false };
  });
  router.answer(
    area.setMousePassthrough,
    fromOverlay((wish) => overlay.setMousePassthrough(wish ?? {})),
  );
  router.answer(
    area.updateHitTargets,
    fromOverlay((sent) => overlay.updateHitTargets(sent ?? {})),
  );
  router.answer(
    area.syncPinnedSources,
    fromOverlay((sent) => overlay.receivePinnedSources(sent?.sourceIds)),
  );
  router.answer(area.requestDialogueLine, (request, caller) => {
    const sourceId = typeof request?.sourceId === 'string' && request.sourceId.trim();
    if (!overlay.isOverlay(caller) || !sourceId) return { success: false };
    return { success: sendToWindow(windows.main, area.onDialogueRequest, { sourceId }) };
  });
}
