import type { StoredPointOfView } from '#shared/point-of-view';
import { TemplateObject } from '#shared/prompts/language/index';
import { xmlAttribute } from '../xml/index';
import type { Story } from './story';
import { askable, readOnce, StoryObject } from './story-object';

/** Who tells the scene, and how. */
export class PovContext extends TemplateObject {
  constructor(story: Story, pov: StoredPointOfView | undefined) {
    const type = pov?.type ?? '';
    const character = characterOf(story, pov);
    const attributes = [
      xmlAttribute('type', type),
      ...(character ? [xmlAttribute('character', character)] : []),
    ];
    const element = `<pointOfView ${attributes.join(' ')}/>`;
    const whenTold = (isSo: boolean) => () => (isSo ? element : null);
    super({
      members: readOnce({
        /** `character(scene.previous)` is who tells that scene. */
        character: () =>
          askable(
            () => character,
            (asked) =>
              asked instanceof StoryObject && asked.part.kind === 'scene'
                ? characterOf(story, story.povOf(asked.part))
                : null,
          ),
        type: () => type.replaceAll('_', ' '),
        isFirstPerson: whenTold(type === 'first_person'),
        isSecondPerson: whenTold(type === 'second_person'),
        isThirdPerson: whenTold(type.startsWith('third_')),
        isOmniscient: whenTold(type === 'third_person_omniscient'),
        isLimited: whenTold(type === 'third_person_limited'),
        xml: () => element,
      }),
      text: () => element,
    });
  }
}

/** Null when nobody sees in particular, or somebody of whom the model must not know. */
export function characterOf({ codex }: Story, pov: StoredPointOfView | undefined): string | null {
  const entry = codex.entries.find(({ id }) => id === pov?.characterId);
  return entry?.name.trim() || null;
}
