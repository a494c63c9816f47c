/*
 * Sets the main window's opening size and the smallest size allowed.
 */
import type { WindowOptions } from '#host';

export const MAIN_WINDOW: WindowOptions = { width: 1400, height: 900, minWidth: 638, minHeight: 720 };
