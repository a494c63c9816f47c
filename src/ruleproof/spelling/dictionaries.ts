import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { withStraightApostrophes } from '../text/passage';

export interface Dictionary {
  aff: Uint8Array;
  dic: Uint8Array;
}

const english: Record<string, () => Promise<{ default: Dictionary }>> = {
  'en-US': () => import('dictionary-en'),
  'en-GB': () => import('dictionary-en-gb'),
  'en-AU': () => import('dictionary-en-au'),
  'en-CA': () => import('dictionary-en-ca'),
  'en-ZA': () =>
    import('dictionary-en-za').then(({ default: dictionary }) => ({ default: repairDictionary(dictionary) })),
  // New Zealand uses British spelling. Its own words are in `vocabulary.ts`.
  'en-NZ': () => import('dictionary-en-gb'),
};

/** Removes a table that this affix file defines twice, because Hunspell stops reading there. */
function repairDictionary({ aff, dic }: Dictionary): Dictionary {
  return {
    aff: Buffer.from(
      Buffer.from(aff)
        .toString()
        .replace(/^ICONV 1\nICONV .*\n|^OCONV.*\n/gm, ''),
    ),
    dic,
  };
}

/**
 * Loads a dictionary in Hunspell's format. The Ukrainian one is not part of the program and is read from `rootPath`.
 */
export async function loadDictionary(language: string, rootPath: string): Promise<Dictionary> {
  const bundled = english[language];
  if (bundled) return (await bundled()).default;
  if (language !== 'uk-UA') throw new Error(`There is no dictionary for ${language}.`);
  const read = (file: string) => readFile(join(rootPath, 'uk', file));
  const [aff, dic] = await Promise.all([read('uk.aff'), read('uk.dic')]);
  if (!/^SET UTF-8\s/m.test(aff.toString()) || !/^[1-9]\d*\s+\S/.test(dic.subarray(0, 100).toString())) {
    throw new Error('The Ukrainian dictionary is damaged.');
  }
  // The words to look up have straight apostrophes, so the dictionary must have them as well.
  return { aff, dic: Buffer.from(withStraightApostrophes(dic.toString())) };
}
