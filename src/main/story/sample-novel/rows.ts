/*
 * Converts a parsed sample bundle into database rows. Keys from the bundle are local names such as
 * runa-halle; idOf turns them into full ids, and as the same key gives the same id, rows can refer
 * to each other without reading anything back. insertAll runs the steps from the novel down to
 * scenes and notes, so that parents exist before the rows that point to them. The class opens no
 * transaction itself: a caller that wants all or nothing must wrap the call.
 */
import type { SQLiteTable } from 'drizzle-orm/sqlite-core';
import { markdownTextToDoc } from '#shared/documents/index';
import type { PointOfView } from '#shared/records/novels';
import { defaultAutoSummarySettings, defaultDialogueLineSettings } from '#shared/records/preferences';
import { defaultSpellcheckSettings } from '#shared/records/textcheck';
import type { Database } from '../../storage/database';
import {
  actsTable,
  chaptersTable,
  labelsTable,
  loreEntriesRelations,
  loreEntriesTable,
  loreEntriesToLoreFields,
  loreFieldSelectOptionsTable,
  loreFieldsTable,
  loreGroupsTable,
  notesTable,
  novelPreferencesTable,
  novelsTable,
  novelsToLabels,
  scenesLabelsTable,
  scenesTable,
  scenesToLoreEntries,
} from '../../storage/schema';
import type { SampleBundle } from './bundle';
import { buildSampleSceneDocument } from './directives';
import type { SampleIds } from './ids';

/** Inserts the rows of a sample novel. */
export class SampleNovelRows {
  private readonly novelId: string;

  constructor(
    private readonly db: Database,
    private readonly bundle: SampleBundle,
    private readonly idOf: SampleIds,
    private readonly promptOf: (libraryPromptId: string) => string,
  ) {
    this.novelId = idOf('novel');
  }

  /** Inserts the tables in an order that keeps references valid. */
  insertAll(): void {
    this.insertNovel();
    this.insertLabels();
    this.insertLoreFields();
    this.insertLore();
    this.insertStructure();
    this.insertScenes();
    this.insert(
      notesTable,
      this.bundle.notes.map(({ id, name = 'Untitled Note', favourite = false, body }) => ({
        ...this.ofNovel,
        id: this.idOf('note', id),
        name,
        favourite,
        content: markdownTextToDoc(body),
      })),
    );
  }

  /**
   * The novel row goes in first because the other records carry its id. The character in pov is a
   * lore entry that is inserted only later, so just its id is computed here.
   */
  private insertNovel(): void {
    const { title, author, tense = 'past', language = 'en-US', structureMode, pov } = this.bundle.novel;
    const novel = { title, author, tense, language, structureMode, pov: this.povOf(pov) };
    this.insert(novelsTable, [{ ...novel, id: this.novelId }]);
    this.insert(novelPreferencesTable, [
      {
        ...this.ofNovel,
        rememberViewPosition: true,
        outlineSidebarOpen: true,
        autoSummarySettings: JSON.stringify(defaultAutoSummarySettings),
        spellcheckSettings: JSON.stringify(defaultSpellcheckSettings(['en-US'])),
        dialogueLineSettings: JSON.stringify(defaultDialogueLineSettings),
      },
    ]);
  }

  /** Labels stay when their novel is deleted. Those of an earlier import are therefore updated. */
  private insertLabels(): void {
    for (const { id, label, color = null, position = 0 } of this.bundle.labels.labels ?? []) {
      const fields = { label, color, position };
      // The id is the same in each import, so a label left from before meets a conflict. The
      // update resets label, color and position to the values of the bundle, which also undoes a
      // renaming by the writer.
      this.db
        .insert(labelsTable)
        .values({ ...fields, id: this.idOf('label', id) })
        .onConflictDoUpdate({ target: labelsTable.id, set: fields })
        .run();
    }
    const { novelLabels = [] } = this.bundle.novel;
    const links = novelLabels.map((label) => ({ novelId: this.novelId, labelId: this.idOf('label', label) }));
    this.insert(novelsToLabels, links);
  }

  private insertLoreFields(): void {
    const { fields = [] } = this.bundle.loreFields;
    this.insert(
      loreFieldsTable,
      fields.map(({ id, name, type, aiContext = 'always', showInList = false, collects = [] }) => ({
        ...this.ofNovel,
        id: this.idOf('lore_field', id),
        name,
        type,
        aiContext,
        showInList,
        collects,
      })),
    );
    // The id of an option contains the id of its field, so two fields may both have an option with
    // the same key. For story-role and ally it ends in lore_field_option__story-role__ally.
    this.insert(
      loreFieldSelectOptionsTable,
      fields.flatMap(({ id: field, options = [] }) =>
        options.map(({ id, label, color, position }, index) => ({
          id: this.idOf('lore_field_option', field, id),
          label,
          color,
          position: position ?? index,
          loreFieldId: this.idOf('lore_field', field),
        })),
      ),
    );
  }

