import { and, eq } from 'drizzle-orm';
import { parseEditorDocument } from '#shared/documents/index';
import type { ChatToolInvocation } from '#shared/records/chat';
import { Story } from '../prompts/views/story';
import type { Database } from '../storage/database';
import { notesTable } from '../storage/schema';

/** The fields of a result from which the model learns what it has made. `0` and so on are those of a list. */
const NAMING = /^(?:id|name|title|subtitle|label|\d+)$/;

/**
 * Describes earlier calls to the model that made them. The writer may have hidden what they wrote, so their only texts are
 * the ids and names that the model can still see. "…" stands for the others, which it can read again.
 */
export function describeCalls(calls: ChatToolInvocation[], visibleNames: ReadonlySet<unknown>): string[] {
  const withoutText = (value: unknown) => {
    const isText = typeof value === 'string' ? value && !visibleNames.has(value) : parseEditorDocument(value);
    return isText ? '…' : value;
  };
  return calls.map(({ toolName, argsJson, resultJson }) => {
    const parameters = JSON.stringify(argsJson ?? {}, (_, value) => withoutText(value));
    const result = JSON.stringify(resultJson ?? {}, (name, value) =>
      value && (typeof value === 'object' || NAMING.test(name)) ? withoutText(value) : undefined,
    );
    return `${toolName} ${parameters} → ${result}`;
  });
}

/** The ids and names of everything in a novel that models may see. */
export function readVisibleNames(db: Database, novelId: string): ReadonlySet<unknown> {
  const { acts, scenes, lore } = new Story(db, novelId);
  const { id, name } = notesTable;
  const notes = db
    .select({ id, name })
    .from(notesTable)
    .where(and(eq(notesTable.novelId, novelId), eq(notesTable.state, 'active')))
    .all();
  return new Set([
    ...[...acts, ...acts.flatMap(({ chapters }) => chapters)].flatMap(({ id, title }) => [id, title]),
    ...scenes.flatMap(({ id, subtitle }) => [id, subtitle]),
    ...[...notes, ...lore.entries, ...lore.fields].flatMap(({ id, name }) => [id, name]),
    ...lore.fields.flatMap(({ selectOptions }) => selectOptions).flatMap(({ id, label }) => [id, label]),
  ]);
}
