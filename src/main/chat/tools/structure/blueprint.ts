import { z } from 'zod';
import type { MutationOptions } from '#shared/records/common';
import { StructureMode } from '#shared/records/novels';
import { offeredAs } from '../offered-schema';
import { type EditingCall, editingTool, requireConfirmation } from '../tool';
import { getActiveStructureMode, listActiveActs, listActiveChapters, notifyStructureChanged } from './novel';
import { readSceneDetails, resolveSceneContentInput, sceneFields } from './scene-fields';

const heading = { title: z.string().nullish(), numerate: z.boolean().default(true) };

/** Models like to call a scene's subtitle its title. */
const SceneBlueprint = z
  .object({ ...sceneFields, title: z.string().nullish() })
  .transform(({ title, ...scene }) => ({ ...scene, subtitle: scene.subtitle ?? title }));
const ChapterBlueprint = z.object({ ...heading, scenes: z.array(SceneBlueprint).default([]) });
const ActBlueprint = z.object({ ...heading, chapters: z.array(ChapterBlueprint).default([]) });

type SceneBlueprint = z.output<typeof SceneBlueprint>;
type ChapterBlueprint = z.output<typeof ChapterBlueprint>;
type ActBlueprint = z.output<typeof ActBlueprint>;

interface Outline {
  acts?: ActBlueprint[];
  chapters?: ChapterBlueprint[];
  scenes?: SceneBlueprint[];
}

/** A model is not told what stands inside: it would take more words than all other tools together. */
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
    const present = getActiveStructureMode(call);
    const wanted = structureMode ?? present;
    if (!confirm && mode === 'replace_existing') requireConfirmation('replace existing novel structure');
    if (!confirm && wanted !== present) requireConfirmation(`switch novel structure mode to ${wanted}`);
    if (wanted !== present) {
      call.novelsModel.update(call.novelId, { structureMode: wanted }, call.options);
      notifyStructureChanged(call, { entity: 'novel', action: 'updated', ids: [call.novelId] });
    }
    if (mode === 'replace_existing') removeActs(call);
    const created = createOutline(call, wanted, outline);
    for (const [entity, ids] of Object.entries(created) as [keyof Created, string[]][])
      if (ids.length) notifyStructureChanged(call, { entity, action: 'created', ids });
    const counts = {
      acts: created.act.length,
      chapters: created.chapter.length,
      scenes: created.scene.length,
    };
    notifyStructureChanged(call, { entity: 'structure', action: 'batch' });
    return { applied: true, mode: wanted, counts };
  },
});

function removeActs(call: EditingCall): void {
  const ids = listActiveActs(call);
  for (const id of ids) call.actsModel.remove(id, call.options);
  if (ids.length) notifyStructureChanged(call, { entity: 'act', action: 'deleted', ids });
}

interface Created {
  act: string[];
  chapter: string[];
  scene: string[];
}

/**
 * Where the writer sees no acts, new chapters join the act that holds all others, and scenes the one chapter. What
 * comes inside something new goes and returns with it, and needs no step of undo of its own.
 */
function createOutline(call: EditingCall, mode: StructureMode, outline: Outline): Created {
  const created: Created = { act: [], chapter: [], scene: [] };
  const { options } = call;
  const inside: MutationOptions = { ...options, skipUndo: true };

  const addAct = ({ title, numerate }: Omit<ActBlueprint, 'chapters'>) => {
    const values = { novelId: call.novelId, title: title ?? undefined, numerate };
    const { id } = call.actsModel.create(values, options);
    created.act.push(id);
    return id;
  };
  const addChapter = (
    actId: string,
    { title, numerate }: Omit<ChapterBlueprint, 'scenes'>,
    how = options,
  ) => {
    const { id } = call.chaptersModel.create({ actId, title: title ?? undefined, numerate }, how);
    created.chapter.push(id);
    return id;
  };
  const addScenes = (chapterId: string, scenes: SceneBlueprint[], how = inside) => {
    const values = scenes.map((scene) => ({
      ...readSceneDetails(call, scene),
      content: resolveSceneContentInput(scene),
    }));
    for (const { id } of call.scenesModel.createInOrder(chapterId, values, how)) created.scene.push(id);
  };

  if (mode === 'acts_chapters_scenes') {
    for (const { chapters, ...act } of actsOf(outline)) {
      const actId = addAct(act);
      for (const { scenes, ...chapter } of chapters) addScenes(addChapter(actId, chapter, inside), scenes);
    }
    return created;
  }
  const untitled = { title: '', numerate: true };
  const actId = listActiveActs(call)[0] ?? addAct(untitled);
  if (mode === 'chapters_scenes') {
    for (const { scenes, ...chapter } of chaptersOf(outline)) addScenes(addChapter(actId, chapter), scenes);
  } else {
    const chapterId = listActiveChapters(call, actId)[0] ?? addChapter(actId, untitled);
    addScenes(chapterId, scenesOf(outline), options);
  }
  return created;
}

const first = (kind: string) => ({ title: `${kind} 1`, numerate: true });

function actsOf({ acts, chapters, scenes = [] }: Outline): ActBlueprint[] {
  if (acts?.length) return acts;
  const own = chapters?.length ? chapters : [{ ...first('Chapter'), scenes }];
  return [{ ...first('Act'), chapters: own }];
}

function chaptersOf({ acts, chapters, scenes = [] }: Outline): ChapterBlueprint[] {
  return chapters ?? acts?.flatMap((act) => act.chapters) ?? [{ ...first('Chapter'), scenes }];
}

function scenesOf({ scenes, ...outline }: Outline): SceneBlueprint[] {
  return scenes ?? chaptersOf(outline).flatMap((chapter) => chapter.scenes);
}
