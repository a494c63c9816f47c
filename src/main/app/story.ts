/*
 * Builds the story's models and services around one database handle and returns them as a single
 * object. Objects that several services must share, such as the undo log, the lore mentions and
 * the two search indexes, are created once and handed to each service that takes them. The order
 * of the constants follows from this: a service can only be built after the ones it receives. What
 * is built inside the returned object is not passed to any other service here.
 */
import { join } from 'node:path';
import { currentRequest, programFolder } from '#host';
import { PromptsModel } from '../prompts/prompts';
import type { Database } from '../storage/database';
import { ActsModel } from '../story/acts';
import { ChaptersModel } from '../story/chapters';
import { NovelExportService } from '../story/export/novel-export';
import { IgnoredGrammarOccurrencesModel } from '../story/ignored-grammar';
import { LabelsModel } from '../story/labels';
import { LanguagesModel } from '../story/languages';
import { LoreEntriesModel } from '../story/lore-entries';
import { LoreFieldSelectOptionsModel } from '../story/lore-field-options';
import { LoreFieldsModel } from '../story/lore-fields';
import { LoreGroupsModel } from '../story/lore-groups';
import { LoreMatchesModel } from '../story/lore-matches';
import { LoreMentionService } from '../story/lore-mentions';
import { LorePassages } from '../story/lore-passages';
import { NotesModel } from '../story/notes';
import { NovelRevisionsModel } from '../story/novel-revisions';
import { NovelsModel } from '../story/novels';
import { NovelPreferencesModel } from '../story/preferences';
import { SAMPLE_DATA_FOLDER } from '../story/sample-novel/bundle';
import { SampleNovelImporter } from '../story/sample-novel/importer';
import { ScenesToLabelsModel, ScenesToLoreEntriesModel } from '../story/scene-links';
import { SceneRevisionsModel } from '../story/scene-revisions';
import { SceneVisibility } from '../story/scene-visibility';
import { ScenesModel } from '../story/scenes';
import { EntitySearchIndexService } from '../story/search/entity-index';
import { EntitySearchService } from '../story/search/entity-search';
import { NovelSearchIndexService } from '../story/search/novel-index';
import { SeriesModel } from '../story/series';
import { SceneTextKeeper } from '../story/text-keeper';
import { SceneEditorSync } from '../story/undo/scene-editor-sync';
import { UndoHistoryModel } from '../story/undo/undo-log';
import { UndoHistoryService } from '../story/undo/undo-service';
import { NovelViewPositionsModel } from '../story/view-positions';

/** All services for the story. */
export function buildStory({ db }: { db: Database }) {
  // The same two index objects go to the services that take an index and to the sample importer. A
  // second instance for one of them would not share any state that the first keeps in memory.
  const novelSearchIndex = new NovelSearchIndexService(db);
  const entitySearchIndex = new EntitySearchIndexService(db);
  const mentions = new LoreMentionService(db);
  // One log for all models that take it, and for the undo service at the end. It is created before
  // them because each gets it in its constructor.
  const undoLog = new UndoHistoryModel(db);
  // Undo finds out by the request whether a change came before or after a step in an editor.
  undoLog.currentRequest = () => currentRequest.getStore();
  // Needed by the novels below and again by the export, so both work with one instance.
  const novelPreferences = new NovelPreferencesModel(db);
  const prompts = new PromptsModel(db, undoLog);

  // Shared by the novels, the scene revisions and the sample importer, hence created ahead of all
  // three.
  const novelRevisions = new NovelRevisionsModel(db);
  const novels = new NovelsModel(db, { undoLog, novelRevisions, preferences: novelPreferences });
  const visibility = new SceneVisibility(db, { mentions, searchIndex: novelSearchIndex });
  // Acts, chapters and scenes get this very object, so the three levels of a novel use the same
  // undo log and the same visibility service.
  const structureServices = { undoLog, visibility };
  const acts = new ActsModel(db, structureServices);
  const chapters = new ChaptersModel(db, structureServices);
  const sceneRevisions = new SceneRevisionsModel(db, { undoLog, novelRevisions });
  // Starts a chain in which each link needs the one before: scene revisions, editor sync, text
  // keeper, scenes. The undo service receives this same editor sync, so undo and the text keeper
  // work on one state. Another instance there would split it.
  const editorSync = new SceneEditorSync(undoLog, sceneRevisions);
  const textKeeper = new SceneTextKeeper(sceneRevisions, editorSync);
  const scenes = new ScenesModel(db, structureServices, textKeeper);
  const labels = new LabelsModel(db, undoLog);
  const scenesToLabels = new ScenesToLabelsModel(db, undoLog);
  const scenesToLoreEntries = new ScenesToLoreEntriesModel(db, undoLog);
  // Lore entries, lore fields and notes share these. The index is the entity one, while the
  // visibility service above got the novel index; the two are not interchangeable.
  const entityServices = { undoLog, mentions, searchIndex: entitySearchIndex };
  const loreEntries = new LoreEntriesModel(db, entityServices);
  const loreMatches = new LoreMatchesModel(db);
  const loreFields = new LoreFieldsModel(db, entityServices);
  const loreFieldSelectOptions = new LoreFieldSelectOptionsModel(db, undoLog);
  const notes = new NotesModel(db, entityServices);

  // The visibility service, the editor sync and the text keeper are left out on purpose of the
  // result: callers reach them only through the services that hold them.
  return {
    novelSearchIndex,
    entitySearchIndex,
    entitySearch: new EntitySearchService(db),
    mentions,
    novels,
    series: new SeriesModel(db),
    novelRevisions,
    novelPreferences,
    novelViewPositions: new NovelViewPositionsModel(db),
    novelExport: new NovelExportService(db, novelPreferences),
    sampleNovel: new SampleNovelImporter(
      db,
      join(programFolder(), 'resources', SAMPLE_DATA_FOLDER),
      mentions,
      novelSearchIndex,
      entitySearchIndex,
      novelRevisions,
    ),
    acts,
    chapters,
    scenes,
    sceneRevisions,
    scenesToLabels,
    scenesToLoreEntries,
    labels,
    languages: new LanguagesModel(db),
    loreGroups: new LoreGroupsModel(db),
    loreEntries,
    loreFields,
    loreFieldSelectOptions,
    loreMatches,
    lorePassages: new LorePassages(db, loreMatches),
    notes,
    ignoredGrammar: new IgnoredGrammarOccurrencesModel(db),
    prompts,
    undoLog,
    undoHistory: new UndoHistoryService(db, {
      undoLog,
      mentions,
      entitySearchIndex,
      visibility,
      scenes,
      sceneRevisions,
      editorSync,
    }),
  };
}
