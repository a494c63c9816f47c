/*
 * Declares the requests for novels and series, for the sample novel, for exports, and for the view
 * position and preferences kept for a novel. Novels and series use synchronous writes; the other
 * changes are plain requests whose handlers may be asynchronous.
 */
import type { LoreExportRequest, NovelExportRequest } from '../records/export';
import type {
  Novel,
  NovelInput,
  NovelPatch,
  NovelViewPosition,
  NovelViewPositionInput,
} from '../records/novels';
import type { NovelPreferences, NovelPreferencesInput } from '../records/preferences';
import type { Series, SeriesInput, SeriesPatch } from '../records/series';
import { area, type One, push, records, requestWith } from './define';

/**
 * Comes without the `One` wrapper. Check `success` first; when it is false, `canceled` and `error`
 * tell a cancelled export from a failed one.
 */
export type NovelExportReply =
  | { success: true; filePath: string }
  | { success: false; canceled: true }
  | { success: false; error: string };

export const novels = area('novels', records<Novel, NovelInput, NovelPatch>());
export const series = area('series', records<Series, SeriesInput, SeriesPatch>());

export const sampleNovel = area('sample-novel', {
  importOrOpen: requestWith<{ bundleId: string; locale: string }, One<{ novelId: string; created: boolean }>>(
    'import-or-open',
  ),
});

/**
 * Shares the prefix of `novels`, so its channels are `novels:export` and `novels:exportLore`. A
 * verb such as `create` would collide with a record request there.
 */
export const novelExport = area('novels', {
  exportNovel: requestWith<NovelExportRequest, NovelExportReply>('export'),
  exportLore: requestWith<LoreExportRequest, NovelExportReply>(),
});

export const novelViewPositions = area('novel-view-positions', {
  save: requestWith<NovelViewPositionInput, One<NovelViewPosition>>(),
  get: requestWith<string, One<NovelViewPosition | null>>(),
});

export const novelPreferences = area('novel-preferences', {
  get: requestWith<string, One<NovelPreferences | null>>(),
  save: requestWith<NovelPreferencesInput, One<NovelPreferences>>(),
  /** The settings of the writing checks have changed. */
  onChange: push<undefined>('novel-preferences:changed'),
});
