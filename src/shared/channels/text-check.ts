/*
 * Declares the checks of scenes and drafts, the installation of language assets, and the grammar
 * findings that a novel ignores. Results and installation progress can be asked for or received as
 * pushes of the same types, so a page can load the current state and then follow its changes.
 */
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
import { area, type Done, type One, push, request, requestWith } from './define';

type ForLanguage = { language: string };
interface LanguageAssetInfoRequest extends ForLanguage {
  /** Asks only for what is installed. The size of a download comes from a server, which may be slow to answer. */
  isLocal?: boolean;
}

/**
 * `installLanguageAssets` answers only with `Done`; the details come through the status request or
 * its push. Removing assets returns the ids of the affected novels.
 */
export const textCheck = area('text-check', {
  getScene: requestWith<string, One<SceneTextCheckResult>>(),
  getScenes: requestWith<string[], One<SceneTextCheckResult[]>>(),
  checkDraft: requestWith<DraftTextCheckRequest, One<SceneTextCheckResult>>(),
  getNgramStatus: requestWith<{ novelId: string | null }, One<NgramStatus>>(),
  getLanguageAssetInfo: requestWith<LanguageAssetInfoRequest, One<LanguageAssetInfo>>(),
  prepareLanguageAssetInstall: requestWith<ForLanguage, One<LanguageAssetInstallPlan>>(),
  installLanguageAssets: requestWith<ForLanguage, Done>(),
  getLanguageAssetInstallStatus: request<One<LanguageAssetInstallStatus>>(),
  cancelLanguageAssetInstall: request<Done>(),
  removeLanguageAssets: requestWith<ForLanguage, One<{ affectedNovelIds: string[] }>>(),
  onLanguageAssetInstallStatus: push<LanguageAssetInstallStatus>('text-check:languageAssetInstallStatus'),
  onUpdated: push<SceneTextCheckResult>('text-check:updated'),
});

/**
 * Unlike the shared record requests, `delete` takes an object with the id, not a bare string, and
 * its reply may be null. None of these members is a write, so their handlers may be asynchronous.
 */
export const ignoredGrammarOccurrences = area('ignored-grammar-occurrences', {
  list: requestWith<{ novelId: string }, ListResult<IgnoredGrammarOccurrence>>(),
  create: requestWith<IgnoredGrammarOccurrenceInput, One<IgnoredGrammarOccurrence>>(),
  delete: requestWith<{ id: string }, One<IgnoredGrammarOccurrence | null>>(),
  clearForNovel: requestWith<{ novelId: string }, ListResult<IgnoredGrammarOccurrence>>(),
});
