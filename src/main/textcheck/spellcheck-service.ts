import { docToPlainText } from '#shared/documents/index';
import {
  type DraftTextCheckRequest,
  defaultSpellcheckSettings,
  type GrammarFinding,
  type NgramStatus,
  type SceneTextCheckResult,
  type SpellcheckSettings,
  TextCheckSurface,
  type WordSuggestion,
} from '#shared/records/textcheck';
import { hasFindingAnchor, withoutIgnored } from '#shared/textcheck/anchors';
import { normalizeCheckLocale } from '#shared/textcheck/locales';
import { buildRuleConfig } from '#shared/textcheck/rule-config';
import { cleanTexts } from '#shared/textcheck/settings';
import { formsOf, mergeAdditionalWords } from '#shared/textcheck/words';
import type { Database } from '../storage/database';
import { hashText } from '../storage/hashes';
import { logger } from '../storage/logging';
import { mapInParallel, yieldToEventLoop } from '../storage/slices';
import type { IgnoredGrammarOccurrencesModel } from '../story/ignored-grammar';
import { readVisibleScenes, sceneIdsOfNovel } from '../story/structure';
import {
  type CheckedText,
  checksGrammar,
  novelsUsing,
  resolveCheckSettings,
  toRunInput,
} from './check-settings';
import { normalizeGrammarFindings, normalizeWordSuggestions } from './findings';
import { LoreWordsResolver } from './lore-words';
import { buildNgramStatus } from './ngram-status';
import { isTextCheckRunCancelledError } from './protocol';
import { CHECK_LEVEL, type TextCheckCacheKeys, TextCheckCacheManager } from './result-cache';
import type { TextCheckRunInput, TextCheckRunOutput } from './runner';

const log = logger.child('SPELLCHECK_SERVICE');

/** Runs a check. Urgent ones run before all others. */
type TextCheckRun = (input: TextCheckRunInput, options?: { urgent?: boolean }) => Promise<TextCheckRunOutput>;

interface SpellcheckCollaborators {
  runTextCheck: TextCheckRun;
  /** Called with the new result after an older one was returned. */
  onAsyncSceneRefresh?: (result: SceneTextCheckResult) => void;
}

/** A scene's text with everything that influences its result. The locale is null if the checks are off. */
interface SceneCheck extends Omit<CheckedText, 'locale'>, TextCheckCacheKeys {
  sceneId: string;
  novelId: string;
  locale: string | null;
}

interface RunningCheck {
  result: Promise<SceneTextCheckResult>;
  /** Whether the check has not read the scene yet. It will then include all changes so far. */
  waiting: boolean;
}

const now = () => new Date().toISOString();

const emptyResult = (sceneId: string, checkedAt: string | null = null): SceneTextCheckResult => ({
  sceneId,
  novelId: null,
  contentHash: null,
  checkedAt,
  words: {},
  grammarFindings: [],
});

/** Checks scenes and unsaved texts with the settings and names of their novel. */
export class SpellcheckService {
  private readonly loreWords: LoreWordsResolver;
  private readonly cache: TextCheckCacheManager;
  private readonly running = new Map<string, RunningCheck>();
  /** Scenes whose shown result is outdated. After an update of the rules these are all scenes. */
  private readonly outdated = new Set<string>();
  /** The last check of the scene in which the writer types. When the same text is saved, its result is used again. */
  private lastDraft: (TextCheckCacheKeys & { sceneId: string; output: TextCheckRunOutput }) | undefined;

  constructor(
    private readonly db: Database,
    private readonly ignored: IgnoredGrammarOccurrencesModel,
    private readonly collaborators: SpellcheckCollaborators,
  ) {
    this.loreWords = new LoreWordsResolver(db);
    this.cache = new TextCheckCacheManager(db);
  }

