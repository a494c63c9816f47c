import type { Bridge } from '#shared/channels/index';

/**
 * The program, as every page reaches it: `await bridge.scenes.update(id, { subtitle })`. The objects are globals
 * of the page; a frame that the program did not open has none of them.
 */
export const bridge = globalThis as unknown as Bridge;

/** Whether the page has asked the program for something that has not come yet. */
export const isAnswerDue = () => (globalThis as { isAnswerDue?: () => boolean }).isAnswerDue?.() ?? false;
