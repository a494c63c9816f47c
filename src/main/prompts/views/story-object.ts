import { type ReadyValue, TemplateObject, type TemplateValue, textOf } from '#shared/prompts/language/index';
import type { StoryAct, StoryChapter, StoryPart, StoryScene } from './story';

export type Members = Record<string, () => TemplateValue>;

/** An act, a chapter or a scene as a template value. Functions can read which part it is. */
export class StoryObject extends TemplateObject {
  constructor(
    readonly part: StoryPart,
    members: Members,
    text: () => string,
  ) {
    super({ members: memoizeMembers(members), text });
  }
}

/** Computes each member at most once. */
export function memoizeMembers<Name extends string>(
  members: Record<Name, () => TemplateValue>,
): typeof members {
  return Object.fromEntries(
    Object.entries<() => TemplateValue>(members).map(([name, read]) => {
      let memoized: { value: TemplateValue } | undefined;
      return [
        name,
        () => {
          memoized ??= { value: read() };
          return memoized.value;
        },
      ];
    }),
  ) as typeof members;
}

/** A member that can be read, as in `title`, or called with another part, as in `title(scene.next)`. */
export function callableMember(
  own: () => TemplateValue,
  about: (target: ReadyValue) => TemplateValue,
): TemplateObject {
  return new TemplateObject({
    autoInvoke: true,
    // The other part may not exist: in the last scene, `scene.next` is null.
    call: (...args) => (args.length === 0 ? own() : args[0] == null ? '' : about(args[0])),
    text: () => textOf(own()),
  });
}

export function scenesOf(part: StoryPart): readonly StoryScene[] {
  if (part.kind === 'scene') return [part];
  return part.kind === 'chapter' ? part.scenes : part.chapters.flatMap(({ scenes }) => scenes);
}

export function chapterOf(part: StoryPart): StoryChapter | undefined {
  if (part.kind === 'scene') return part.chapter;
  return part.kind === 'chapter' ? part : undefined;
}

export function actOf(part: StoryPart): StoryAct {
  return part.kind === 'act' ? part : chapterOf(part)!.act;
}
