/*
 * Registers the chat tools that read and change the acts, chapters and scenes of a novel. The
 * modules beside it each supply tools as functions of the shared dependencies, and the loop here
 * turns them into registered tools.
 */
import type { ChatToolRegistry } from '../registry';
import type { ChatToolDependencies } from '../tool';
import { createAct, deleteAct, reorderActs, updateAct } from './acts';
import { analyzeSceneSummaryAlignment } from './alignment';
import { createSceneBeats } from './beats';
import { applyOutlineBlueprint } from './blueprint';
import { splitScenesIntoChapters } from './chapter-split';
import { createChapter, deleteChapter, moveChapter, reorderChapters, updateChapter } from './chapters';
import { getNovelOutlineSnapshot } from './outline';
import { getScenes, getStoryStructure } from './reading';
import { createScene, deleteScene, moveScene, reorderScenes, updateScene } from './scenes';

export function registerStructureChatTools(
  registry: ChatToolRegistry,
  dependencies: ChatToolDependencies,
): void {
  // The entries are functions and not finished tools. A new structure tool has to be added to this
  // list, because importing it does not register it.
  const tools = [
    getStoryStructure,
    getScenes,
    getNovelOutlineSnapshot,
    analyzeSceneSummaryAlignment,
    createAct,
    updateAct,
    deleteAct,
    reorderActs,
    createChapter,
    updateChapter,
    deleteChapter,
    moveChapter,
    reorderChapters,
    createScene,
    createSceneBeats,
    updateScene,
    deleteScene,
    moveScene,
    reorderScenes,
    applyOutlineBlueprint,
    splitScenesIntoChapters,
  ];
  for (const tool of tools) registry.register(tool(dependencies));
}