  /** Returns the stored result, if the text has not changed. After a change of settings, a new result follows later. */
  async checkScene(sceneId: string): Promise<SceneTextCheckResult> {
    try {
      const cached = this.readCached(sceneId);
      if (cached?.isFresh) return cached.result;
      if (!cached) return await this.checkInBackground(sceneId);
      this.outdated.add(sceneId);
      if (this.outdated.size === 1) void this.checkOutdated();
      return cached.result;
    } catch {
      // A check that fails logs its error itself.
      return emptyResult(sceneId);
    }
  }

  checkScenes(sceneIds: readonly string[]): Promise<SceneTextCheckResult[]> {
    return mapInParallel([...new Set(sceneIds)].filter(Boolean), (id) => this.checkScene(id));
  }

  /** Checks a scene again, after a check of it that is already running. */
  recheckScene(sceneId: string): Promise<SceneTextCheckResult> {
    const earlier = this.running.get(sceneId);
    if (earlier?.waiting) return earlier.result;
    const { result } = this.start(sceneId, earlier?.result);
    result.catch((error) => {
      if (isTextCheckRunCancelledError(error)) return;
      log.warn('Failed to recompute scene text checks', { sceneId, error });
    });
    return result;
  }

  /**
   * Checks all scenes of a novel again, and reports each result. If scenes fail, the others are still checked; the
   * first error is thrown at the end.
   */
  async recheckNovel(
    novelId: string,
    onResult?: (result: SceneTextCheckResult) => void,
    isObsolete: () => boolean = () => false,
  ): Promise<SceneTextCheckResult[]> {
    const failures: unknown[] = [];
    const results = await mapInParallel(sceneIdsOfNovel(this.db, novelId), async (sceneId) => {
      if (isObsolete()) return undefined;
      try {
        const result = await this.recheckScene(sceneId);
        onResult?.(result);
        return result;
      } catch (error) {
        failures.push(error);
        return undefined;
      }
    });
    if (failures.length > 0) throw failures[0];
    return results.filter((result) => result !== undefined);
  }

  checkNovel(novelId: string): Promise<SceneTextCheckResult[]> {
    return this.checkScenes(sceneIdsOfNovel(this.db, novelId));
  }

  /** Checks a text that is not saved yet. */
  async checkDraftText(request: DraftTextCheckRequest): Promise<SceneTextCheckResult> {
    const text = typeof request.text === 'string' ? request.text : '';
    const novelId = textOrNull(request.novelId);
    const surface = TextCheckSurface.safeParse(request.surface).data ?? 'default';
    const settings = novelId ? this.resolveSettings(novelId) : defaultSpellcheckSettings();
    const { targetRef } = request;
    const sceneId = targetRef?.type === 'scene' ? textOrNull(targetRef.targetId) : null;
    const answer = (words: Record<string, WordSuggestion> = {}, grammarFindings: GrammarFinding[] = []) => ({
      sceneId: sceneId ?? 'draft',
      novelId,
      contentHash: hashText(text),
      checkedAt: now(),
      words,
      grammarFindings,
    });
    if (settings.locales.length === 0 || (surface === 'summary' && !settings.summarySpellcheckEnabled))
      return answer();

    const locale = normalizeCheckLocale(textOrNull(request.locale) ?? settings.locales[0]);
    const additionalWords = mergeAdditionalWords(
      settings.customWords,
      novelId ? this.loreWords.resolveLoreWords(novelId) : [],
      cleanTexts(request.additionalWords),
    );
    const rules = buildRuleConfig(settings, surface, locale);
    const input = toRunInput({ text, locale, settings, additionalWords, rules });
    const output = await this.runUrgently(surface === 'chat' ? { ...input, inputFormat: 'markdown' } : input);
    if (!output) return answer();
    const slot = targetRef?.slot ?? 'content';
    const isSceneText = sceneId && surface === 'default' && slot === 'content';
    const isSummary = sceneId && surface === 'summary' && slot === 'summary';
    if (isSceneText) {
      const keys = this.cache.toCacheKeys(text, locale, settings, additionalWords, rules);
      this.lastDraft = { sceneId, output, ...keys };
    }
    const words = normalizeWordSuggestions(output.words);
    if (!checksGrammar(settings, surface)) return answer(words);
    const findings = normalizeGrammarFindings(output.grammarFindings);
    if (isSummary && !output.skipped) this.ignored.pruneStaleForSceneSurface(sceneId, surface, findings);
    return answer(
      words,
      isSceneText || isSummary ? this.withoutIgnored(sceneId, surface, findings) : findings,
    );
  }

