import type { StoredPointOfView } from '#shared/point-of-view';
import { TemplateObject } from '#shared/prompts/language/index';
import { xmlAttribute } from '../xml/index';
import type { Story } from './story';
import { callableMember, memoizeMembers } from './story-object';
import type { StoryViews } from './story-views';

/** The scene's point of view: its type and its character. */
export class PovContext extends TemplateObject {
  constructor(views: StoryViews, pov: StoredPointOfView | undefined) {
    const { story } = views;
    const type = pov?.type ?? '';
    const character = characterOf(story, pov);
    const attributes = [
      xmlAttribute('type', type),
      ...(character ? [xmlAttribute('character', character)] : []),
    ];
    const element = `<pointOfView ${attributes.join(' ')}/>`;
    // In a condition the element counts as true, and null as false.
    const elementIf = (isSo: boolean) => () => (isSo ? element : null);
    super({
      members: memoizeMembers({
        /** `character(scene.previous)` is the point-of-view character of that scene. */
        character: () =>
          callableMember(
            () => character,
            (argument) => {
              const part = typeof argument === 'string' ? undefined : views.partOf(argument);
              return part?.kind === 'scene' ? characterOf(story, story.povOf(part)) : null;
            },
          ),
        type: () => type.replaceAll('_', ' '),
        isFirstPerson: elementIf(type === 'first_person'),
        isSecondPerson: elementIf(type === 'second_person'),
        isThirdPerson: elementIf(type.startsWith('third_')),
        isOmniscient: elementIf(type === 'third_person_omniscient'),
        isLimited: elementIf(type === 'third_person_limited'),
        xml: () => element,
      }),
      text: () => element,
    });
  }
}

/** The name of the point-of-view character; null when there is none or it is hidden from models. */
export function characterOf({ lore }: Story, pov: StoredPointOfView | undefined): string | null {
  const entry = lore.entries.find(({ id }) => id === pov?.characterId);
  return entry?.name.trim() || null;
}
