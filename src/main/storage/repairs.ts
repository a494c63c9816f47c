import type { Database as Sqlite } from 'better-sqlite3';
import { logger } from './logging';

const log = logger.child('DB');

const TIMESTAMPED_TABLES = [
  'series',
  'acts',
  'chapters',
  'scenes',
  'novels',
  'lore_groups',
  'lore_entries',
  'notes',
  'lore_fields',
  'prompts',
  'prompt_library',
];

/**
 * Repairs rows of older versions and of a killed program; a repair that fails is skipped. Chapters get a missing title
 * only at the first start, since the writer may later remove one on purpose.
 */
export function repairStoredRows(sqlite: Sqlite, isFirstRun: boolean): void {
  attempt('Lore entries aiVisibility backfill', () => addLoreVisibility(sqlite));
  attempt('LLM model override cleanup', () => emptyMissingOverrides(sqlite));
  attempt('Lost chapter replacement', () => replaceLostParents(sqlite));
  attempt('Timestamp normalization', () => normalizeTimestampsAndTitles(sqlite, isFirstRun));
  attempt('Empty chat reply cleanup', () => deleteEmptyReplies(sqlite));
}

function attempt(name: string, repair: () => void): void {
  try {
    repair();
  } catch (error) {
    log.warn(`${name} skipped (non-fatal):`, error);
  }
}

function addLoreVisibility(sqlite: Sqlite): void {
  const columns = sqlite.pragma('table_info(lore_entries)') as { name: string }[];
  if (columns.some((column) => column.name === 'aiVisibility')) return;
  sqlite.exec(`ALTER TABLE lore_entries ADD COLUMN "aiVisibility" text NOT NULL DEFAULT 'visible'`);
}

function emptyMissingOverrides(sqlite: Sqlite): void {
  sqlite.exec(`
    UPDATE llm_provider_model_overrides SET overrides = '{}'
    WHERE overrides IS NULL OR trim(overrides) = '' OR overrides = 'undefined'
  `);
}

/**
 * A copy that was rescued from a damaged file may lack the chapters, acts or novels of scenes that it still has. These
 * get new ones, because no page would show them otherwise. The search index knows the novels of the scenes.
 */
function replaceLostParents(sqlite: Sqlite): void {
  const novelOf = (chapterId: string) =>
    `SELECT novel_id FROM novel_search_documents JOIN scenes ON scenes.id = scene_id WHERE chapter_id = ${chapterId}`;
  sqlite.transaction(() => {
    sqlite.pragma('defer_foreign_keys = ON');
    sqlite.exec(`
      INSERT INTO chapters (id, title, numerate, act_id)
      SELECT DISTINCT chapter_id, '', 1,
        coalesce((SELECT id FROM acts WHERE novel_id IN (${novelOf('lost.chapter_id')})), 'rescued')
      FROM scenes lost WHERE state = 'active' AND chapter_id NOT IN (SELECT id FROM chapters);

      INSERT INTO acts (id, title, numerate, novel_id)
      SELECT act_id, '', 1, coalesce((${novelOf('lost.id')}), 'rescued')
      FROM chapters lost WHERE state = 'active' AND act_id NOT IN (SELECT id FROM acts) GROUP BY act_id;

      INSERT INTO novels (id, title, tense, language)
      SELECT DISTINCT novel_id, 'Rescued Novel', 'past', 'en'
      FROM acts WHERE state = 'active' AND novel_id NOT IN (SELECT id FROM novels);
    `);
  })();
}

function normalizeTimestampsAndTitles(sqlite: Sqlite, isFirstRun: boolean): void {
  sqlite.transaction(() => {
    for (const table of TIMESTAMPED_TABLES) {
      for (const column of ['created_at', 'updated_at']) {
        sqlite.exec(`
          UPDATE ${table} SET ${column} = replace(${column}, ' ', 'T') || 'Z'
          WHERE instr(${column}, 'T') = 0
        `);
      }
    }
    if (!isFirstRun) return;
    // The single chapter of a novel without chapters has no title on purpose.
    sqlite.exec(`
      UPDATE chapters SET title = 'Untitled Chapter'
      WHERE trim(coalesce(title, '')) = '' AND act_id NOT IN (
        SELECT acts.id FROM acts JOIN novels ON novels.id = acts.novel_id
        WHERE novels.structure_mode = 'scenes_only'
      )
    `);
  })();
}

/**
 * Replies are stored when the model is asked. If the program was killed before the first word, the empty one would stand
 * between the question and its retry, which would then be stored as a second question. Older versions also stored the empty
 * answers of models.
 */
function deleteEmptyReplies(sqlite: Sqlite): void {
  sqlite.exec(`
    DELETE FROM chat_messages
    WHERE id IN (
      SELECT (
        SELECT id FROM chat_messages WHERE branch_id = chat_branches.id ORDER BY rowid DESC LIMIT 1
      ) FROM chat_branches
    )
    AND role = 'assistant' AND trim(content, char(9, 10, 13, 32)) = ''
    AND metadata_json ->> 'reasoningText' IS NULL
    AND NOT EXISTS (SELECT 1 FROM chat_tool_invocations WHERE message_id = chat_messages.id)
  `);
}