  async getNgramStatus(novelId: string | null): Promise<NgramStatus> {
    const settings = novelId ? this.resolveSettings(novelId) : defaultSpellcheckSettings();
    return buildNgramStatus(settings.englishNgramRulesEnabled);
  }

  /** Runs a check without a purpose, so that the language is loaded before the first real one. */
  async warmup(locale = 'en-US'): Promise<void> {
    try {
      await this.collaborators.runTextCheck({
        text: 'Warmup',
        locale: normalizeCheckLocale(locale),
        additionalWords: [],
        useAdditionalWordsForSuggestions: true,
        deriveEnglishPossessivesFromAdditionalWords: false,
        level: CHECK_LEVEL,
      });
    } catch (error) {
      if (!isTextCheckRunCancelledError(error)) log.warn('Text check warmup failed', { locale, error });
    }
  }

  invalidateLoreWordsCache(novelId?: string | null) {
    this.loreWords.invalidateCache(novelId);
  }

  invalidateSceneCache(sceneId: string) {
    this.cache.invalidateScene(sceneId);
  }

  invalidateNovelCache(novelId: string) {
    this.cache.invalidateNovel(novelId);
  }

  clearSceneCache(sceneIds: readonly string[]) {
    this.cache.clearScenes(sceneIds);
  }

  resolveSettings(novelId: string): SpellcheckSettings {
    return resolveCheckSettings(this.db, novelId);
  }

  /** The novels whose results depend on the downloaded data of this language. */
  novelsUsing(language: 'en' | 'uk'): string[] {
    return novelsUsing(this.db, language);
  }

  /** Runs an urgent check. Returns undefined when the program ends meanwhile. */
  private async runUrgently(input: TextCheckRunInput): Promise<TextCheckRunOutput | undefined> {
    try {
      return await this.collaborators.runTextCheck(input, { urgent: true });
    } catch (error) {
      if (isTextCheckRunCancelledError(error)) return undefined;
      throw error;
    }
  }

  /** Checks a scene, unless it is being checked already. */
  private checkInBackground(sceneId: string): Promise<SceneTextCheckResult> {
    const running = this.running.get(sceneId);
    if (running) return running.result;
    const { result } = this.start(sceneId);
    result.catch((error) => {
      if (isTextCheckRunCancelledError(error)) return;
      log.warn('Failed to compute scene text checks asynchronously', { sceneId, error });
    });
    return result;
  }

  /** Replaces outdated results one after another, so that other checks and the writer do not wait. */
  private async checkOutdated() {
    for (const sceneId of this.outdated) {
      try {
        // The scene may have been saved and checked again since.
        if (!this.readCached(sceneId)?.isFresh)
          this.collaborators.onAsyncSceneRefresh?.(await this.checkInBackground(sceneId));
      } catch (error) {
        // A check that fails logs its error itself. It is cancelled only when the program ends.
        if (isTextCheckRunCancelledError(error)) return;
      }
      this.outdated.delete(sceneId);
      await yieldToEventLoop();
    }
  }

  private start(sceneId: string, after?: Promise<unknown>): RunningCheck {
    const compute = () => {
      check.waiting = false;
      return this.compute(sceneId);
    };
    const computeAfterFailure = (error: unknown) => {
      if (isTextCheckRunCancelledError(error)) throw error;
      return compute();
    };
    const computed = after ? after.then(compute, computeAfterFailure) : this.compute(sceneId);
    const result = computed.finally(() => {
      if (this.running.get(sceneId) === check) this.running.delete(sceneId);
    });
    const check: RunningCheck = { result, waiting: after !== undefined };
    this.running.set(sceneId, check);
    return check;
  }

