import { readdirSync, readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { type Database, openDatabase } from '../../src/main/storage/database';
import { applyMigrations } from '../../src/main/storage/migrations';
import {
  actsTable,
  chaptersTable,
  loreEntriesTable,
  novelsTable,
  scenesTable,
} from '../../src/main/storage/schema';
import type { DocumentNode, EditorDocument } from '../../src/shared/documents/index';

/** The novel of the benchmarks: 300,000 words in 150 scenes, and 300 lore entries. */
export const longNovel = {
  id: 'long-novel',
  title: 'The Long Weir',
  acts: 3,
  chaptersPerAct: 10,
  scenesPerChapter: 5,
  wordsPerScene: 2000,
  loreEntries: 300,
} as const;

const proseFolder = join(import.meta.dirname, '../../bench/prose');
const paragraphs = readdirSync(proseFolder)
  .filter((file) => file !== 'names.txt')
  .flatMap((file) =>
    readFileSync(join(proseFolder, file), 'utf8')
      .trim()
      .split(/\n{2,}/),
  );

const beginnings = 'Al Bren Cas Dor El Fen Gar Hal Is Jor Kel Lin Mar Nor Os Per Quin Ros Sel Tam'.split(' ');
const endings = 'a beth con dric ena fold gar hilde ion ja ket lan mund nis or'.split(' ');
const nameOf = (entry: number) =>
  `${beginnings[entry % beginnings.length]}${endings[Math.floor(entry / beginnings.length) % endings.length]}`;

/** Writes the text of a scene. Each scene is different, and each paragraph contains the name of a lore entry. */
export function writeLongScene(number: number): EditorDocument {
  const content: DocumentNode[] = [];
  for (let words = 0; words < longNovel.wordsPerScene; ) {
    const at = number * 7 + content.length;
    const prose = `${paragraphs[at % paragraphs.length]} ${nameOf(at % longNovel.loreEntries)} said nothing.`;
    const kept = prose.split(' ').slice(0, longNovel.wordsPerScene - words);
    words += kept.length;
    const id = `00000000-0000-4000-8000-${String(number * 1000 + content.length).padStart(12, '0')}`;
    content.push({
      type: 'paragraph',
      attrs: { id, textAlign: null },
      content: [{ type: 'text', text: kept.join(' ') }],
    });
  }
  return { type: 'doc', content };
}

const at = '2026-01-01T00:00:00.000Z';
const times = { createdAt: at, updatedAt: at };

/** Creates a database with the novel, but without a search index. */
export function storeLongNovel(dataDir: string): void {
  const { db, sqlite } = openDatabase(join(dataDir, 'app.db'));
  applyMigrations(sqlite, resolve(import.meta.dirname, '../../resources/migrations'));
  sqlite.transaction(() => insertLongNovel(db))();
  sqlite.close();
}

/** Inserts the novel. Its ids are numbered through the whole novel: `act-1`, `chapter-1`, `scene-1`, `lore-1`. */
export function insertLongNovel(db: Database): void {
  const novelId = longNovel.id;
  const row = { id: novelId, title: longNovel.title, tense: 'past', language: 'en', ...times };
  db.insert(novelsTable).values(row).run();
  count(longNovel.loreEntries, (entry) => {
    const lore = { id: `lore-${entry}`, name: nameOf(entry - 1), type: 'character', novelId, ...times };
    db.insert(loreEntriesTable).values(lore).run();
  });
  count(longNovel.acts, (position) => {
    const act = { id: `act-${position}`, title: `Part ${position}`, novelId, position, ...times };
    db.insert(actsTable).values(act).run();
    count(longNovel.chaptersPerAct, (place) => insertChapter(db, position, place));
  });
}

function insertChapter(db: Database, act: number, position: number) {
  const chapter = (act - 1) * longNovel.chaptersPerAct + position;
  const id = `chapter-${chapter}`;
  const row = { id, title: `Chapter of ${nameOf(chapter)}`, actId: `act-${act}`, position, ...times };
  db.insert(chaptersTable).values(row).run();
  count(longNovel.scenesPerChapter, (place) => {
    const scene = (chapter - 1) * longNovel.scenesPerChapter + place;
    const content = writeLongScene(scene);
    db.insert(scenesTable)
      .values({ id: `scene-${scene}`, chapterId: id, content, position: place, ...times })
      .run();
  });
}

function count(to: number, each: (number: number) => void) {
  for (let number = 1; number <= to; number += 1) each(number);
}
