/*
 * Filters the scenes of the novel by label or by point-of-view character, as two chat tools for
 * the model. Both take the scenes and the location function from one `readScenes` call, keep the
 * order of the scenes, and cut the matches at `limit` only after filtering.
 */
import { z } from 'zod';
import { readingTool } from '../tool';
import { readScenes } from './scenes';

const limit = z.int().min(1).max(50).default(20);

export const searchScenesByLabel = readingTool({
  name: 'search_scenes_by_label',
  description: 'Find scenes tagged with a label, sorted by story order.',
  input: z
    .object({ labelId: z.string().optional(), labelName: z.string().optional(), limit })
    .refine(({ labelId, labelName }) => labelId || labelName, 'labelId or labelName is required'),
  run({ labelId, labelName, limit }, call) {
    // A given `labelId` decides alone, and `labelName` is then ignored. An empty id counts as
    // none, so the name is compared, exactly and with its case.
    const { scenes, describeSceneLocation } = readScenes(call);
    // Several labels may have the same name, because all novels share the labels.
    const labelled = scenes.filter(({ scenesLabels }) =>
      scenesLabels.some(({ label }) => (labelId ? label.id === labelId : label.label === labelName)),
    );
    return {
      matches: labelled.slice(0, limit).map((scene) => ({
        ...describeSceneLocation(scene),
        labels: scene.scenesLabels.map(({ label }) => label.label),
      })),
    };
  },
});

export const searchScenesByPov = readingTool({
  name: 'search_scenes_by_pov',
  description: 'Find scenes by point-of-view character.',
  input: z.object({ characterId: z.string(), povType: z.string().optional(), limit }),
  run({ characterId, povType, limit }, call) {
    const { scenes, describeSceneLocation } = readScenes(call);
    // An empty `povType` does not narrow the search, just as a missing one. A scene without a
    // point of view never equals the `characterId` and drops out.
    const povScenes = scenes.filter(
      ({ pov }) => pov?.characterId === characterId && (!povType || pov.type === povType),
    );
    return {
      matches: povScenes
        .slice(0, limit)
        .map((scene) => ({ ...describeSceneLocation(scene), povType: scene.pov?.type ?? null })),
    };
  },
});
