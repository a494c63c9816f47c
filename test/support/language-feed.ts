/*
 * Makes small language packs from the project's own texts and serves them over HTTP on the
 * loopback address. The raw files of each language are built first, then `pack` zips them and
 * describes the archives in a manifest. The results go into one map, which the server reads at
 * each request, so a change by a test counts from the next request on.
 */
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { getLanguageAssetDefinitions } from '#ruleproof/language-data';
import { zip } from '../../src/main/story/export/zip';
import { writeNgramDataset } from './ngram-dataset';

const project = join(import.meta.dirname, '..', '..');
const readAll = (folder: string) =>
  readdirSync(join(project, folder)).map((file) => readFileSync(join(project, folder, file), 'utf8'));

/** Common phrases that are missing in the small sample texts. */
const everyday = `
the plane landed at noon
a plain wooden table
it was over there by the door
they left their coats in the hall
he put his weight on the bad leg
wait for me at the gate
the knight drew his sword
late that night he woke
`;

/** Counts the word sequences in the sample texts of the benchmark. */
function countEnglish(): Record<string, Buffer> {
  const folder = mkdtempSync(join(tmpdir(), 'ngrams-'));
  // Splitting at punctuation keeps word sequences from running across sentences: `It was late. He
  // woke` gives `it was late` and `he woke`.
  const sentences = readAll('bench/prose')
    .flatMap((text) => text.split(/[.?!:;\n]+/))
    .map((sentence) => sentence.toLowerCase().match(/\p{L}+(?:['’]\p{L}+)*/gu) ?? []);
  // Each phrase enters fifty times and so outweighs sequences that are rare in the samples.
  const usual = everyday.trim().split('\n');
  writeNgramDataset(join(folder, 'en.sqlite'), [
    ...sentences,
    ...usual.flatMap((sentence) => Array<string[]>(50).fill(sentence.split(' '))),
  ]);
  const files = readdirSync(folder).map((name) => [name, readFileSync(join(folder, name))]);
  rmSync(folder, { recursive: true });
  return Object.fromEntries(files);
}

/** Makes a dictionary of all words in the Ukrainian interface texts. */
function listUkrainian(): Record<string, Buffer> {
  const texts = readAll('src/ui/i18n/locales/uk').join('\n').toLowerCase();
  // The set keeps each word once. Apostrophes and hyphens count only between letters, so `ім'я`
  // stays one word.
  const words = [...new Set(texts.match(/[а-щьюяґєії]+(?:['’ʼ-][а-щьюяґєії]+)*/g))];
  // In the Hunspell format the word list begins with its length. There are no affix rules, so each
  // form of a word has to be listed itself.
  return {
    'uk.aff': Buffer.from("SET UTF-8\nTRY оаниітверлсдкумпязьбгчйжхцшюєїщґф\nWORDCHARS -ʼ'\n"),
    'uk.dic': Buffer.from([words.length, ...words].join('\n')),
  };
}

async function pack(
  language: string,
  files: Record<string, Buffer>,
): Promise<[path: string, content: Buffer][]> {
  const packed = await Promise.all(
    getLanguageAssetDefinitions(language).map(async (definition) => {
      const content = files[definition.installFileName]!;
      const archive = await zip([{ name: `${language}/${definition.installFileName}`, content }]);
      // Hash and archive size describe the zip, the install size the unpacked file. Standing after
      // the spread, they replace values of the same name in the definition.
      const asset = {
        ...definition,
        archiveSizeBytes: archive.length,
        installSizeBytes: content.length,
        sha256: createHash('sha256').update(archive).digest('hex'),
      };
      return { archive, asset };
    }),
  );
  const manifest = {
    manifestVersion: 1,
    language,
    generatedAt: new Date().toISOString(),
    assets: packed.map(({ asset }) => asset),
  };
  return [
    ['manifest.json', Buffer.from(JSON.stringify(manifest))],
    ...packed.map(({ asset, archive }): [string, Buffer] => [asset.archiveFileName, archive]),
  ];
}

/** Serves small language data on this machine, in place of the large downloads. */
export async function startLanguageFeed(port = 0) {
  /** The files by path, such as `en/manifest.json`. Tests can change them at any time. */
  const files = new Map<string, Buffer>();
  for (const [language, content] of [
    ['en', countEnglish()],
    ['uk', listUkrainian()],
  ] as const)
    for (const [name, file] of await pack(language, content)) files.set(`${language}/${name}`, file);

  /** The paths whose downloads stop in the middle. */
  const interrupted = new Set<string>();
  const requests: string[] = [];
  const answering = new Set<ServerResponse>();
  const server = createServer((request, response) => {
    const path = request.url!.replace('/grammar/', '');
    const file = files.get(path);
    requests.push(path);
    // `close` also comes when a connection breaks, so aborted downloads leave the set too.
    answering.add(response.on('close', () => answering.delete(response)));
    // An interrupted path gets half of its file and no end, so its response stays open until the
    // connection closes.
    if (!file) response.writeHead(404).end();
    else if (interrupted.has(path)) response.write(file.subarray(0, file.length / 2));
    else response.end(file);
  });
  // With port 0 the system picks a free port, which `address()` knows only once the server
  // listens.
  await once(server.listen(port, '127.0.0.1'), 'listening');
  return {
    files,
    interrupted,
    requests,
    /** The downloads under way. */
    answering,
    baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}/releases`,
    stop() {
      // `close` alone would wait for interrupted downloads, which never end by themselves.
      server.closeAllConnections();
      server.close();
    },
  };
}
