/*
 * Gathers the parts of the open novel that can be given to a model and sorts them into named
 * groups for a menu. Acts, chapters and scenes come from the structure held by the editor, and
 * lore entries and fields are loaded as whole lists. Two plain functions turn these into `Content`
 * objects, with names from the translations. A selection stores only the `item` of a part, and
 * `findContent` leads from it back to the name and the other details.
 */
import { useMemo } from 'react';
import { useLocale } from 'react-admin';
import { isEntryKeptFromAi } from '#shared/kept-from-ai';
import { type LoreEntry, LoreEntryType, type LoreField } from '#shared/records/lore';
import { formatSceneLabelWithSubtitle, type PartKind, positionToNumber } from '#shared/scene-labels';
import { useTexts } from '../../i18n/use-texts';
import { useWholeList } from '../../kit/records/whole-list';
import { loreEntryTypeIcon } from '../../novel/entry-type-icon';
import { useNovelEditor } from '../../novel/NovelEditorProvider';
import { chaptersOf, type StructureAct } from '../../novel/novel-structure';
import { usePartName } from '../../novel/part-names';
import { type ContentSelectionItem, isSameItem } from './input-values';

/** A part of the story that can be selected for a model. */
export interface Content {
  /**
   * Identifies the part by type and id together. The id alone is not enough: the full text and the
   * full outline both have the id `full`.
   */
  item: ContentSelectionItem;
  /** The name in the menu and on the chip. */
  name: string;
  /** The size of the part, as in "3 scenes". */
  amount?: string;
  /** The position in the story. */
  place?: string;
  /** Other names by which the search finds the part. */
  otherNames?: string[];
  icon?: ReturnType<typeof loreEntryTypeIcon>;
  /** Whether the writer hides the part from the AI. It is not sent then. */
  isHiddenFromAi?: boolean;
}

/**
 * Derived from the objects that the two functions below return, so a group added there becomes
 * part of this type by itself.
 */
export type ContentGroup = keyof ReturnType<typeof partsOf> | keyof ReturnType<typeof loreOf>;

export interface StoryContent {
  groups: Record<ContentGroup, Content[]>;
  isLoading: boolean;
}

/** All parts of the open novel that can be selected. */
export function useStoryContent({ enabled }: { enabled: boolean }): StoryContent {
  const { novelStructure } = useNovelEditor();
  const choice = { filter: { novelId: novelStructure?.id } };
  // Without a novel there is no id to filter by, so the lists are not requested. The groups still
  // exist then: the two entries for the whole novel and the entry types are listed, while the
  // others have nothing to show.
  const options = { enabled: enabled && Boolean(novelStructure) };
  const entries = useWholeList('loreEntries', choice, options);
  const fields = useWholeList('loreFields', choice, options);
  const names = useNames();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the names change only with the language, which reloads the page
  const groups = useMemo(
    () => ({
      ...partsOf(novelStructure?.acts ?? [], names),
      ...loreOf(entries.data ?? [], fields.data ?? [], names),
    }),
    [novelStructure, entries.data, fields.data],
  );
  // Covers the two lore lists only. Until they arrive, the story parts can already be used and the
  // lore groups are built from empty lists.
  return { groups, isLoading: entries.isLoading || fields.isLoading };
}

function useNames() {
  const translate = useTexts();
  const part = usePartName();
  // `compare` can be taken off the collator, as its getter returns a function bound to it. The
  // same function sorts names and tags, so both follow the order of the chosen language.
  const { compare } = new Intl.Collator(useLocale());
  return {
    part,
    compare,
    byName: (one: { name?: string | null }, other: { name?: string | null }) =>
      compare(one.name ?? '', other.name ?? ''),
    text: (name: string) => translate(`prompts.contentSelectionMenu.${name}`),
    chapters: (count: number) => translate('novels.storyboard.actCard.chapters', { count }),
    scenes: (count: number) => translate('novels.storyboard.chapterCard.scenes', { count }),
    unnamedEntry: translate('lore.unnamedEntry'),
    entries: (count: number) => translate('prompts.masterView.entryCount.label', { count }),
  };
}
type Names = ReturnType<typeof useNames>;

