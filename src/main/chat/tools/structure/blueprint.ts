/*
 * Turns an outline of acts, chapters or scenes into records of the active novel, either added to
 * what is there or in place of it. After the confirmations the tool switches the mode, removes the
 * old acts if asked, and passes the outline to `createOutline`. The outline may start at any
 * level: `actsOf`, `chaptersOf` and `scenesOf` reshape it to the level that the mode needs, by
 * wrapping or flattening. The ids collected in `Created` become the counts in the answer.
 */
import { z } from 'zod';
import type { MutationOptions } from '#shared/records/common';
import { StructureMode } from '#shared/records/novels';
import { offeredAs } from '../offered-schema';
import { type EditingCall, editingTool, requireConfirmation } from '../tool';
import { getActiveStructureMode, listActiveActs, listActiveChapters } from './novel';
import { readSceneDetails, resolveSceneContentInput, sceneFields } from './scene-fields';

const heading = { title: z.string().nullish(), numerate: z.boolean().default(true) };

/** Models often pass the subtitle of a scene as `title`. */
const SceneBlueprint = z
  .object({ ...sceneFields, title: z.string().nullish() })
  .transform(({ title, ...scene }) => ({ ...scene, subtitle: scene.subtitle ?? title }));
/**
 * The lists default to empty, so `{}` is a valid chapter or act and creates one without content.
 */
const ChapterBlueprint = z.object({ ...heading, scenes: z.array(SceneBlueprint).default([]) });
const ActBlueprint = z.object({ ...heading, chapters: z.array(ChapterBlueprint).default([]) });

type SceneBlueprint = z.output<typeof SceneBlueprint>;
type ChapterBlueprint = z.output<typeof ChapterBlueprint>;
type ActBlueprint = z.output<typeof ActBlueprint>;

interface Heading {
  title?: string | null;
  numerate: boolean;
}

/**
 * The schema makes sure that at least one list is given, though it may be empty. A missing list
 * and an empty one differ for the functions below that use `??`.
 */
interface Outline {
  acts?: ActBlueprint[];
  chapters?: ChapterBlueprint[];
  scenes?: SceneBlueprint[];
}

/** The schema of the items is not sent to models: it would be longer than those of all other tools together. */
const list = <Item extends z.ZodType>(item: Item) =>
  offeredAs(z.array(item).optional(), { type: 'array', items: { type: 'object' } });

export const applyOutlineBlueprint = editingTool({
  name: 'apply_outline_blueprint',
  description:
    'Apply a generated outline to the active novel. Supports append or replace, optional structure mode switch, and scene summaries/manuscripts.',
  input: z
    .object({
      mode: z.enum(['append', 'replace_existing']).default('append'),
      structureMode: StructureMode.optional(),
      acts: list(ActBlueprint),
      chapters: list(ChapterBlueprint),
      scenes: list(SceneBlueprint),
      confirm: z.boolean().default(false),
    })
    .refine(
      ({ acts, chapters, scenes }) => acts || chapters || scenes,
      'Provide acts, chapters, or scenes blueprint.',
    ),
  run({ mode, structureMode, confirm, ...outline }, call) {
    const current = getActiveStructureMode(call);
    const newMode = structureMode ?? current;
    // Both questions come before the first write. One `confirm` answers both; without it, only the
    // replacing is named if both apply.
    if (!confirm && mode === 'replace_existing') requireConfirmation('replace existing novel structure');
    if (!confirm && newMode !== current) requireConfirmation(`switch novel structure mode to ${newMode}`);
    if (newMode !== current) call.novels.update(call.novelId, { structureMode: newMode }, call.options);
    // Has to run before the outline is created: it would remove new acts too, and `createOutline`
    // would find an old act and add to it.
    if (mode === 'replace_existing') removeActs(call);
    const created = createOutline(call, newMode, withoutEmptyLists(outline));
    const counts = {
      acts: created.act.length,
      chapters: created.chapter.length,
      scenes: created.scene.length,
    };
    return { applied: true, mode: newMode, counts };
  },
});

/** A model may pass an empty list of chapters beside its scenes. Without this, the scenes would be left out. */
function withoutEmptyLists(outline: Outline): Outline {
  // Acts and chapters that are both empty beside one scene leave only the scenes, which then get a
  // chapter of their own. If every list is empty, the outline stays as it is, so that the
  // functions below still see which list was given.
  const filled = Object.entries(outline).filter(([, list]) => list?.length);
  return filled.length > 0 ? Object.fromEntries(filled) : outline;
}

function removeActs(call: EditingCall): void {
  for (const id of listActiveActs(call)) call.acts.remove(id, call.options);
}

interface Created {
  act: string[];
  chapter: string[];
  scene: string[];
}

