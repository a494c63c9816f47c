/*
 * Connects the channels of the floaters to the overlay object and checks which page is calling.
 * The manuscript sends its state, its dialogue state and the pins, and the overlay page reports
 * mouse passthrough, hit targets and its own list of pins. A request for a line of dialogue goes
 * the other way, from the overlay to the main window. Missing payloads are replaced by empty ones
 * before they are used.
 */
import type { Page } from '#host';
import * as channels from '#shared/channels/index';
import { sendToWindow } from '../broadcast';
import type { Router } from '../router';
import type { ProgramWindows } from '../windows';
import type { FloaterOverlay } from './overlay';

/** Serves the channels between the manuscript and the overlay, whose floaters are lore entries pinned over the text. */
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

  // The caller is passed on because the overlay's first call also releases the floaters that wait
  // for its page.
  router.answer(area.getState, (_, caller) => overlay.answerState(caller));
  router.answer(area.getDialogueState, () => overlay.dialogueState);
  router.answer(area.getPinnedSources, () => ({ sourceIds: overlay.pinnedSources }));
  router.answer(area.updateState, async (state) => {
    await overlay.updateState(state ?? {});
    return done;
  });
  router.answer(area.updateDialogueState, (state, caller) => {
    // The reverse of `fromOverlay`: the overlay only receives this state and may not set it.
    if (overlay.isOverlay(caller)) return { success: false };
    overlay.updateDialogueState(state ?? {});
    return done;
  });
  router.answer(area.setPinnedSource, async (request) => {
    const success = await overlay.setPinnedSource(request ?? {});
    // A missing request has no source, so `success` is false and `request.pinned` is not read.
    return { success, pinned: success && request.pinned !== false };
  });
  router.answer(
    area.setMousePassthrough,
    fromOverlay((request) => overlay.mouse.setPassthrough(request ?? {})),
  );
  router.answer(
    area.updateHitTargets,
    fromOverlay((request) => overlay.updateHitTargets(request ?? {})),
  );
  router.answer(
    area.syncPinnedSources,
    fromOverlay((request) => overlay.receivePinnedSources(request?.sourceIds)),
  );
  router.answer(area.requestDialogueLine, (request, caller) => {
    const sourceId = typeof request?.sourceId === 'string' && request.sourceId.trim();
    if (!overlay.isOverlay(caller) || !sourceId) return { success: false };
    return { success: sendToWindow(windows.main, area.onDialogueRequest, { sourceId }) };
  });
}