/**
 * A part without a title is named by its kind and number. Scenes have their trimmed summary in the
 * role of the title, so a summary of spaces also leads to the numbered name. The place of a scene
 * counts from 1 within its chapter: the scene at index 2 has the number 3.
 */
function partsOf(acts: StructureAct[], names: Names) {
  const nameOf = (kind: PartKind, { title, position }: { title?: string | null; position?: number }) =>
    title || names.part(kind, positionToNumber(position));
  const chapters = chaptersOf({ acts });
  return {
    whole: [
      { item: { type: 'full_novel_text', id: 'full' }, name: names.text('fullNovelText') },
      { item: { type: 'full_novel_outline', id: 'full' }, name: names.text('fullOutline') },
    ],
    acts: acts.map((act) => ({
      item: { type: 'act', id: act.id },
      name: nameOf('act', act),
      amount: names.chapters(act.chapters.length),
    })),
    chapters: chapters.map((chapter) => ({
      item: { type: 'chapter', id: chapter.id },
      name: nameOf('chapter', chapter),
      amount: names.scenes(chapter.scenes.length),
    })),
    scenes: chapters.flatMap((chapter) =>
      chapter.scenes.map((scene, index) => ({
        item: { type: 'scene', id: scene.id },
        name: nameOf('scene', { title: scene.summary?.trim(), position: scene.position }),
        place: formatSceneLabelWithSubtitle(
          chapter,
          { number: index + 1, subtitle: scene.subtitle },
          { nameOf: names.part },
        ),
      })),
    ),
  } satisfies Record<string, Content[]>;
}

/**
 * Entries that are kept from the AI stay in the list of single entries, where they are flagged,
 * but do not count for types, details and tags. If three entries have a tag and one of them is
 * hidden, the amount for the tag is 2.
 */
function loreOf(entries: LoreEntry[], fields: LoreField[], names: Names) {
  const visibleEntries = entries.filter((entry) => !isEntryKeptFromAi(entry));
  const amountOf = (isMatch: (entry: LoreEntry) => boolean | undefined) =>
    names.entries(visibleEntries.filter(isMatch).length);
  // The set keeps a tag once, however many entries share it. A tag that only hidden entries have
  // is missing here and so gets no menu entry.
  const tags = [...new Set(visibleEntries.flatMap(({ tags }) => tags))].sort(names.compare);
  return {
    loreEntries: entries.toSorted(names.byName).map((entry) => ({
      item: { type: 'lore_entry', id: entry.id },
      name: entry.name || names.unnamedEntry,
      otherNames: [...entry.aliases, ...entry.tags],
      icon: loreEntryTypeIcon(entry.type),
      isHiddenFromAi: isEntryKeptFromAi(entry),
    })),
    entriesByType: LoreEntryType.options.map((type) => ({
      item: { type: 'lore_type', id: type },
      name: names.text(`types.${type}`),
      amount: amountOf((entry) => (entry.type || 'other') === type),
      icon: loreEntryTypeIcon(type),
    })),
    entriesByDetail: fields.toSorted(names.byName).map(({ id, name }) => ({
      item: { type: 'lore_detail', id },
      name,
      amount: amountOf((entry) =>
        entry.loreEntriesToLoreFields?.some(({ loreFieldId }) => loreFieldId === id),
      ),
    })),
    entriesByTag: tags.map((tag) => ({
      item: { type: 'lore_tag', id: tag },
      name: tag,
      amount: amountOf((entry) => entry.tags.includes(tag)),
    })),
  } satisfies Record<string, Content[]>;
}

/** Returns undefined when the part was deleted. */
export const findContent = ({ groups }: StoryContent, item: ContentSelectionItem) =>
  Object.values(groups)
    .flat()
    .find((content) => isSameItem(content.item, item));
