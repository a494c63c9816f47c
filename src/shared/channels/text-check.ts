import type { ListResult } from '../records/common';
import type { IgnoredGrammarOccurrence, IgnoredGrammarOccurrenceInput } from '../records/ignored-grammar';
import type {
  DraftTextCheckRequest,
  LanguageAssetInfo,
  LanguageAssetInstallPlan,
  LanguageAssetInstallStatus,
  NgramStatus,
  SceneTextCheckResult,
} from '../records/textcheck';
import { area, ask, askFor, type Done, type One, push } from './define';

type ForLanguage = { language: string };

export const textCheck = area('text-check', {
  getScene: askFor<string, One<SceneTextCheckResult>>(),
  getScenes: askFor<string[], One<SceneTextCheckResult[]>>(),
  checkDraft: askFor<DraftTextCheckRequest, One<SceneTextCheckResult>>(),
  getNgramStatus: askFor<{ novelId?: string | null } | undefined, One<NgramStatus>>(),
  getLanguageAssetInfo: askFor<ForLanguage, One<LanguageAssetInfo>>(),
  prepareLanguageAssetInstall: askFor<ForLanguage, One<LanguageAssetInstallPlan>>(),
  installLanguageAssets: askFor<ForLanguage, Done>(),
  getLanguageAssetInstallStatus: ask<One<LanguageAssetInstallStatus>>(),
  cancelLanguageAssetInstall: ask<Done>(),
  removeLanguageAssets: askFor<ForLanguage, One<{ affectedNovelIds: string[] }>>(),
  onLanguageAssetInstallStatus: push<LanguageAssetInstallStatus>('text-check:languageAssetInstallStatus'),
  onUpdated: push<SceneTextCheckResult>('text-check:updated'),
});

export const ignoredGrammarOccurrences = area('ignored-grammar-occurrences', {
  list: askFor<{ novelId: string }, ListResult<IgnoredGrammarOccurrence>>(),
  create: askFor<IgnoredGrammarOccurrenceInput, One<IgnoredGrammarOccurrence>>(),
  delete: askFor<{ id: string }, One<IgnoredGrammarOccurrence | null>>(),
  clearForNovel: askFor<{ novelId: string }, ListResult<IgnoredGrammarOccurrence>>(),
});
