import { text } from 'node:stream/consumers';
import type { LanguageAssetLanguage } from '#shared/records/textcheck';
import { LanguageAssetError } from './language-errors';
import { type LanguageAssetManifest, parseLanguageAssetManifest } from './language-manifest';

const TIMEOUT_MS = 30_000;

/** The server with the published language data: a manifest and archives for each language. */
export class LanguageFeed {
  private readonly manifests = new Map<LanguageAssetLanguage, Promise<LanguageAssetManifest>>();

  constructor(
    /** The data is in a folder next to this URL. If it is null, every request fails. */
    readonly baseUrl: string | null,
    private readonly timeoutMs = TIMEOUT_MS,
  ) {}

  /** Loads a manifest once. After a failure, the next call tries again. */
  loadManifest(language: LanguageAssetLanguage): Promise<LanguageAssetManifest> {
    const cached = this.manifests.get(language);
    if (cached) return cached;
    const manifest = this.fetchManifest(language);
    this.manifests.set(language, manifest);
    manifest.catch(() => this.manifests.delete(language));
    return manifest;
  }

  private async fetchManifest(language: LanguageAssetLanguage): Promise<LanguageAssetManifest> {
    const content = await text(this.read(language, 'manifest.json')).catch(() => {
      throw new LanguageAssetError({ code: 'manifest_unavailable' });
    });
    return parseLanguageAssetManifest(language, content);
  }

  /** Downloads a file in pieces. Fails if no piece arrives for some time. */
  async *read(language: string, fileName: string, signal?: AbortSignal): AsyncGenerator<Uint8Array> {
    const timeout = new AbortController();
    const timer = setTimeout(() => timeout.abort(), this.timeoutMs);
    try {
      const url = new URL(`../grammar/${language}/${fileName}`, `${this.baseUrl ?? ''}/`);
      const answer = await fetch(url, {
        signal: AbortSignal.any([timeout.signal, ...(signal ? [signal] : [])]),
      });
      if (!answer.ok || !answer.body) {
        const detail = `Tamberlyn could not download ${fileName} (HTTP ${answer.status}).`;
        throw new LanguageAssetError({ code: 'download_failed', detail });
      }
      for await (const piece of answer.body) {
        timer.refresh();
        yield piece;
      }
    } catch (error) {
      throw error instanceof LanguageAssetError ? error : new LanguageAssetError({ code: 'download_failed' });
    } finally {
      clearTimeout(timer);
      timeout.abort();
    }
  }
}
