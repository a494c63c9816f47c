import { eq } from 'drizzle-orm';
import type { EditorDocument } from '#shared/documents/index';
import { proseForAi } from '#shared/kept-from-ai';
import { effectivePov, resolvePointOfViewName, type StoredPointOfView } from '#shared/point-of-view';
import { buildSceneNumbers } from '#shared/scene-labels';
import type { Database } from '../../storage/database';
import { type actsTable, novelsTable, scenesTable } from '../../storage/schema';
import { inSlices } from '../../storage/slices';
import { type Audience, type LoreForAi, readLoreForAi } from '../../story/lore-for-ai';
import { actsOfNovel, chaptersOfActs, outlinedScenesOfChapters } from '../../story/structure';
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
  /** The scene's number within its chapter. */
  number: number;
  labels: string[];
  /** The lore entries that the writer has linked to the scene. */
  loreEntryIds: string[];
}

/** A note or a lore text that takes the place of the scene in a request. */
export interface StandaloneText {
  id: string;
  subtitle: string | null;
  prose: string;
}

export type StoryPart = StoryAct | StoryChapter | StoryScene;

/**
 * The novel for one request. Everything but the scenes' texts is read at once; texts are read when a template needs
 * them.
 */
export class Story {
  readonly novel: typeof novelsTable.$inferSelect;
  readonly acts: StoryAct[];
  /** All scenes in reading order. */
  readonly scenes: StoryScene[];
  readonly lore: LoreForAi;
  private readonly proses = new Map<string, string>();

  constructor(
    private readonly db: Database,
    novelId: string,
    audience?: Audience,
  ) {
    const novel = this.db.select().from(novelsTable).where(eq(novelsTable.id, novelId)).get();
    if (!novel) throw new Error(`Novel with ID ${novelId} not found.`);
    this.novel = novel;
    this.acts = readActs(this.db, novelId);
    this.scenes = this.acts.flatMap(({ chapters }) => chapters.flatMap(({ scenes }) => scenes));
    this.lore = readLoreForAi(this.db, novelId, audience);
  }

  get showsActs(): boolean {
    return this.novel.structureMode === 'acts_chapters_scenes';
  }

  get showsChapters(): boolean {
    return this.novel.structureMode !== 'scenes_only';
  }

  /** The scene's own point of view, or the novel's. */
  povOf(scene: StoryScene): StoredPointOfView | undefined {
    return effectivePov(scene.pov, this.novel.pov);
  }

  /** The name of the point-of-view character, or the kind of narration when there is none. */
  povNameOf(scene: StoryScene): string {
    return resolvePointOfViewName(this.povOf(scene), this.lore.entries) ?? '';
  }

  /** Options that all outlines of the novel share. */
  get outlineOptions(): OutlineOptions {
    return {
      structureMode: this.novel.structureMode,
      defaultPov: this.novel.pov,
      loreEntries: this.lore.entries,
      includeSceneSubtitleAttr: true,
      includeScenePointOfViewAttr: true,
    };
  }

  /** The scene of a request. A note or lore text becomes a scene without a chapter. */
  sceneOf(scene: { id: string } | StandaloneText): StoryScene {
    if (!('prose' in scene)) return this.scenes.find(({ id }) => id === scene.id)!;
    const { id, subtitle, prose } = scene;
    const heading = { id: '', title: '', position: 0, numerate: false };
    const act: StoryAct = { kind: 'act', ...heading, chapters: [] };
    const chapter: StoryChapter = { kind: 'chapter', ...heading, act, scenes: [] };
    const defaults = { position: 0, number: 1, summary: null, pov: null, includeInContext: true };
    this.proses.set(id, prose);
    return { kind: 'scene', id, subtitle, chapter, labels: [], loreEntryIds: [], ...defaults };
  }

  contentOf({ id }: StoryScene): EditorDocument | null {
    const { content } = scenesTable;
    return this.db.select({ content }).from(scenesTable).where(eq(scenesTable.id, id)).get()?.content ?? null;
  }

  proseOf(scene: StoryScene): string {
    const cached = this.proses.get(scene.id);
    if (cached !== undefined) return cached;
    const prose = proseForAi(this.contentOf(scene));
    this.proses.set(scene.id, prose);
    return prose;
  }

  /** Reads many scenes in slices, so that a long novel does not block the program. */
  async mapScenes<Result>(
    scenes: readonly StoryScene[],
    read: (scene: StoryScene) => Result,
  ): Promise<Result[]> {
    const results: Result[] = [];
    await inSlices(scenes, (scene) => results.push(read(scene)));
    return results;
  }
}

function readActs(db: Database, novelId: string): StoryAct[] {
  const acts = actsOfNovel(db, novelId).map(
    (row): StoryAct => ({ kind: 'act', ...headingOf(row), chapters: [] }),
  );
  const chapters = chaptersOfActs(
    db,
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
