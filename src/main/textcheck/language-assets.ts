import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { getLanguageAssetDefinitions } from '#ruleproof';
import type {
  LanguageAssetInfo,
  LanguageAssetInstallStatus,
  LanguageAssetLanguage,
} from '#shared/records/textcheck';
import { logger } from '../storage/logging';
import {
  buildLanguageAssetInfo,
  idleInstallStatus,
  LanguageAssetError,
  mergeInstallStatus,
  readLocalManifest,
} from './language-data';
import { resolveAssetRoot } from './ngram-status';

const log = logger.child('LANGUAGE_ASSETS');

interface Collaborators {
  /** Hears of every step. */
  onStatus?: (status: LanguageAssetInstallStatus) => void;
  /** Has every check let go of the old files and of what it knows about them. */
  onBeforeValidation: (language: LanguageAssetLanguage) => Promise<void>;
}

/** The language data that lies beside the program: what is there, and taking it away. */
export class LanguageAssetService {
  private status = idleInstallStatus;

  constructor(private readonly collaborators: Collaborators) {}

  getStatus(): LanguageAssetInstallStatus {
    return this.status;
  }

  async getInfo(language: LanguageAssetLanguage): Promise<LanguageAssetInfo> {
    const info = await buildLanguageAssetInfo(language, await readLocalManifest(language));
    const isRemoving = this.status.language === language && this.status.phase === 'removing';
    return isRemoving ? { ...info, state: 'removing', message: 'Removing language data files…' } : info;
  }

  async removeAssets(language: LanguageAssetLanguage): Promise<void> {
    this.setStatus({ language, phase: 'removing' });
    try {
      const folder = join(resolveAssetRoot(), language);
      const files = getLanguageAssetDefinitions(language).map(({ installFileName }) => installFileName);
      for (const file of [...files, 'manifest.json'])
        await rm(join(folder, file), { recursive: true, force: true });
      await this.collaborators.onBeforeValidation(language);
      this.setStatus(idleInstallStatus);
    } catch (error) {
      log.error('Language asset removal failed', { language, error });
      const message = error instanceof Error ? error.message : undefined;
      const failure = new LanguageAssetError({ code: 'remove_failed', detail: message });
      this.setStatus({ phase: 'error', errorCode: failure.code, error: failure.message });
      throw failure;
    }
  }

  private setStatus(patch: Partial<LanguageAssetInstallStatus>) {
    this.status = mergeInstallStatus(this.status, patch);
    this.collaborators.onStatus?.(this.status);
  }
}