  private async compute(sceneId: string): Promise<SceneTextCheckResult> {
    const check = this.prepare(sceneId);
    const checkedAt = now();
    if (!check) return emptyResult(sceneId, checkedAt);
    const { novelId, settings, locale, contentHash, configHash } = check;
    const draft = this.lastDraft;
    const isKnown =
      draft?.sceneId === sceneId && draft.contentHash === contentHash && draft.configHash === configHash;
    let output = isKnown ? draft.output : undefined;
    if (!output && locale !== null)
      output = await this.collaborators.runTextCheck(toRunInput({ ...check, locale }));
    const words = normalizeWordSuggestions(output?.words);
    const grammarFindings = settings.grammarCheckEnabled
      ? normalizeGrammarFindings(output?.grammarFindings)
      : [];
    if (!readVisibleScenes(this.db, [sceneId]).length) return emptyResult(sceneId, checkedAt);
    if (output?.skipped) this.cache.invalidateScene(sceneId);
    else {
      // The writer may have typed on during the check and ignored findings that the saved text does not contain yet.
      const isNewest = this.lastDraft?.sceneId !== sceneId || this.lastDraft.contentHash === contentHash;
      if (settings.grammarCheckEnabled && output && isNewest) {
        this.ignored.pruneStaleForSceneSurface(sceneId, 'default', grammarFindings);
      }
      this.cache.upsertRow({
        sceneId,
        novelId,
        contentHash,
        configHash,
        locale,
        checkedAt,
        words,
        grammarFindings,
      });
    }
    const visible = this.withoutIgnored(sceneId, 'default', grammarFindings);
    return { sceneId, novelId, contentHash, checkedAt, words, grammarFindings: visible };
  }

  private readCached(sceneId: string): { result: SceneTextCheckResult; isFresh: boolean } | undefined {
    const check = this.prepare(sceneId);
    const row = check && this.cache.getCachedRow(sceneId);
    if (!row || row.contentHash !== check.contentHash || !row.grammarFindings.every(hasFindingAnchor))
      return undefined;
    const { novelId, settings, locale, contentHash } = check;
    const isFresh = row.configHash === check.configHash;
    const words = normalizeWordSuggestions(row.words);
    // The writer may have added words to the dictionary since the check.
    for (const form of settings.customWords.flatMap(formsOf)) delete words[form];
    const findings = settings.grammarCheckEnabled ? normalizeGrammarFindings(row.grammarFindings) : [];
    // The result of a check that the writer has switched off since must not be shown.
    if (locale === null && (!isFresh || Object.keys(words).length > 0 || findings.length > 0))
      return undefined;
    const grammarFindings = this.withoutIgnored(sceneId, 'default', findings);
    return {
      isFresh,
      result: { sceneId, novelId, contentHash, checkedAt: row.checkedAt, words, grammarFindings },
    };
  }

  /** Returns undefined when the scene, its chapter or its act is not active. */
  private prepare(sceneId: string): SceneCheck | undefined {
    const [row] = readVisibleScenes(this.db, [sceneId]);
    if (!row) return undefined;
    const { novelId } = row.act;
    const settings = this.resolveSettings(novelId);
    const locale = settings.locales[0] ?? null;
    const text = docToPlainText(row.scene.content);
    const additionalWords = mergeAdditionalWords(
      settings.customWords,
      this.loreWords.resolveLoreWords(novelId),
    );
    const rules = buildRuleConfig(settings, 'default', locale);
    const keys = this.cache.toCacheKeys(text, locale, settings, additionalWords, rules);
    return { sceneId, novelId, settings, locale, text, additionalWords, rules, ...keys };
  }

  private withoutIgnored(
    sceneId: string,
    surface: 'default' | 'summary',
    findings: GrammarFinding[],
  ): GrammarFinding[] {
    if (findings.length === 0) return findings;
    return withoutIgnored(findings, this.ignored.listForScene(sceneId, surface));
  }
}

const textOrNull = (value: unknown) => (typeof value === 'string' && value.trim()) || null;
