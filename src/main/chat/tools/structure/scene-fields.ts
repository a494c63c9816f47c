import { z } from 'zod';
import type { EditorDocument } from '#shared/documents/index';
import { PovType } from '#shared/records/novels';
import { requireLoreEntry } from '../lore/scope';
import { offeredAs } from '../offered-schema';
import { readNewText } from '../texts';
import type { EditingCall } from '../tool';

const text = { type: 'string' };

/** What a model can say of a scene, its text either as a document or in words. */
export const sceneFields = {
  subtitle: z.string().nullish(),
  summary: z.string().nullish(),
  includeInContext: z.boolean().nullish(),
  pov: offeredAs(z.object({ type: PovType, characterId: z.string().nullish() }).nullish(), {
    type: 'object',
    properties: { type: text, characterId: text },
  }),
  contentJson: offeredAs(z.unknown().optional(), { type: 'object' }),
  contentText: z.string().nullish(),
};

export type SceneFields = z.output<z.ZodObject<typeof sceneFields>>;

export function resolveSceneContentInput(fields: SceneFields): EditorDocument | null | undefined {
  return readNewText(fields.contentJson, fields.contentText, 'scene');
}

/** All but the text. */
export function readSceneDetails(call: EditingCall, fields: SceneFields) {
  const { subtitle, summary, includeInContext, pov } = fields;
  if (pov?.characterId) requireLoreEntry(call, pov.characterId);
  return { subtitle, summary, includeInContext, pov };
}
