/*
 * Turns a scene into values that a template can read: its XML element, titles, neighbours, labels,
 * lore and searches over all scenes. `PartView` builds two objects from it: `reference` has only
 * `members`, while `own` adds `ownMembers` for the scene in which the prompt is. Elements are
 * written by `inTag`, and callers vary the text and the attributes. Other parts are reached
 * through `views`, which keeps one view per part.
 */
import { resolvePointOfViewName } from '#shared/point-of-view';
import { type ReadyValue, TemplateObject, textOf } from '#shared/prompts/language/index';
import { formatSceneLabel, formatSceneLabelWithSubtitle } from '#shared/scene-labels';
import type { LoreEntryForAi } from '../../story/lore-for-ai';
import { buildSceneAttributes, parseElementAttributes, xmlAttribute } from '../xml/index';
import { toNumber } from './heading-view';
import { PartView } from './part-view';
import { characterOf } from './pov-view';
import type { StoryScene } from './story';
import { callableMember, type Members, scenesOf } from './story-object';
import { withSubtitle } from './words';

/** The title of a scene, in the pieces that a template can ask for. */
interface Titles {
  /**
   * A field stays unset when the source has nothing for it, and `titleMembers` then gives an empty
   * text.
   */
  title?: string;
  fullTitle?: string;
  number?: number | null;
  subtitle?: string | null;
}

export class SceneView extends PartView<StoryScene> {
  protected get siblings() {
    // These are the scenes of the whole novel, so `previous` and `next` cross chapter borders. A
    // scene that is not in this list has no neighbours.
    return this.story.scenes;
  }

  /** The attributes of the scene's XML element. */
  attributes(pointOfView = this.story.povNameOf(this.part)): string[] {
    const { chapter, position, subtitle, number } = this.part;
    return buildSceneAttributes({
      source: 'chapter-structural',
      chapterPosition: chapter.position,
      chapterTitle: chapter.title,
      scenePosition: position,
      sceneSubtitle: subtitle,
      sceneNumberOverride: number,
      includeChapterTitle: this.story.showsChapters,
      includeSubtitleAttr: true,
      pointOfView,
    }).attrs;
  }

  /**
   * A blank summary gives null, which `hasSummary` relies on. Otherwise the summary is wrapped
   * untrimmed.
   */
  summary(): string | null {
    const { summary } = this.part;
    return summary?.trim() ? this.inTag(summary) : null;
  }

  element(): string {
    return this.inTag(this.story.proseOf(this.part));
  }

  /**
   * The element of the scene in which the prompt is. Its point of view is only a character's name, because the type is
   * in `pov`.
   */
  protected override ownElement(): string {
    const povCharacter = characterOf(this.story, this.story.povOf(this.part)) ?? '';
    return this.inTag(this.story.proseOf(this.part), this.attributes(povCharacter));
  }

  inTag(text: string, attributes = this.attributes()): string {
    const openingTag = ['scene', ...attributes].join(' ');
    // An empty text gives a self-closing element, so a scene without prose still shows its
    // attributes.
    return text ? `<${openingTag}>${text}</scene>` : `<${openingTag}/>`;
  }

  protected members(): Members {
    const { chapter } = this.part;
    // The neighbour is looked up only when the member is read. Doing it at once would never end,
    // since each scene's `next` leads to a scene whose `previous` leads back.
    const neighbour = (step: 1 | -1, isMeant?: (scene: StoryScene) => boolean) => () => {
      const scene = this.neighbour(step, isMeant);
      return scene ? this.views.scene(scene).reference : null;
    };
    const povOf = (scene: StoryScene) => {
      const { type, characterId } = this.story.povOf(scene) ?? {};
      // Type and character together form the key, as in `first_person a1`. Two scenes without any
      // point of view get the same key and so count as equal.
      return `${type} ${characterId ?? ''}`;
    };
    const hasSamePov = (scene: StoryScene) => povOf(scene) === povOf(this.part);
    return {
      id: () => this.part.id,
      ...this.titleMembers({ includeChapter: true }),
      // Read alone, this is the scene's own element. Called with a value, it is the text of that
      // value, so `fullText(scene.next)` writes the next scene.
      fullText: () => callableMember(() => this.element(), textOf),
      plainText: () => this.story.proseOf(this.part),
      summary: () => this.summary(),
      act: () => this.views.act(chapter.act).mention,
      chapter: () => this.views.chapter(chapter).mention,
      previous: neighbour(-1),
      next: neighbour(1),
      previousSamePOV: neighbour(-1, hasSamePov),
      nextSamePOV: neighbour(1, hasSamePov),
    };
  }

