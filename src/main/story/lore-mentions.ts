import { setImmediate as nextTurn } from 'node:timers/promises';
import { and, eq, inArray, like, sql } from 'drizzle-orm';
import { plainCharacters } from '#shared/apostrophes';
import { docToPlainText, richTextToPlainText } from '#shared/documents/index';
import {
  buildLoreMentionMatcher,
  findLoreMentions,
  findMentions,
  type LoreMention,
  type LoreMentionMatcher,
  type NamedEntry,
  namesOf,
} from '#shared/lore-mentions';
import { LoreMentionSyncInput } from '#shared/records/lore';
import type { Database } from '../storage/database';
import { logger } from '../storage/logging';
import { loreEntriesTable, loreMatchesTable, notesTable, unfinishedSearchesTable } from '../storage/schema';
import { writeInSlices } from '../storage/slices';
import { SourceMatches } from './lore-matches';
import { type LoreOwner, loreFilterFor, matchesLoreFilter, novelsWithLoreOf } from './lore-owners';
import { readSceneTexts } from './scene-texts';
import { sceneIdsOfNovel } from './structure';

const log = logger.child('LORE_MENTION_SERVICE');

/** The names of a novel's lore entries. They are valid while `state` equals that of `lore_names`. */
interface KnownNames {
  state: number;
  entries: NamedEntry[];
  matcher: LoreMentionMatcher;
  /** The entries by the first word of their names. A text without this word cannot mention them. */
  entriesByWord: Map<string, NamedEntry[]>;
}

const wordsOf = (text: string): string[] => plainCharacters(text.toLowerCase()).match(/\p{L}+/gu) ?? [];

/** Entries with a name without letters are also listed under an empty word. */
function groupByFirstWord(entries: NamedEntry[]): Map<string, NamedEntry[]> {
  const groups = new Map<string, NamedEntry[]>();
  for (const entry of entries) {
    for (const name of namesOf(entry)) {
      const word = wordsOf(name)[0] ?? '';
      const group = groups.get(word);
      if (group) group.push(entry);
      else groups.set(word, [entry]);
    }
  }
  return groups;
}

/** Finds and stores the mentions of lore entries in all texts of a novel. */
export class LoreMentionService {
  private readonly knownNames = new Map<string, KnownNames>();
  /** The state of the lore names at the last scan of each novel. */
  private readonly scannedStates = new Map<string, number>();
  private readonly awaitedScans = new Map<string, Promise<void>>();
  private lastScan: Promise<void> = Promise.resolve();
  /** The owners of renamed lore entries whose texts still have to be searched. */
  private readonly renamed: LoreOwner[] = [];
  /** Set from a change of names until the search for them begins. */
  private scheduledSearch: Promise<void> | undefined;

  private readonly matches: SourceMatches;

  constructor(private readonly db: Database) {
    this.matches = new SourceMatches(db);
    watchNames(db, (owner) => this.searchFor(owner));
  }

  sync(input: LoreMentionSyncInput, leftOutEntryId?: string): void {
    const { novelId, text, ...source } = LoreMentionSyncInput.parse(input);
    this.matches.replace(source, this.find(novelId, text ?? '', leftOutEntryId));
  }

  /** `texts` are read from the database by default. */
  syncForScene(sceneId: string, texts = readSceneTexts(this.db, sceneId)): void {
    log.info(`Syncing mentions for scene ${sceneId}`);
    if (!texts) return;
    const source = { sourceId: sceneId, sceneId, novelId: texts.novelId };
    this.sync({ ...source, sourceType: 'manuscript', text: texts.manuscript });
    this.sync({ ...source, sourceType: 'summary', text: texts.summary });
  }

  /** Searches the description of an entry for other entries. */
  syncForLoreEntry(entryId: string): void {
    log.info(`Syncing mentions for lore entry ${entryId}`);
    const entry = this.db
      .select({ novelId: loreEntriesTable.novelId, description: loreEntriesTable.description })
      .from(loreEntriesTable)
      .where(eq(loreEntriesTable.id, entryId))
      .get();
    if (!entry?.novelId) return;
    const text = richTextToPlainText(entry.description);
    const source = { sourceType: 'lore_description', sourceId: entryId, novelId: entry.novelId } as const;
    this.sync({ ...source, text }, entryId);
  }

  syncForNote(noteId: string): void {
    log.info(`Syncing mentions for note ${noteId}`);
    const note = this.db
      .select({ novelId: notesTable.novelId, content: notesTable.content })
      .from(notesTable)
      .where(and(eq(notesTable.id, noteId), eq(notesTable.state, 'active')))
      .get();
    if (!note?.novelId) return;
    const text = docToPlainText(note.content);
    this.sync({ sourceType: 'note', sourceId: noteId, novelId: note.novelId, text });
  }

  removeMentionsForSource(sourceId: string): void {
    this.db.delete(loreMatchesTable).where(eq(loreMatchesTable.sourceId, sourceId)).run();
  }

  /** Resolves when all texts have been searched for recently changed names. */
  whenMentionsUpdated(): Promise<void> {
    return this.scheduledSearch ?? this.lastScan;
  }

  private searchFor(owner: LoreOwner): void {
    this.renamed.push(owner);
    if (this.scheduledSearch) return;
    this.scheduledSearch = this.searchNovels();
    this.scheduledSearch.catch((error) => log.warn('Could not search for changed lore names', { error }));
  }

  private async searchNovels(): Promise<void> {
    await nextTurn();
    this.scheduledSearch = undefined;
    const novels = this.renamed.splice(0).flatMap((owner) => novelsWithLoreOf(this.db, owner));
    await Promise.all([...new Set(novels)].map((novelId) => this.rescanNovel(novelId)));
  }