  private insertLore(): void {
    const { novel, lore } = this.bundle;
    const entryId = (key: string) => this.idOf('lore', key);
    this.insert(
      loreGroupsTable,
      novel.loreGroups?.map(({ id, name, color, tags }) => {
        return { ...this.ofNovel, id: this.idOf('lore_group', id), name, color, tags };
      }),
    );
    // All entries are inserted before field values and relations. An entry may therefore be
    // related to one that comes later in the bundle.
    this.insert(
      loreEntriesTable,
      lore.map((entry) => ({
        ...this.ofNovel,
        id: entryId(entry.id),
        name: entry.name ?? 'Untitled Entry',
        type: entry.type,
        color: entry.color,
        notes: entry.notes,
        description: serializeRichMarkdown(entry.body),
        aiVisibility: entry.tracking,
        promptInclusions: entry.promptInclusions,
        aliases: entry.aliases,
        tags: entry.tags,
      })),
    );
    // A value is either text or a selection. Markdown wins if it is present, even as an empty
    // string; otherwise the selected keys become option ids, built from the same field and option
    // keys as in insertLoreFields. With neither, an empty selection is stored.
    this.insert(
      loreEntriesToLoreFields,
      lore.flatMap(({ id, details = {} }) =>
        Object.entries(details).map(([field, { markdown, select = [] }]) => ({
          id: this.idOf('lore_field_value', id, field),
          loreEntryId: entryId(id),
          loreFieldId: this.idOf('lore_field', field),
          content:
            markdown === undefined
              ? { select: { values: select.map((option) => this.idOf('lore_field_option', field, option)) } }
              : { textarea: { contents: serializeRichMarkdown(markdown) } },
        })),
      ),
    );
    // Each relation is stored from the entry that lists it. The opposite direction gets a row only
    // if the other entry lists it too.
    this.insert(
      loreEntriesRelations,
      lore.flatMap(({ id, relations = [] }) =>
        relations.map((related) => ({
          loreEntryId: entryId(id),
          relatedId: entryId(related),
          relatedType: 'lore_entry' as const,
        })),
      ),
    );
  }

  /**
   * Acts come before chapters, since a chapter refers to its act and reaches the novel only
   * through it.
   */
  private insertStructure(): void {
    const { acts, chapters } = this.bundle.novel;
    this.insert(
      actsTable,
      acts?.map(({ id, title, numerate = true, position }) => {
        return { ...this.ofNovel, id: this.idOf('act', id), title, numerate, position };
      }),
    );
    this.insert(
      chaptersTable,
      chapters?.map(({ id, title, numerate = true, position, actId }) => ({
        id: this.idOf('chapter', id),
        title,
        numerate,
        position,
        actId: this.idOf('act', actId),
      })),
    );
  }

  private insertScenes(): void {
    const { scenes, labels } = this.bundle;
    const sceneId = (key: string) => this.idOf('scene', key);
    this.insert(
      scenesTable,
      scenes.map(({ id, subtitle, summary, position, includeInContext = true, chapterId, pov, blocks }) => ({
        id: sceneId(id),
        subtitle,
        summary,
        content: buildSampleSceneDocument(blocks, this.promptOf, (beat) => this.idOf('beat', beat)),
        position,
        includeInContext,
        chapterId: this.idOf('chapter', chapterId),
        pov: this.povOf(pov),
      })),
    );
    // Labels of a scene come from its own front matter and from the label file, where they are
    // listed under the scene's local id. The set merges both, so a label named twice gives one
    // link.
    this.insert(
      scenesLabelsTable,
      scenes.flatMap(({ id, labels: sceneLabels = [] }) =>
        [...new Set([...sceneLabels, ...(labels.sceneLabels?.[id] ?? [])])].map((label) => {
          return { sceneId: sceneId(id), labelId: this.idOf('label', label) };
        }),
      ),
    );
    this.insert(
      scenesToLoreEntries,
      scenes.flatMap(({ id, linkedLore = [] }) =>
        linkedLore.map((entry) => ({ sceneId: sceneId(id), loreEntryId: this.idOf('lore', entry) })),
      ),
    );
  }

  /**
   * Spread into the rows of tables that belong directly to the novel.
   */
  private get ofNovel() {
    return { novelId: this.novelId };
  }

  /**
   * Replaces the local key of the character with its full lore id, for the novel and for scenes
   * alike. No point of view gives null; one without a character keeps its type and gets a null
   * characterId.
   */
  private povOf(pov: PointOfView | undefined): PointOfView | null {
    if (!pov) return null;
    return { type: pov.type, characterId: pov.characterId ? this.idOf('lore', pov.characterId) : null };
  }

  /**
   * Lists in the bundle are optional and may be empty. Drizzle throws on values with an empty
   * array, so such a table is skipped.
   */
  private insert<Table extends SQLiteTable>(table: Table, rows: Table['$inferInsert'][] = []): void {
    if (rows.length) this.db.insert(table).values(rows).run();
  }
}

/**
 * Returns the document as JSON text, for lore descriptions and text fields. Notes and scenes pass
 * the document object to the table instead.
 */
function serializeRichMarkdown(markdown: string): string {
  return JSON.stringify(markdownTextToDoc(markdown));
}
