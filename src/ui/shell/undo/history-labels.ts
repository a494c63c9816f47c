/*
 * Turns a stored history entry into the sentence and the extra lines that describe it.
 * historyActionLabel gathers the possible names through namesIn, then the table `actions` picks a
 * translation key and its values by action type. Names come from the stored states of the entry,
 * its labels or the structure of the open novel, with translated fallbacks when none is found.
 * historyDetails works separately and gives the place and the new text of a scene. Nothing is kept
 * between calls.
 */
import type { StructureMode } from '#shared/records/novels';
import type { UndoActionType, UndoHistoryEntry } from '#shared/records/undo';
import { positionToNumber } from '#shared/scene-labels';
import { type Nameable, shownTitle } from '../../kit/records/default-names';
import { chaptersOf, type NovelStructure } from '../../novel/novel-structure';
import { sceneNumber } from '../../novel/part-names';

type Translate = (key: string, options?: Record<string, unknown>) => string;

/** Describes an entry of the history. */
export function historyActionLabel(
  entry: UndoHistoryEntry,
  translate: Translate,
  structure: NovelStructure | null,
): string {
  const names = namesIn(entry, translate, structure);
  const { before, after, entityLabel } = entry;
  // The change may concern a field that the history does not store, such as whether an act has a number.
  if (before && JSON.stringify(before) === JSON.stringify(after))
    return translate('history.actions.otherEdit', { name: entityLabel?.trim() || names.scene });
  const action = actions[entry.actionType];
  // An action type without a row in the table falls back to the stored description. An empty
  // description is shown as it is, since `??` replaces only null and undefined.
  if (!action) return entry.description ?? translate('history.actions.generic');
  const [key, values] = action(names, entry);
  return translate(`history.actions.${key}`, values);
}

/**
 * Tries the label of the entry, then the subtitle in the open structure, then the scene's number.
 * Null means that none applies, and namesIn then uses `current('Scene')`.
 */
function historySceneLabel(
  { entityType, entityLabel, entityId }: UndoHistoryEntry,
  translate: Translate,
  structure: NovelStructure | null,
): string | null {
  if (entityType !== 'scene') return null;
  if (entityLabel?.trim()) return entityLabel.trim();
  const scene = findScene(structure, entityId)?.scene;
  if (!scene) return null;
  const number = positionToNumber(scene.position);
  return scene.subtitle?.trim() || translate('history.sceneNumber', { number });
}

/**
 * Returns the chapter too, because historyDetails needs it to tell the place. A null structure is
 * searched as an empty list and gives null.
 */
function findScene(structure: NovelStructure | null, sceneId: string) {
  for (const chapter of structure ? chaptersOf(structure) : []) {
    const scene = chapter.scenes.find(({ id }) => id === sceneId);
    if (scene) return { chapter, scene };
  }
  return null;
}

/**
 * Counts UTF-16 units without the ellipsis: a text of 100 units is cut to 80 and then gets "…".
 */
const longestValue = 80;

/** The place of a changed scene in the open novel, and the new text. */
export function historyDetails(
  { entityType, entityId, after }: UndoHistoryEntry,
  translate: Translate,
  structure: NovelStructure | null,
): string[] {
  if (entityType !== 'scene') return [];
  const found = findScene(structure, entityId);
  const part = (kind: string, number: number) => translate(`novels.parts.${kind}`, { number });
  // In `scenes_only` the first item is false and is filtered out before the join, so only the
  // scene part remains.
  const place = found && [
    structure?.structureMode !== 'scenes_only' && part('chapter', positionToNumber(found.chapter.position)),
    part('scene', sceneNumber(found.scene, found.chapter)),
  ];
  // Even an empty summary wins over a subtitle, because `??` passes over only null and undefined.
  // The empty text then yields no line.
  const newText = (after?.summary ?? after?.subtitle) as string | null | undefined;
  // Whitespace is collapsed before the length is measured, so line breaks and runs of spaces do
  // not use up the limit.
  const value = newText?.trim().replace(/\s+/g, ' ');
  const shortened = value && value.length > longestValue ? `${value.slice(0, longestValue)}…` : value;
  const textLabel = shortened && translate('history.written', { text: shortened });
  return [place?.filter(Boolean).join(', '), textLabel].filter((text): text is string => Boolean(text));
}

/**
 * Names of these entity types pass through shownTitle, so that a stored default such as "Untitled
 * Chapter" appears in the language of the page. Names of other types are shown as stored.
 */
