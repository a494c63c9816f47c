/*
 * Lets the chat model find notes and then read them. The search returns ids, names and where the
 * query matched; the fetch takes ids and returns the content as text. Both see only active notes
 * of the call's novel and read content through proseForAi. The fetch also remembers the stored
 * content of each note it returns.
 */
import { and, desc, eq, inArray } from 'drizzle-orm';
import { z } from 'zod';
import { proseForAi } from '#shared/kept-from-ai';
import { foldText } from '#shared/text-occurrences';
import { notesTable } from '../../../storage/schema';
import { inSlices } from '../../../storage/slices';
import { readingTool, type ToolCall } from '../tool';

const activeNotes = ({ novelId }: ToolCall) =>
  and(eq(notesTable.novelId, novelId), eq(notesTable.state, 'active'));

/** Lists the notes that contain the query, then the others, each with the latest first. */
export const searchNotes = readingTool({
  name: 'search_notes',
  description:
    'List notes for the active novel. If query is provided, annotate whether title/content matched. Returns note ids and titles without note content.',
  input: z.object({
    query: z.string().default(''),
    scope: z.enum(['title', 'content', 'both']).default('both'),
    limit: z.int().min(1).max(50).default(20),
  }),
  async run({ query, scope, limit }, call) {
    const foldedQuery = foldText(query.trim());
    // Takes a function, so the prose of a note is only extracted when the scope and the query need
    // it. The test for an empty query matters because each string includes '', which would mark
    // every note as a match.
    const matchesIn = (part: 'title' | 'content', read: () => string) =>
      foldedQuery !== '' && [part, 'both'].includes(scope) && foldText(read()).includes(foldedQuery);
    // There is no limit in the query: an older note that matches must still be able to come before
    // newer ones that do not.
    const notes = call.db
      .select()
      .from(notesTable)
      .where(activeNotes(call))
      .orderBy(desc(notesTable.updatedAt))
      .all();
    // Filled in the order of the rows, so both lists stay sorted by latest change.
    const found: object[] = [];
    const others: object[] = [];
    await inSlices(notes, ({ id, name, content }) => {
      const inTitle = matchesIn('title', () => name ?? '');
      const inContent = matchesIn('content', () => proseForAi(content));
      const matchScope = inTitle ? (inContent ? 'both' : 'title') : inContent ? 'content' : 'none';
      (matchScope === 'none' ? others : found).push({ id, name, matchScope });
    });
    // With a limit of 20, 3 matches and 40 others, the result is the 3 matches and the 17 latest
    // others.
    return { matches: [...found, ...others].slice(0, limit) };
  },
});

export const getNotes = readingTool({
  name: 'get_notes',
  description: 'Retrieve notes by id with full content as Markdown.',
  input: z.object({ ids: z.array(z.string()).min(1).max(50) }),
  run({ ids }, call) {
    const rows = call.db
      .select()
      .from(notesTable)
      .where(and(activeNotes(call), inArray(notesTable.id, ids)))
      .all();
    // Remembers the stored document, before it is replaced by text on the next line.
    for (const { id, content } of rows) call.knownTexts.remember(id, content);
    const notes = new Map(rows.map((note) => [note.id, { ...note, content: noteText(note.content) }]));
    // Rows come back in the database's order, so the ids drive the result. Repeated ids repeat the
    // note, and ids without a row add nothing.
    return { notes: ids.flatMap((id) => notes.get(id) ?? []) };
  },
});

/**
 * Trims each block, drops empty ones and leaves one blank line between the rest: 'A\n\n\n\n B '
 * becomes 'A\n\nB'.
 */
function noteText(content: unknown): string {
  const parts = proseForAi(content).split(/\n{2,}/);
  return parts
    .map((part) => part.trim())
    .filter((part) => part !== '')
    .join('\n\n');
}
