import type { Bridge } from '#shared/channels/index';

/**
 * Calls functions of the program from a page: `await bridge.scenes.update(id, { subtitle })`. The objects are globals
 * of the page. The program defines them before any script of its pages runs.
 */
export const bridge = globalThis as unknown as Bridge;

/** Functions of the bridge, which is missing in pages that a test opens without the program. */
const page = globalThis as { isAnswerDue?: () => boolean; lastRequest?: () => number };

/** Whether the page is waiting for an answer of the program. */
export const isAnswerDue = () => page.isAnswerDue?.() ?? false;

/** The number of the last request that the page has sent. It tells which of two steps came first. */
export const lastRequest = () => page.lastRequest?.() ?? 0;