const titledKinds: Partial<Record<string, Nameable>> = {
  act: 'act',
  chapter: 'chapter',
  lore_entry: 'entry',
};

type Names = ReturnType<typeof namesIn>;
type TranslateArguments = [key: string, values?: Record<string, unknown>];

function namesIn(entry: UndoHistoryEntry, translate: Translate, structure: NovelStructure | null) {
  const { before, after, entityLabel, novelLabel } = entry;
  const kind = titledKinds[entry.entityType];
  const shown = (name: string | null | undefined) => (kind ? shownTitle(kind, name) : name);
  const text = (state: UndoHistoryEntry['before'], field: string) =>
    shown(state?.[field] as string | null | undefined);
  /** A field after the change, else before it, else the fallback. Empty texts count. */
  const either = (field: string, fallback: string) => text(after, field) ?? text(before, field) ?? fallback;
  const unknown = (thing: string) => translate(`history.unknown${thing}`);
  // A label of only spaces counts as missing. With `||`, an empty name also gives the unknown
  // name, unlike in `either`.
  const current = (thing: string) => shown(entityLabel?.trim()) || unknown(thing);
  const modeName = (state: UndoHistoryEntry['before']) =>
    structureModeName(text(state, 'structureMode'), translate);
  return {
    text,
    either,
    unknown,
    current,
    novel: novelLabel?.trim() || unknown('Novel'),
    scene: historySceneLabel(entry, translate, structure) ?? current('Scene'),
    /** The current structure mode of the novel, if it is open. */
    mode: structure?.id === entry.novelId ? structure?.structureMode : undefined,
    modes: { before: modeName(before), after: modeName(after) },
    // Names both sides of a rename. With `before: { name: null }` and the label "Tides", the old
    // name reads "Unnamed Note". Without stored states the field is undefined, so both sides take
    // the label, as in "Now" to "Now".
    renamed: (field: string, thing: string) => {
      // Null means that the thing had no name at that time, even if it has one now.
      const at = (state: UndoHistoryEntry['before']) =>
        text(state, field) === null ? unknown(thing) : (text(state, field) ?? current(thing));
      return { before: at(before), after: at(after) };
    },
  };
}

/**
 * Maps a stored mode to the last part of its translation key. structureModeName shows a mode that
 * is not listed here as it is stored.
 */
const modeKeys: Record<string, string> = {
  acts_chapters_scenes: 'full',
  chapters_scenes: 'chaptersOnly',
  scenes_only: 'scenesOnly',
};

function structureModeName(mode: string | null | undefined, translate: Translate): string {
  if (!mode) return translate('history.unknownStructureMode');
  const key = modeKeys[mode];
  return key ? translate(`novels.settings.structure.modes.${key}`) : mode;
}

/** Describes an action with the current name of its thing. */
const named =
  (key: string, thing: string) =>
  ({ current }: Names): TranslateArguments => [key, { name: current(thing) }];
/** Describes an action with the name that is stored in the entry. */
const remembered =
  (key: string, field: string, thing: string) =>
  ({ either, current }: Names): TranslateArguments => [key, { name: either(field, current(thing)) }];
/** Describes a new order in an act or chapter. In novels without acts or chapters, it names the novel instead. */
const inOrder =
  (key: string, thing: string, modes: StructureMode[]) =>
  ({ current, novel, mode }: Names): TranslateArguments => [
    key,
    { name: !mode || modes.includes(mode) ? current(thing) : novel },
  ];
const scene =
  (key: string) =>
  ({ scene }: Names): TranslateArguments => [key, { name: scene }];
/** Describes a link of a scene. `variable` stands for the linked thing in the translated sentence. */
const linked = (key: string, variable: string, field: string, thing: string) => (names: Names) =>
  [
    key,
    { name: names.scene, [variable]: names.either(field, names.unknown(thing)) },
  ] satisfies TranslateArguments;

/**
 * The mapped type demands a row for each UndoActionType, so a type added to the union fails the
 * type check until it has one. Keys leave out the prefix `history.actions.`, which
 * historyActionLabel adds.
 */
