import { z } from 'zod';
import type { EditorDocument } from '#shared/documents/index';
import { PovType } from '#shared/records/novels';
import { requireLoreEntry } from '../lore/scope';
import { offeredAs, orNull } from '../offered-schema';
import { readNewText } from '../texts';
import type { EditingCall } from '../tool';

const text = { type: 'string' };

/** The fields of a scene that models can set. The text comes either as a document or as plain text. */
export const sceneFields = {
  subtitle: z.string().nullish(),
  summary: z.string().nullish(),
  includeInContext: z.boolean().nullish(),
  /** Null gives the scene the novel's point of view. */
  pov: offeredAs(
    z.object({ type: PovType, characterId: z.string().nullish() }).nullish(),
    orNull({ type: 'object', properties: { type: text, characterId: text } }),
  ),
  contentJson: offeredAs(z.unknown().optional(), { type: 'object' }),
  contentText: z.string().nullish(),
};

type SceneFields = z.output<z.ZodObject<typeof sceneFields>>;

export function resolveSceneContentInput(fields: SceneFields): EditorDocument | null | undefined {
  return readNewText({ document: fields.contentJson, text: fields.contentText }, 'scene');
}

/** Returns all fields except the text. */
export function readSceneDetails(call: EditingCall, fields: SceneFields) {
  const { subtitle, summary, includeInContext, pov } = fields;
  if (pov?.characterId) requireLoreEntry(call, pov.characterId);
  return { subtitle, summary, includeInContext, pov };
}
