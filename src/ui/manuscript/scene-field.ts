/*
 * Gives the subtitle or summary editor of a scene an autosave that stores the text 1500
 * milliseconds after editing. Saves run through the scene change of the same scene, which wraps
 * the call to the program. A failure ends in a warning with the message for that field.
 */
import { useNotify } from 'react-admin';
import { scenes } from '#shared/channels/structure';
import { bridge } from '../kit/bridge';
import { useAutosave } from '../kit/saving/autosave';
import { requestOf } from '../kit/saving/unsent-requests';
import type { StructureScene } from '../novel/novel-structure';
import { useSceneChange } from '../novel/scene-changes';

const failures = {
  subtitle: 'novels.notices.subtitleFailed',
  summary: 'novels.sceneCard.summary.saveError',
};

/** Saves the subtitle or the summary of a scene while it is edited. */
export function useSceneField(scene: StructureScene, field: 'subtitle' | 'summary') {
  const { id } = scene;
  const notify = useNotify();
  const changeScene = useSceneChange(id);
  return useAutosave<string | null>({
    statusKey: `scene-${field}-${id}`,
    stored: scene[field] ?? null,
    delay: 1500,
    // Describes the same update as `save` below, as a request instead of a call. A field added to
    // one belongs in the other too.
    asRequest: (text, __undoGroupId, edit) =>
      requestOf(scenes.update, id, { [field]: text, __undoGroupId, edit }),
    save: (text, __undoGroupId, edit) =>
      changeScene({ [field]: text }, () => bridge.scenes.update(id, { [field]: text, __undoGroupId, edit }), {
        hasOwnSteps: field === 'summary',
      }),
    onFailure: (message) => notify(failures[field], { type: 'warning', messageArgs: { message } }),
  });
}