/**
 * Creates the outline. In a novel without visible acts, new chapters join the hidden act; without visible chapters, new
 * scenes join the hidden chapter. Records inside a new act or chapter need no undo step, as they are removed with it.
 */
function createOutline(call: EditingCall, mode: StructureMode, outline: Outline): Created {
  const { novelId, options } = call;
  const created: Created = { act: [], chapter: [], scene: [] };
  // A copy, so that `options` itself still records undo steps for the outermost records.
  const withoutUndo: MutationOptions = { ...options, skipUndo: true };

  const addAct = ({ title, numerate }: Heading): string => {
    const { id } = call.acts.create({ novelId, title: title ?? undefined, numerate }, options);
    created.act.push(id);
    return id;
  };
  const addChapters = (chapters: (Heading & { actId: string })[], createOptions = options): string[] => {
    const values = chapters.map(({ actId, title, numerate }) => ({
      actId,
      title: title ?? undefined,
      numerate,
    }));
    // The ids are used by index in `addFilledChapters`, so they must stay in the order of the
    // values.
    const ids = call.chapters.createAll(values, createOptions).map(({ id }) => id);
    created.chapter.push(...ids);
    return ids;
  };
  const addScenes = (scenes: (SceneBlueprint & { chapterId: string })[], createOptions = options) => {
    const values = scenes.map((scene) => ({
      chapterId: scene.chapterId,
      ...readSceneDetails(call, scene),
      content: resolveSceneContentInput(scene),
    }));
    const { ids, indexTexts } = call.scenes.createAll(values, createOptions);
    created.scene.push(...ids);
    // Handed over to run later and not called here, as the name of `afterwards` suggests for work
    // that follows the call.
    call.afterwards(indexTexts);
  };
  const addFilledChapters = (chapters: (ChapterBlueprint & { actId: string })[], createOptions = options) => {
    const ids = addChapters(chapters, createOptions);
    // Collects the scenes of all chapters into one batch. Each scene takes the id of its chapter
    // by index, which works because the chapters were created in the same order.
    const scenes = chapters.flatMap((chapter, index) =>
      chapter.scenes.map((scene) => ({ ...scene, chapterId: ids[index]! })),
    );
    // The chapters were created just above, so undoing them removes the scenes too.
    addScenes(scenes, withoutUndo);
  };

  if (mode === 'acts_chapters_scenes') {
    const chapters = actsOf(outline).flatMap((act) => {
      const actId = addAct(act);
      return act.chapters.map((chapter) => ({ ...chapter, actId }));
    });
    // Every chapter here belongs to an act made in the lines above, and the undo step of that act
    // covers it.
    addFilledChapters(chapters, withoutUndo);
    return created;
  }
  const untitled = { title: '', numerate: true };
  // Takes the first visible act. After a replacement none is left, so one with an empty title is
  // made.
  const actId = listActiveActs(call)[0] ?? addAct(untitled);
  if (mode === 'chapters_scenes') {
    // The act may be older than this call and outlive its undo, so these chapters need undo steps
    // of their own.
    addFilledChapters(chaptersOf(outline).map((chapter) => ({ ...chapter, actId })));
  } else {
    const chapterId = listActiveChapters(call, actId)[0] ?? addChapters([{ ...untitled, actId }])[0]!;
    // Here even the chapter may be older than the call, so the scenes are recorded for undo as
    // well.
    addScenes(scenesOf(outline).map((scene) => ({ ...scene, chapterId })));
  }
  return created;
}

const first = (kind: string) => ({ title: `${kind} 1`, numerate: true });

/**
 * Acts are used as they are; chapters are wrapped in Act 1; scenes alone go into Chapter 1 of Act
 * 1. An empty list of chapters counts as none, so the result has at least one act and one chapter.
 */
function actsOf({ acts, chapters, scenes = [] }: Outline): ActBlueprint[] {
  if (acts?.length) return acts;
  const own = chapters?.length ? chapters : [{ ...first('Chapter'), scenes }];
  return [{ ...first('Act'), chapters: own }];
}

/**
 * Chapters win if they are given. Otherwise the chapters of all acts are joined in order and the
 * titles of the acts are dropped: two acts with one chapter each give two chapters. Scenes alone
 * are wrapped in Chapter 1.
 */
function chaptersOf({ acts, chapters, scenes = [] }: Outline): ChapterBlueprint[] {
  return chapters ?? acts?.flatMap((act) => act.chapters) ?? [{ ...first('Chapter'), scenes }];
}

/**
 * Scenes win if they are given. Otherwise the scenes of all chapters are joined in order, after
 * `chaptersOf` has flattened any acts.
 */
function scenesOf({ scenes, ...outline }: Outline): SceneBlueprint[] {
  return scenes ?? chaptersOf(outline).flatMap((chapter) => chapter.scenes);
}
