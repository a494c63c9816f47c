import { eq } from 'drizzle-orm';
import { docToPlainText, richTextToPlainText } from '#shared/documents/index';
import type { LorePassage } from '#shared/records/lore-matches';
import { groupBy } from '../records/collections';
import type { Database } from '../storage/database';
import { loreEntriesTable, notesTable } from '../storage/schema';
import { inSlices } from '../storage/slices';
import type { LoreMatchesModel, StoredLoreMatch } from './lore-matches';
import { readSceneTexts } from './scene-texts';

/** The number of characters shown on each side of a mention. */
const MARGIN = 120;

interface Source {
  /** Undefined for scenes, which the page names by their place in the novel. */
  name?: string | null;
  text: string;
}

/** Reads the mentions of a lore entry with the words around them. */
export class LorePassages {
  constructor(
    private readonly db: Database,
    private readonly matches: LoreMatchesModel,
  ) {}

  /** Sorted by source and position. Mentions in deleted texts are left out. */
  async read(loreEntryId: string): Promise<LorePassage[]> {
    const mentions = this.matches.listAll(loreEntryId).data;
    const bySource = groupBy(mentions, ({ sourceType, sourceId }) => `${sourceType} ${sourceId}`);
    const passages: LorePassage[] = [];
    await inSlices(bySource.values(), (matches) => {
      const source = this.sourceOf(matches[0]!);
      for (const match of matches.toSorted((one, other) => one.startIndex - other.startIndex)) {
        const { id, sourceType, sourceId, sceneId, matchedText } = match;
        const context = source && { sourceName: source.name, ...wordsAround(source.text, match) };
        passages.push({ id, sourceType, sourceId, sceneId, matchedText, ...context });
      }
    });
    return passages;
  }

  private sourceOf({ sourceType, sourceId }: StoredLoreMatch): Source | null {
    if (sourceType === 'manuscript' || sourceType === 'summary') {
      const text = readSceneTexts(this.db, sourceId)?.[sourceType];
      return text ? { text } : null;
    }
    if (sourceType === 'note') {
      const note = this.db.select().from(notesTable).where(eq(notesTable.id, sourceId)).get();
      return note?.content ? { name: note.name, text: docToPlainText(note.content) } : null;
    }
    const { name, description } = loreEntriesTable;
    const entry = this.db
      .select({ name, description })
      .from(loreEntriesTable)
      .where(eq(loreEntriesTable.id, sourceId))
      .get();
    return entry?.description ? { name: entry.name, text: richTextToPlainText(entry.description) } : null;
  }
}

/** The text on each side of a mention, without the outermost words, which may be incomplete. */
function wordsAround(
  text: string,
  { startIndex, endIndex }: { startIndex: number; endIndex: number },
): { before: string; after: string } {
  const before = text.slice(Math.max(0, startIndex - MARGIN), startIndex).replace(/^\S+\s/, '');
  const after = text.slice(endIndex, endIndex + MARGIN).replace(/\s\S+$/, '');
  return { before: before && `...${before}`, after: after && `${after}...` };
}
