import { text } from 'node:stream/consumers';
import type { LanguageAssetLanguage } from '#shared/records/textcheck';
import { LanguageAssetError } from './language-errors';
import { type LanguageAssetManifest, parseLanguageAssetManifest } from './language-manifest';

/** In milliseconds. */
const LONGEST_SILENCE = 30_000;

/** Where language data is published: for each language a manifest and the archives that it names. */
export class LanguageFeed {
  private readonly manifests = new Map<LanguageAssetLanguage, Promise<LanguageAssetManifest>>();

  constructor(
    /** The data lies in a folder beside it. None as long as nothing is published: every request then fails. */
    private readonly baseUrl: string | null,
    private readonly longestSilence = LONGEST_SILENCE,
  ) {}

  /** Read once; after a failure the next one to ask tries again. */
  loadManifest(language: LanguageAssetLanguage): Promise<LanguageAssetManifest> {
    const known = this.manifests.get(language);
    if (known) return known;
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

  /** The pieces of a file, as they come. A feed that falls silent has failed. */
  async *read(language: string, fileName: string, signal?: AbortSignal): AsyncGenerator<Uint8Array> {
    const silence = new AbortController();
    const timer = setTimeout(() => silence.abort(), this.longestSilence);
    try {
      const url = new URL(`../grammar/${language}/${fileName}`, `${this.baseUrl ?? ''}/`);
      const answer = await fetch(url, {
        signal: AbortSignal.any([silence.signal, ...(signal ? [signal] : [])]),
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
      silence.abort();
    }
  }
}
