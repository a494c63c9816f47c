/*
 * Inserts beat blocks, which hold instructions for prose to be generated later, into the document
 * of a scene. The tool finds the scene, builds one node per request, merges the nodes into the
 * present content and stores the result in one update. The ids are made while the nodes are built,
 * so they can be returned without reading the scene again.
 */
import { and, desc, eq } from 'drizzle-orm';
import { z } from 'zod';
import { childNodes, type DocumentNode, type EditorDocument } from '#shared/documents/index';
import { ModelConfig, ReasoningEffort } from '#shared/records/models';
import { actsTable, chaptersTable, generateUniqueString, scenesTable } from '../../../storage/schema';
import { visibleScene } from '../../../story/structure';
import { offeredAs, offeredParameters, orNull } from '../offered-schema';
import { textToParagraphDoc } from '../texts';
import { editingTool, type ToolCall } from '../tool';
import { findActiveScene } from './novel';

const text = { type: 'string' };

/** The request that a beat stores. The writer later has prose generated from it. */
const BeatRequest = z.object({
  instruction: z.string().min(1),
  promptId: offeredAs(z.string().nullish(), orNull(text)),
  model: offeredAs(
    ModelConfig.nullish(),
    orNull({ type: 'object', properties: { connectionId: text, modelId: text } }),
  ),
  reasoningEffort: offeredAs(
    ReasoningEffort.nullish(),
    orNull({ type: 'string', enum: ReasoningEffort.options }),
  ),
  inputs: offeredAs(z.record(z.string(), z.unknown()).nullish(), orNull({ type: 'object' })),
});
type BeatRequest = z.output<typeof BeatRequest>;

const MAX_BEATS = 50;

export const createSceneBeats = editingTool({
  name: 'create_scene_beats',
  description:
    'Insert one or more Scene Beat blocks into a scene manuscript. Use for planning/prose generation setup without writing prose directly.',
  input: z.object({
    sceneId: offeredAs(z.string().nullish(), orNull(text)),
    beats: offeredAs(z.array(BeatRequest).min(1).max(MAX_BEATS), {
      type: 'array',
      minItems: 1,
      maxItems: MAX_BEATS,
      /** Built on first use, so that it does not slow down the start of the program. */
      get items() {
        return offeredParameters(BeatRequest);
      },
    }),
    insert: z.enum(['append', 'prepend']).default('append'),
    clearExistingBeats: z.boolean().default(false),
  }),
  run({ sceneId, beats, insert, clearExistingBeats }, call) {
    // Uses `||` and not `??`, so that an id of spaces only, which is empty after trimming, also
    // falls back to the latest scene. A given id is still looked up and fails if it is unknown.
    const scene = findActiveScene(call, sceneId?.trim() || findLatestScene(call));
    const nodes = beats.map(buildBeatNode);
    const content = insertBeatNodes(scene.content, nodes, insert, clearExistingBeats);
    // Writes the whole document at once, so clearing old beats and adding new ones is a single
    // change.
    call.scenes.update(scene.id, { content }, call.options);
    return {
      sceneId: scene.id,
      beatsCreated: nodes.length,
      beatIds: nodes.map(({ attrs }) => attrs.id),
      resolvedSceneId: scene.id,
      insert,
      clearExistingBeats,
    };
  },
});

/**
 * Picks the visible scene of this novel that was created last, in whichever chapter it is. The
 * later sort keys only settle ties, and the id makes the choice definite when all others are
 * equal. Throws if the novel has no visible scene.
 */
function findLatestScene({ db, novelId }: ToolCall): string {
  const { id, createdAt, updatedAt, position } = scenesTable;
  const latest = db
    .select({ id })
    .from(scenesTable)
    .innerJoin(chaptersTable, eq(chaptersTable.id, scenesTable.chapterId))
    .innerJoin(actsTable, eq(actsTable.id, chaptersTable.actId))
    .where(and(eq(actsTable.novelId, novelId), visibleScene))
    .orderBy(desc(createdAt), desc(updatedAt), desc(position), desc(id))
    .limit(1)
    .get();
  if (latest) return latest.id;
  throw new Error('No active scene found in this novel. Create a scene first or pass a valid sceneId.');
}

/**
 * Every attribute gets a value, so a field that was left out or sent as null is stored as its
 * default: null, medium effort or an empty object.
 */
function buildBeatNode({ instruction, promptId, model, reasoningEffort, inputs }: BeatRequest) {
  const attrs = {
    id: generateUniqueString(),
    collapsed: false,
    prompt: promptId ?? null,
    model: model ?? null,
    reasoningEffort: reasoningEffort ?? 'medium',
    inputs: inputs ?? {},
  };
  // Takes only the paragraphs out of the converted document, since a beat holds them directly.
  return { type: 'beat', attrs, content: textToParagraphDoc(instruction).content };
}

/**
 * Builds a new document and leaves the given one as it is; null counts as empty. Only beats at the
 * top level are cleared, not those inside other blocks. With words, an old beat and a section
 * present, prepending X with clearing gives X, words, section.
 */
function insertBeatNodes(
  document: EditorDocument | null,
  beats: DocumentNode[],
  insert: 'append' | 'prepend',
  clearsExisting: boolean,
): EditorDocument {
  const present = document ? childNodes(document) : [];
  const remaining = clearsExisting ? present.filter(({ type }) => type !== 'beat') : present;
  return { type: 'doc', content: insert === 'prepend' ? [...beats, ...remaining] : [...remaining, ...beats] };
}
