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
import { area, askFor, type One, records } from './define';

export type NovelExportReply =
  | { success: true; filePath: string }
  | { success: false; canceled: true }
  | { success: false; error: string };

export const novels = area('novels', records<Novel, NovelInput, NovelPatch>());
export const series = area('series', records<Series, SeriesInput, SeriesPatch>());

export const sampleNovel = area('sample-novel', {
  importOrOpen: askFor<{ bundleId: string; locale: string }, One<{ novelId: string; created: boolean }>>(
    'import-or-open',
  ),
});

export const novelExport = area('novels', {
  exportNovel: askFor<NovelExportRequest, NovelExportReply>('export'),
  exportLore: askFor<LoreExportRequest, NovelExportReply>(),
});

export const novelViewPositions = area('novel-view-positions', {
  save: askFor<NovelViewPositionInput, One<NovelViewPosition>>(),
  get: askFor<string, One<NovelViewPosition | null>>(),
});

export const novelPreferences = area('novel-preferences', {
  get: askFor<string, One<NovelPreferences | null>>(),
  save: askFor<NovelPreferencesInput, One<NovelPreferences>>(),
});