  protected ownMembers(): Members {
    const { scenes } = this.story;
    const { lore } = this.views;
    // Names are compared trimmed and in lower case on both sides. An empty name makes
    // `hasSubtitle` find every scene that has a subtitle, but it is no such wildcard for
    // `hasLabel`.
    const finding = (find: (name: string) => readonly StoryScene[]) => () =>
      new TemplateObject({ call: async (name) => this.list(find(simplify(await textOf(name)))) });
    const findingLore = (find: (entries: readonly LoreEntryForAi[]) => readonly StoryScene[]) => () =>
      new TemplateObject({ call: async (entry) => this.list(find(await lore.meantBy(entry))) });
    // `own` spreads these members last, so these titles replace those from `members`. The chapter
    // is named only if the novel shows chapters, whereas a scene reached through another part
    // always names it.
    return {
      ...this.titleMembers({ includeChapter: this.story.showsChapters }),
      // The scene itself is returned instead of true, so a template can go on to use the result.
      // Null counts as false.
      hasSummary: () => (this.summary() ? this.reference : null),
      hasText: () => (this.story.proseOf(this.part) ? this.reference : null),
      labels: () =>
        callableMember(
          () => writeLabels([this.part]),
          (argument) => {
            const parts = this.views.partsOf(argument);
            // A text that refers to no part is taken as the labels themselves and comes back
            // trimmed.
            if (!parts.length && typeof argument === 'string') return argument.trim();
            return writeLabels(parts.flatMap(scenesOf));
          },
        ),
      references: () =>
        callableMember(
          () => lore.list(lore.linkedTo([this.part]), ', '),
          (argument) => {
            // Only scenes count here, unlike in `labels`, where a chapter or an act stands for all
            // its scenes.
            const parts = this.views.partsOf(argument).filter((part) => part.kind === 'scene');
            return parts.length ? lore.list(lore.linkedTo(parts), ', ') : '';
          },
        ),
      hasSubtitle: finding((name) =>
        scenes.filter(({ subtitle }) => subtitle && (!name || simplify(subtitle) === name)),
      ),
      hasLabel: finding((name) =>
        scenes.filter(({ labels }) => labels.some((label) => simplify(label) === name)),
      ),
      hasMention: findingLore((entries) => lore.scenesNaming(entries)),
      hasReference: findingLore((entries) => lore.scenesLinkedTo(entries)),
    };
  }

  /** The members `title`, `fullTitle`, `number` and `subtitle`, each of which can also be called with another part. */
  private titleMembers(options: { includeChapter: boolean }): Members {
    const own = this.titles(options);
    // `??` replaces only null and undefined, so a number 0 is kept.
    const title = (field: keyof Titles) => () =>
      callableMember(
        () => own[field] ?? '',
        async (argument) => (await this.titlesOf(argument))[field] ?? '',
      );
    return {
      title: title('title'),
      fullTitle: title('fullTitle'),
      number: title('number'),
      subtitle: title('subtitle'),
    };
  }

  private titles({ includeChapter } = { includeChapter: true }): Titles {
    const { chapter, subtitle, number } = this.part;
    return {
      title: formatSceneLabel(chapter, { number }, { includeChapter }),
      fullTitle: formatSceneLabelWithSubtitle(chapter, { number, subtitle }, { includeChapter }),
      number,
      subtitle,
    };
  }

  /** The titles of a part, or of a text that refers to one. A text that is no scene element is itself the title. */
  private async titlesOf(argument: ReadyValue): Promise<Titles> {
    // The order matters: an id is also a text, so it must be tried as a part before it can be
    // taken for a title.
    const part = this.views.partOf(argument);
    if (part?.kind === 'scene') return this.views.scene(part).titles();
    if (part) {
      // Acts and chapters have no subtitle here, so the full title equals the title and `subtitle`
      // reads as empty.
      const { title, number } = part.kind === 'act' ? this.views.act(part) : this.views.chapter(part);
      return { title, fullTitle: title, number };
    }
    // A bare number answers only `number`: `number(3)` is 3, while `title(3)` is empty.
    if (typeof argument === 'number') return { number: argument };
    const text = (await textOf(argument)).trim();
    const attributes = parseElementAttributes(text, 'scene');
    // For the text `Runa`, `title` and `fullTitle` are both `Runa`, while `number` and `subtitle`
    // are empty.
    if (!attributes) return text ? { title: text, fullTitle: text } : {};
    const title = attributes.get('title');
    const subtitle = attributes.get('subtitle');
    const number = toNumber(attributes.get('number'));
    return { title, subtitle, number, fullTitle: withSubtitle(title ?? '', subtitle) };
  }

  /** The scenes that a search has found. Their point of view is given only where it differs from the novel's. */
  private list(scenes: readonly StoryScene[]): TemplateObject | null {
    // Null lets a condition such as `hasLabel("draft")` fail when nothing is found.
    if (!scenes.length) return null;
    const write = (scene: StoryScene) => {
      const view = this.views.scene(scene);
      // The empty text is needed because an undefined argument would make `attributes` fall back
      // to `povNameOf`.
      return view.inTag(
        this.story.proseOf(scene),
        view.attributes(resolvePointOfViewName(scene.pov, []) ?? ''),
      );
    };
    // The elements are written only when the text is asked for, so a search used just as a
    // condition needs no prose.
    return new TemplateObject({
      text: async () => (await this.story.mapScenes(scenes, write)).join('\n'),
    });
  }
}

/**
 * Duplicates stay: a label that two of the scenes share is written twice.
 */
function writeLabels(scenes: readonly StoryScene[]): string {
  const labels = scenes.flatMap((scene) => scene.labels);
  return labels.map((label) => `<label ${xmlAttribute('name', label)}/>`).join(', ');
}

const simplify = (name: string) => name.trim().toLowerCase();
