import { eq } from 'drizzle-orm';
import type { EditorDocument } from '#shared/documents/index';
import { proseForAi } from '#shared/kept-from-ai';
import { effectivePov, resolvePointOfViewName, type StoredPointOfView } from '#shared/point-of-view';
import { buildSceneNumbers } from '#shared/scene-labels';
import { inSlices } from '../../slices';
import type { Connection } from '../../storage/database';
import { actsTable, novelsTable, scenesTable } from '../../storage/schema';
import { type Audience, type CodexForAi, readCodexForAi } from '../../story/codex-for-ai';
import { actLevel, siblingOrder, visibleUnder } from '../../story/positions';
import { chaptersOfActs, outlinedScenesOfChapters } from '../../story/structure';
import type { OutlineOptions } from '../xml/index';

type Heading = Readonly<Pick<typeof actsTable.$inferSelect, 'id' | 'title' | 'position' | 'numerate'>>;

export interface StoryAct extends Heading {
  kind: 'act';
  chapters: StoryChapter[];
}

export interface StoryChapter extends Heading {
  kind: 'chapter';
  act: StoryAct;
  scenes: StoryScene[];
}

type SceneRow = ReturnType<typeof outlinedScenesOfChapters>[number];
type Shown = 'id' | 'position' | 'subtitle' | 'summary' | 'pov' | 'includeInContext';

export interface StoryScene extends Readonly<Pick<SceneRow, Shown>> {
  kind: 'scene';
  chapter: StoryChapter;
  /** Counted within its chapter. */
  number: number;
  labels: string[];
  /** The lore entries that the writer has linked to the scene. */
  loreEntryIds: string[];
}

/** A note, or a text of the codex, in place of a scene. */
export interface LoosePage {
  id: string;
  subtitle: string | null;
  prose: string;
}

export type StoryPart = StoryAct | StoryChapter | StoryScene;

/**
 * A novel as one request sees it, read once and shared by everything that the request shows of it. Only the texts
 * wait until they are asked for.
 */
export class Story {
  readonly novel: typeof novelsTable.$inferSelect;
  readonly acts: StoryAct[];
  /** In the order in which they are read. */
  readonly scenes: StoryScene[];
  readonly codex: CodexForAi;
  private readonly proses = new Map<string, string>();

  constructor(
    private readonly connection: Connection,
    novelId: string,
    audience?: Audience,
  ) {
    const novel = connection.select().from(novelsTable).where(eq(novelsTable.id, novelId)).get();
    if (!novel) throw new Error(`Novel with ID ${novelId} not found.`);
    this.novel = novel;
    this.acts = readActs(connection, novelId);
    this.scenes = this.acts.flatMap(({ chapters }) => chapters.flatMap(({ scenes }) => scenes));
    this.codex = readCodexForAi(connection, novelId, audience);
  }

  get showsActs(): boolean {
    return this.novel.structureMode === 'acts_chapters_scenes';
  }

  get showsChapters(): boolean {
    return this.novel.structureMode !== 'scenes_only';
  }

  /** A scene without a point of view of its own is told like the novel. */
  povOf(scene: StoryScene): StoredPointOfView | undefined {
    return effectivePov(scene.pov, this.novel.pov);
  }

  /** Who tells the scene, or else how it is told. */
  tellerOf(scene: StoryScene): string {
    return resolvePointOfViewName(this.povOf(scene), this.codex.entries) ?? '';
  }

  /** How outlines of the novel are written, whatever part of it they tell. */
  get outlineOptions(): OutlineOptions {
    return {
      structureMode: this.novel.structureMode,
      defaultPov: this.novel.pov,
      loreEntries: this.codex.entries,
      includeSceneSubtitleAttr: true,
      includeScenePointOfViewAttr: true,
    };
  }

  /** The scene at which a request is. A loose page becomes one that belongs to no chapter. */
  placeOf(place: { id: string } | LoosePage): StoryScene {
    if (!('prose' in place)) return this.scenes.find(({ id }) => id === place.id)!;
    const { id, subtitle, prose } = place;
    const heading = { id: '', title: '', position: 0, numerate: false };
    const act: StoryAct = { kind: 'act', ...heading, chapters: [] };
    const chapter: StoryChapter = { kind: 'chapter', ...heading, act, scenes: [] };
    const bare = { position: 0, number: 1, summary: null, pov: null, includeInContext: true };
    this.proses.set(id, prose);
    return { kind: 'scene', id, subtitle, chapter, labels: [], loreEntryIds: [], ...bare };
  }

  contentOf({ id }: StoryScene): EditorDocument | null {
    const { content } = scenesTable;
    return (
      this.connection.select({ content }).from(scenesTable).where(eq(scenesTable.id, id)).get()?.content ??
      null
    );
  }

  proseOf(scene: StoryScene): string {
    const known = this.proses.get(scene.id);
    if (known !== undefined) return known;
    const prose = proseForAi(this.contentOf(scene));
    this.proses.set(scene.id, prose);
    return prose;
  }

  /** For whatever reads the texts of many scenes: a long novel holds more than the program may read in one go. */
  async throughScenes<Result>(
    scenes: readonly StoryScene[],
    read: (scene: StoryScene) => Result,
  ): Promise<Result[]> {
    const results: Result[] = [];
    await inSlices(scenes, (scene) => results.push(read(scene)));
    return results;
  }
}

function readActs(connection: Connection, novelId: string): StoryAct[] {
  const rows = connection
    .select()
    .from(actsTable)
    .where(visibleUnder(actLevel, novelId))
    .orderBy(...siblingOrder(actLevel))
    .all();
  const acts = rows.map((row): StoryAct => ({ kind: 'act', ...headingOf(row), chapters: [] }));
  const chapters = chaptersOfActs(
    connection,
    acts.map(({ id }) => id),
    outlinedScenesOfChapters,
  );
  for (const row of chapters) {
    const act = acts.find(({ id }) => id === row.actId)!;
    const chapter: StoryChapter = { kind: 'chapter', ...headingOf(row), act, scenes: [] };
    act.chapters.push(chapter);
    const numbers = buildSceneNumbers(row.scenes);
    chapter.scenes.push(...row.scenes.map((scene) => readScene(scene, chapter, numbers.get(scene.id)!)));
  }
  return acts;
}

const headingOf = ({ id, title, position, numerate }: Heading) => ({ id, title, position, numerate });

function readScene(row: SceneRow, chapter: StoryChapter, number: number): StoryScene {
  const { id, position, subtitle, summary, pov, includeInContext, scenesLabels, scenesToLoreEntries } = row;
  return {
    kind: 'scene',
    ...{ id, position, subtitle, summary, pov, includeInContext, chapter, number },
    labels: scenesLabels.map(({ label }) => label.label),
    loreEntryIds: scenesToLoreEntries.map(({ loreEntryId }) => loreEntryId),
  };
}
