/*
 * Names the data files that belong to each language and tells which of them lie on disk. The table
 * `definitions` is the one source: probing maps its entries to paths under `rootPath/<language>`
 * and asks only whether something exists there, without opening it. Dictionaries are marked as
 * required and enabled, n-gram files as optional, so a language can work without the latter. The
 * manifest is written by a separate function to whatever path the caller gives, and is found again
 * only if that path is `manifest.json` in the folder of the language.
 */
import { existsSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { ngramSizes } from './ngrams/dataset';

/** One file with data for a language, and the archive that contains it. */
interface LanguageAssetDefinition {
  /**
   * Serves as the file name too, so a change of the id also changes where the installed file is
   * looked for.
   */
  id: string;
  kind: 'ngrams' | 'dictionary';
  role: string;
  archiveFileName: string;
  installFileName: string;
  /**
   * Follows from the kind alone: true for a dictionary, false for n-grams.
   */
  runtimeRequired: boolean;
  enabledByDefault: boolean;
}

/**
 * Derives the remaining fields from id and kind, which keeps the names in step. For example
 * `en.2grams.sqlite` is installed under that very name and comes from `en.2grams.sqlite.zip`.
 */
function define(id: string, kind: LanguageAssetDefinition['kind'], role: string): LanguageAssetDefinition {
  return {
    id,
    kind,
    role,
    archiveFileName: `${id}.zip`,
    installFileName: id,
    runtimeRequired: kind === 'dictionary',
    enabledByDefault: kind === 'dictionary',
  };
}

/**
 * The English names must stay equal to those that `ngramFile` builds: a base path ending in `en`
 * gives `en.1grams.sqlite`, `en.2grams.sqlite` and `en.3grams.sqlite`. Otherwise a file could
 * count as installed here and still be missing for the n-gram code.
 */
const definitions: Record<string, readonly LanguageAssetDefinition[]> = {
  en: ngramSizes.map((size) => define(`en.${size}grams.sqlite`, 'ngrams', `ngram-${size}`)),
  uk: [define('uk.aff', 'dictionary', 'spelling-affixes'), define('uk.dic', 'dictionary', 'spelling-words')],
};

export function getLanguageAssetDefinitions(language: string): readonly LanguageAssetDefinition[] {
  // A language without an entry gets an empty list, not an error, so its probe reports no assets
  // at all.
  return definitions[language] ?? [];
}

export interface LanguageAssetProbe {
  /**
   * Tested apart from the assets: the manifest may exist while files are missing, and the other
   * way round.
   */
  manifestPresent: boolean;
  assets: (Pick<LanguageAssetDefinition, 'id' | 'role' | 'archiveFileName' | 'installFileName'> & {
    /**
     * Null exactly when `installed` is false.
     */
    installedPath: string | null;
    installed: boolean;
  })[];
}

/** Finds out which files of a language are installed. */
export function probeLanguageAssets({
  language,
  rootPath,
}: {
  language: string;
  rootPath: string;
}): LanguageAssetProbe {
  const directory = join(rootPath, language);
  return {
    manifestPresent: existsSync(join(directory, 'manifest.json')),
    assets: getLanguageAssetDefinitions(language).map(({ id, role, archiveFileName, installFileName }) => {
      // With the root `data` and the language `uk`, the affix file is expected at
      // `data/uk/uk.aff`.
      const path = join(directory, installFileName);
      const installed = existsSync(path);
      return {
        id,
        role,
        archiveFileName,
        installFileName,
        installed,
        installedPath: installed ? path : null,
      };
    }),
  };
}

export async function writeLanguageAssetManifest(manifest: unknown, path: string): Promise<void> {
  // An existing file is replaced. The folder must be there already, because `writeFile` creates
  // none and the promise is then rejected.
  await writeFile(path, `${JSON.stringify(manifest, null, 2)}\n`);
}
