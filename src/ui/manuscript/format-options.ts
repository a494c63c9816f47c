/*
 * Holds the default format settings and the choices for the typographic ones, as constants whose
 * exact strings also serve as types.
 */
import type { NovelFormatSettings } from '#shared/records/preferences';

/**
 * `satisfies` checks the values without widening them. Each default with a list in `formatOptions`
 * also has to occur there.
 */
export const defaultFormatSettings = {
  fontFamily: 'robotoSerif',
  textSize: 'md',
  lineHeight: 'normal',
  paragraphSpacing: 'normal',
  textIndent: 'level0',
  pageWidth: 'comfortable',
  textAlign: 'left',
  sceneDivider: 'boxes',
  cursorJumpPosition: 'start',
  rememberCursorPosition: true,
} as const satisfies NovelFormatSettings;

/** The options of each typography setting. */
export const formatOptions = {
  fontFamily: ['robotoSerif', 'bespokeSerif', 'garamond', 'inter'],
  textSize: ['xs', 'sm', 'md', 'lg'],
  lineHeight: ['tight', 'normal', 'relaxed', 'loose'],
  textIndent: ['level0', 'level1', 'level3', 'level4'],
  paragraphSpacing: ['compact', 'normal', 'wide'],
  textAlign: ['left', 'justify'],
} as const;
/**
 * Excludes settings without a list above, such as `pageWidth`.
 */
export type FormatField = keyof typeof formatOptions;
