/*
 * Reads the manifests that list the files of a language, and adds up their sizes. A manifest given
 * as text passes the schema first and is then compared with the definitions of the engine, which
 * also fill in flags it leaves out. A stored one gets only a short check and yields null instead
 * of an error.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import { getLanguageAssetDefinitions } from '#ruleproof/language-data';
import type { LanguageAssetLanguage } from '#shared/records/textcheck';
import { LanguageAssetError } from './language-errors';
import { languageDataFolder } from './ngram-status';

/**
 * Zero is rejected too, so the download total of a list with files is above zero and can divide
 * the progress.
 */
const size = z.number().positive();

/** A file in the manifest of a language. */
const LanguageAssetManifestEntry = z.object({
  id: z.string(),
  archiveFileName: z.string(),
  installFileName: z.string(),
  role: z.string(),
  kind: z.string(),
  archiveSizeBytes: size,
  installSizeBytes: size,
  /** The checksum of the archive. */
  sha256: z.string().regex(/^[0-9a-f]{64}$/),
  runtimeRequired: z.boolean().optional().catch(undefined),
  enabledByDefault: z.boolean().optional().catch(undefined),
});

const LanguageAssetManifest = z.object({
  manifestVersion: z.literal(1),
  language: z.string(),
  generatedAt: z.string().min(1),
  compatibleRuleproofVersion: z.string().catch('0.1.0'),
  assets: z.array(LanguageAssetManifestEntry),
});

/**
 * The two flags may be missing in the text, but parseLanguageAssetManifest fills them in, so users
 * of the type need no default.
 */
export type LanguageAssetManifestEntry = Required<z.infer<typeof LanguageAssetManifestEntry>>;
export interface LanguageAssetManifest extends z.infer<typeof LanguageAssetManifest> {
  assets: LanguageAssetManifestEntry[];
}

/** Parses the manifest of a language. Throws if it does not list exactly the files that the engine needs. */
export function parseLanguageAssetManifest(
  language: LanguageAssetLanguage,
  text: string,
): LanguageAssetManifest {
  const definitions = getLanguageAssetDefinitions(language);
  try {
    const manifest = LanguageAssetManifest.parse(JSON.parse(text));
    const assets = manifest.assets.map((asset) => {
      // All five fields must match the same definition. A known id with another archive name is
      // refused.
      const definition = definitions.find((known) =>
        (['id', 'archiveFileName', 'installFileName', 'role', 'kind'] as const).every(
          (name) => asset[name] === known[name],
        ),
      );
      if (!definition) throw new Error(`${asset.id} is no file of this language.`);
      const { runtimeRequired, enabledByDefault } = definition;
      // The flag of the engine is taken only where the manifest has none or one of a wrong type.
      // An explicit false is kept.
      return {
        ...asset,
        runtimeRequired: asset.runtimeRequired ?? runtimeRequired,
        enabledByDefault: asset.enabledByDefault ?? enabledByDefault,
      };
    });
    // With the definitions a and b, the list a, a fails here because b is missing, and a, b, b
    // fails below because three is not two.
    const isComplete = definitions.every(({ id }) => assets.some((asset) => asset.id === id));
    if (manifest.language !== language || !isComplete || assets.length !== definitions.length)
      throw new Error('These are not the files of the language.');
    return { ...manifest, assets };
  } catch {
    throw new LanguageAssetError({ code: 'manifest_invalid' });
  }
}

/** The manifest that was stored when the language was installed. Null when it is missing or damaged. */
export async function readLocalManifest(
  language: LanguageAssetLanguage,
): Promise<LanguageAssetManifest | null> {
  try {
    const manifest = JSON.parse(
      await readFile(join(languageDataFolder(), language, 'manifest.json'), 'utf8'),
    );
    // The optional chaining covers a file that holds only `null`.
    const isValid =
      manifest?.language === language && manifest.manifestVersion === 1 && Array.isArray(manifest.assets);
    return isValid ? manifest : null;
  } catch {
    return null;
  }
}

/** The total size of the archives, and of the installed files. */
export function totalSizes({ assets }: Pick<LanguageAssetManifest, 'assets'>) {
  const sum = (size: 'installSizeBytes' | 'archiveSizeBytes') =>
    assets.reduce((total, asset) => total + asset[size], 0);
  return { download: sum('archiveSizeBytes'), installed: sum('installSizeBytes') };
}