const actions: { [Type in UndoActionType]: (names: Names, entry: UndoHistoryEntry) => TranslateArguments } = {
  'note.create': named('noteCreate', 'Note'),
  'note.rename': ({ renamed }) => ['noteRename', renamed('name', 'Note')],
  'note.content': named('noteEdit', 'Note'),
  'note.delete': named('noteDelete', 'Note'),
  'note.restore': named('noteRestore', 'Note'),
  'prompt.create': remembered('promptCreate', 'name', 'Prompt'),
  'prompt.update': remembered('promptUpdate', 'name', 'Prompt'),
  'prompt.delete': remembered('promptDelete', 'name', 'Prompt'),
  'novel.structureMode': ({ novel, modes }) => ['novelStructureMode', { novel, ...modes }],
  'lore.entry.create': remembered('loreEntryCreate', 'name', 'LoreEntry'),
  'lore.entry.update': remembered('loreEntryUpdate', 'name', 'LoreEntry'),
  'lore.entry.delete': remembered('loreEntryDelete', 'name', 'LoreEntry'),
  'lore.field.create': named('loreFieldCreate', 'LoreField'),
  'lore.field.update': named('loreFieldUpdate', 'LoreField'),
  'lore.field.delete': named('loreFieldDelete', 'LoreField'),
  'lore.field.option.create': named('loreFieldOptionCreate', 'LoreFieldOption'),
  'lore.field.option.update': named('loreFieldOptionUpdate', 'LoreFieldOption'),
  'lore.field.option.delete': named('loreFieldOptionDelete', 'LoreFieldOption'),
  'lore.field.option.reorder': named('loreFieldOptionReorder', 'LoreField'),
  'act.create': named('actCreate', 'Act'),
  'act.rename': ({ renamed }) => ['actRename', renamed('title', 'Act')],
  'act.delete': named('actDelete', 'Act'),
  'act.reorder': ({ novel }) => ['actReorder', { novel }],
  'chapter.create': named('chapterCreate', 'Chapter'),
  'chapter.rename': ({ renamed }) => ['chapterRename', renamed('title', 'Chapter')],
  'chapter.delete': named('chapterDelete', 'Chapter'),
  'chapter.move': named('chapterMove', 'Chapter'),
  'chapter.reorder': inOrder('chapterReorder', 'Act', ['acts_chapters_scenes']),
  'scene.create': scene('sceneCreate'),
  'scene.delete': scene('sceneDelete'),
  'scene.move': scene('sceneMove'),
  'scene.reorder': inOrder('sceneReorder', 'Chapter', ['acts_chapters_scenes', 'chapters_scenes']),
  'scene.summary': scene('sceneSummary'),
  'scene.content.revision': scene('sceneContentRevision'),
  'scene.subtitle': ({ scene, text }, { before, after }) => {
    // Null and undefined count as absent, but an empty subtitle counts as present: a change from
    // '' to "New" is an edit, not an addition.
    const had = text(before, 'subtitle') != null;
    const has = text(after, 'subtitle') != null;
    return [`sceneSubtitle${changeKind(had, has, 'Add')}`, { name: scene }];
  },
  'scene.pov': ({ scene, text }, { before, after }) => {
    // The value can be an object such as `{ type: 'first_person' }`, despite the string type of
    // `text`. Scenes are not in titledKinds, so it passes through unchanged and is only tested for
    // truth.
    const had = Boolean(text(before, 'pov'));
    const has = Boolean(text(after, 'pov'));
    return [`scenePov${changeKind(had, has, 'Set')}`, { name: scene }];
  },
  'scene.label.assign': linked('sceneLabelAssign', 'label', 'label', 'Label'),
  'scene.label.remove': linked('sceneLabelRemove', 'label', 'label', 'Label'),
  'scene.lore.assign': linked('sceneLoreAssign', 'lore', 'loreEntryName', 'LoreEntry'),
  'scene.lore.remove': linked('sceneLoreRemove', 'lore', 'loreEntryName', 'LoreEntry'),
  'label.create': remembered('labelCreate', 'label', 'Label'),
  'label.update': remembered('labelUpdate', 'label', 'Label'),
  'label.delete': remembered('labelDelete', 'label', 'Label'),
  'label.reorder': () => ['labelReorder'],
};

/**
 * Gives the end of a translation key. Absent before and present after gives `first`, the reverse
 * gives `Remove`, and equal flags give `Edit`. The caller passes `first` because subtitle keys use
 * `Add` where POV keys use `Set`.
 */
function changeKind(had: boolean, has: boolean, first: 'Add' | 'Set') {
  if (!had && has) return first;
  return had && !has ? 'Remove' : 'Edit';
}
