/*
 * Creates and removes the links from scenes to labels and to lore entries. Both kinds share one
 * abstract model; a LinkKind object supplies the table, the column, the schema and the names for
 * the undo history. Each change writes the link and its undo record in one transaction, so neither
 * exists without the other. A link is identified by its pair of ids, joined with a colon.
 */
import { and, eq } from 'drizzle-orm';
import type { MutationOptions } from '#shared/records/common';
import { SceneLabelLink, SceneLoreLink } from '#shared/records/structure';
import type { Database } from '../storage/database';
import { labelsTable, loreEntriesTable, scenesLabelsTable, scenesToLoreEntries } from '../storage/schema';
import { sceneLevel } from './positions';
import { novelIdOf } from './structure';
import { recordChange } from './undo/record-change';
import type { UndoHistoryModel } from './undo/undo-log';

type Stored<Link> = Link & { id: string };

/** The differences between links to labels and links to lore entries. */
interface LinkKind<Link> {
  /**
   * Checks a row or an input with the schema of this link and throws if it does not fit.
   */
  read(row: unknown): Link;
  table: typeof scenesLabelsTable | typeof scenesToLoreEntries;
  /** The field and the column with the id of the linked record. */
  field: 'labelId' | 'loreEntryId';
  column: typeof scenesLabelsTable.labelId | typeof scenesToLoreEntries.loreEntryId;
  actions: {
    assign: 'scene.label.assign' | 'scene.lore.assign';
    remove: 'scene.label.remove' | 'scene.lore.remove';
  };
  /** The linked record for the undo history, with its current name. */
  describe(db: Database, id: string): object;
  invalidId: string;
}

/** The labels or lore entries that the writer has linked to scenes. Links of a deleted scene are hidden with it. */
abstract class SceneLinksModel<Link extends { sceneId: string; state?: string }> {
  constructor(
    private readonly db: Database,
    private readonly kind: LinkKind<Link>,
    private readonly undoLog: UndoHistoryModel,
  ) {}

  /** Returns the link with the id `sceneId:otherId`, which `remove` expects. */
  create(input: Link, options: MutationOptions = {}): Stored<Link> {
    const link = this.kind.read(input);
    const otherId = link[this.kind.field as keyof Link] as string;
    const id = `${link.sceneId}:${otherId}`;
    return this.db.transaction(() => {
      const stored = this.find(link.sceneId, otherId);
      // An active link is returned as it is: nothing is written, and the undo history gets no
      // entry for a change that did not happen. A hidden one goes on to write.
      if (stored?.state === 'active') return { ...this.kind.read(stored), id };
      const row = this.write(link, otherId);
      recordChange(this.undoLog, options, {
        entityType: 'scene',
        entityId: link.sceneId,
        novelId: novelIdOf(this.db, sceneLevel, link.sceneId),
        actionType: this.kind.actions.assign,
        after: this.kind.describe(this.db, otherId),
      });
      return { ...this.kind.read(row), id };
    });
  }

  remove(id: string, options: MutationOptions = {}): Stored<Link> | null {
    // Reverses the id built in create: s1:l1 gives scene s1 and label l1. Neither id may contain a
    // colon, and an empty half throws before the database is touched.
    const [sceneId, otherId] = id.split(':');
    if (!sceneId || !otherId) throw new Error(this.kind.invalidId);
    return this.db.transaction(() => {
      // Read before the deletion, because the result is made from this row. A pair without a link
      // gives null and no undo record; a hidden link is deleted like an active one.
      const stored = this.find(sceneId, otherId);
      if (!stored) return null;
      this.db.delete(this.kind.table).where(this.pair(sceneId, otherId)).run();
      recordChange(this.undoLog, options, {
        entityType: 'scene',
        entityId: sceneId,
        novelId: novelIdOf(this.db, sceneLevel, sceneId),
        actionType: this.kind.actions.remove,
        before: this.kind.describe(this.db, otherId),
      });
      return { ...this.kind.read(stored), id };
    });
  }

  /** Adds the link, or shows it again if it was hidden. */
  private write({ sceneId, state }: Link, otherId: string) {
    // The state of the input counts only for a new row; an existing one always becomes active. The
    // conflict target needs a unique index on the scene and the linked id. The cast is there
    // because the type of the computed field name is too wide for Drizzle.
    const { table, field, column } = this.kind;
    return this.db
      .insert(table)
      .values({ sceneId, [field]: otherId, state } as never)
      .onConflictDoUpdate({ target: [table.sceneId, column], set: { state: 'active' } })
      .returning()
      .get();
  }

  private find(sceneId: string, otherId: string) {
    return this.db.select().from(this.kind.table).where(this.pair(sceneId, otherId)).get();
  }

  private pair(sceneId: string, otherId: string) {
    return and(eq(this.kind.table.sceneId, sceneId), eq(this.kind.column, otherId));
  }
}

export class ScenesToLabelsModel extends SceneLinksModel<SceneLabelLink> {
  constructor(db: Database, undoLog: UndoHistoryModel) {
    // labelLinks is declared further down as a const. That works because the constructor reads it
    // only when a model is created, after the module has been evaluated.
    super(db, labelLinks, undoLog);
  }
}

export class ScenesToLoreEntriesModel extends SceneLinksModel<SceneLoreLink> {
  constructor(db: Database, undoLog: UndoHistoryModel) {
    super(db, loreLinks, undoLog);
  }
}

const labelLinks: LinkKind<SceneLabelLink> = {
  read: (row) => SceneLabelLink.parse(row),
  table: scenesLabelsTable,
  field: 'labelId',
  column: scenesLabelsTable.labelId,
  actions: { assign: 'scene.label.assign', remove: 'scene.label.remove' },
  // Stores the name next to the id, so the undo record keeps the label's text as it was at the
  // time of the change. A missing label gives null instead of an error.
  describe(db, labelId) {
    const label = db.select().from(labelsTable).where(eq(labelsTable.id, labelId)).get();
    return { labelId, label: label?.label ?? null };
  },
  invalidId: 'Invalid composite ID for scene-to-label deletion.',
};

const loreLinks: LinkKind<SceneLoreLink> = {
  read: (row) => SceneLoreLink.parse(row),
  table: scenesToLoreEntries,
  field: 'loreEntryId',
  column: scenesToLoreEntries.loreEntryId,
  actions: { assign: 'scene.lore.assign', remove: 'scene.lore.remove' },
  describe(db, loreEntryId) {
    // Selects just the name, as the undo record needs no other column of the entry.
    const entry = db
      .select({ name: loreEntriesTable.name })
      .from(loreEntriesTable)
      .where(eq(loreEntriesTable.id, loreEntryId))
      .get();
    return { loreEntryId, loreEntryName: entry?.name ?? null };
  },
  invalidId: 'Invalid composite ID for scene-to-lore-entry deletion.',
};
