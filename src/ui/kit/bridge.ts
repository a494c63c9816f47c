import type { Bridge } from '#shared/channels/index';

/**
 * Calls functions of the program from a page: `await bridge.scenes.update(id, { subtitle })`. The objects are globals
 * of the page. The program defines them before any script of its pages runs.
 */
export const bridge = globalThis as unknown as Bridge;

/** Whether the page is waiting for an answer of the program. */
export const isAnswerDue = () => (globalThis as { isAnswerDue?: () => boolean }).isAnswerDue?.() ?? false;
