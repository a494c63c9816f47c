/*
 * Times listing one novel's history and deleting whole novels in a database with a long stored
 * past. Both use one temporary folder; each start opens it with new handles and services, and
 * `besideNovelCopy` delivers the figures that are spread into the results.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buildStory } from '../src/main/app/story';
import { openDatabase } from '../src/main/storage/database';
import { longNovel } from '../test/support/long-novel';
import { storeLongPast } from '../test/support/long-past';
import type { Measurement } from './measurements';
import { besideNovelCopy } from './novel-copy';

/** Measures a database with thirteen long novels and ten earlier versions of each scene. */
export async function measurePast(): Promise<Measurement[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tamberlyn-bench-'));
  storeLongPast(folder, 10);
  const start = () => {
    const handles = openDatabase(join(folder, 'app.db'));
    return { ...handles, ...buildStory(handles) };
  };
  const listHistory = async ({ undoHistory }: ReturnType<typeof start>) =>
    undoHistory.list({ novelId: longNovel.id });
  try {
    // This start is not measured, so that work which only a first opening does stays out of the
    // figures.
    const first = start();
    await listHistory(first);
    first.sqlite.close();
    const second = start();
    const opening = await besideNovelCopy(1, () => listHistory(second));
    const deleting = await besideNovelCopy(5, (round) => {
      // The id contains the round, so that each round has a novel of its own to remove.
      second.novels.remove(`${round + 2}-${longNovel.id}`);
      return second.novels.finishRemovals();
    });
    second.sqlite.close();
    return [
      {
        name: 'history of the first novel after a start, with ten years of others',
        ...opening,
        limit: 2,
      },
      { name: 'delete a novel with its past: longest hold of the main loop', ...deleting, limit: 2 },
    ];
  } finally {
    rmSync(folder, { recursive: true });
  }
}