  /**
   * Searches all texts of a novel again if names have changed. It starts in a later turn, and calls until then share
   * the same scan. Other requests are answered in between.
   */
  rescanNovel(novelId: string): Promise<void> {
    const awaitedScan = this.awaitedScans.get(novelId);
    if (awaitedScan) return awaitedScan;
    const scan = this.lastScan.then(async () => {
      await nextTurn();
      this.awaitedScans.delete(novelId);
      await this.scanNovel(novelId);
    });
    this.awaitedScans.set(novelId, scan);
    // The caller gets the error of a failed scan. The next scan starts all the same.
    this.lastScan = scan.catch(() => {});
    return scan;
  }

  private async scanNovel(novelId: string): Promise<void> {
    const { state } = this.readNames(novelId);
    if (this.scannedStates.get(novelId) === state) return;
    const { novelId: novel, cause } = unfinishedSearchesTable;
    const ofNames = and(eq(novel, novelId), like(cause, 'names %'));
    const causes = this.db.select({ cause }).from(unfinishedSearchesTable).where(ofNames).all();
    log.info(`Rescanning entire novel ${novelId} for mentions.`);
    await writeInSlices(this.db, this.textsOf(novelId), (sync) => sync());
    this.scannedStates.set(novelId, state);
    // Names may have changed during the scan. Their causes stay, since the texts must be searched for them again.
    const searched = causes.map((row) => row.cause);
    this.db
      .delete(unfinishedSearchesTable)
      .where(and(eq(novel, novelId), inArray(cause, searched)))
      .run();
    log.info(`Finished rescanning novel ${novelId}.`);
  }

  private textsOf(novelId: string): (() => void)[] {
    const idsOf = (table: typeof loreEntriesTable | typeof notesTable) =>
      this.db.select({ id: table.id }).from(table).where(eq(table.novelId, novelId)).all();
    return [
      ...sceneIdsOfNovel(this.db, novelId).map((id) => () => this.syncForScene(id)),
      ...idsOf(loreEntriesTable).map((entry) => () => this.syncForLoreEntry(entry.id)),
      ...idsOf(notesTable).map((note) => () => this.syncForNote(note.id)),
    ];
  }

  private find(novelId: string, text: string, leftOutEntryId?: string): LoreMention[] {
    if (!text) return [];
    const { entries, matcher, entriesByWord } = this.readNames(novelId);
    const leftOutEntry = entries.find(({ id }) => id === leftOutEntryId);
    if (!leftOutEntry) return findMentions(text, matcher);
    // Leaving out an entry needs a new matcher. To keep it small, it gets only entries whose first word is in the text.
    const possible = new Set(['', ...wordsOf(text)].flatMap((word) => entriesByWord.get(word) ?? []));
    return findLoreMentions(
      text,
      entries.filter((entry) => entry !== leftOutEntry && possible.has(entry)),
    );
  }

  private readNames(novelId: string): KnownNames {
    const state = this.db.$client.prepare('select state from lore_names').pluck().get() as number;
    const cached = this.knownNames.get(novelId);
    if (cached?.state === state) return cached;
    const entries = this.db
      .select({
        id: loreEntriesTable.id,
        name: loreEntriesTable.name,
        aliases: loreEntriesTable.aliases,
        aiVisibility: loreEntriesTable.aiVisibility,
        state: loreEntriesTable.state,
      })
      .from(loreEntriesTable)
      .where(matchesLoreFilter(loreEntriesTable, loreFilterFor(this.db, novelId)))
      .orderBy(loreEntriesTable.createdAt, sql`rowid`)
      .all()
      .map((entry) => ({ ...entry, name: entry.name ?? undefined }));
    const names = {
      state,
      entries,
      matcher: buildLoreMentionMatcher(entries),
      entriesByWord: groupByFirstWord(entries),
    };
    this.knownNames.set(novelId, names);
    return names;
  }
}

const differs = (column: string) => `old.${column} is not new.${column}`;

/**
 * Reports changes of lore names through triggers. Each change gives `lore_names` a new state, which a rollback also
 * resets.
 */
function watchNames(db: Database, onChange: (owner: LoreOwner) => void): void {
  db.run(sql`create temp table if not exists lore_names as select random() as state`);
  db.$client.function('report_lore_names', (novelId, seriesId) => {
    onChange({ novelId, seriesId } as LoreOwner);
    return null;
  });
  const watched = ['name', 'aliases', '"aiVisibility"', 'state', 'novel_id', 'series_id'];
  // The search runs later. If the program ends before, this row makes the next start repeat it.
  const noteSearches = (users: string) =>
    `insert into unfinished_searches
      select id, 'names ' || lore_names.state from novels, lore_names where ${users}`;
  const ofEntry = (row: string) =>
    `${noteSearches(`id = ${row}.novel_id or series_id = ${row}.series_id`)};
      select report_lore_names(${row}.novel_id, ${row}.series_id)`;
  const changes = {
    added: ['insert on main.lore_entries', ofEntry('new')],
    removed: ['delete on main.lore_entries', ofEntry('old')],
    // The old and the new owner may be the same novel. The second state keeps their rows apart.
    renamed: [
      `update on main.lore_entries when ${watched.map(differs).join(' or ')}`,
      `${ofEntry('old')}; update lore_names set state = random(); ${ofEntry('new')}`,
    ],
    joined: [
      `update on main.novels when ${differs('series_id')}`,
      `${noteSearches('id = new.id')}; select report_lore_names(new.id, null)`,
    ],
  };
  for (const [name, [change, tell]] of Object.entries(changes)) {
    const trigger = `create temp trigger if not exists lore_names_${name} after ${change}`;
    db.run(sql.raw(`${trigger} begin update lore_names set state = random(); ${tell}; end`));
  }
}
