/*
 * Creates the tools of the scene search with the given dependencies and registers them one after
 * the other in the registry of chat tools.
 */
import type { ChatToolRegistry } from '../registry';
import type { ChatToolDependencies } from '../tool';
import { searchScenesByLabel, searchScenesByPov } from './by-label-and-pov';
import { searchScenesByPhrase, searchStructureByPhrase } from './by-phrase';

export function registerSceneSearchChatTools(
  registry: ChatToolRegistry,
  dependencies: ChatToolDependencies,
): void {
  for (const tool of [searchScenesByPhrase, searchScenesByLabel, searchScenesByPov, searchStructureByPhrase])
    registry.register(tool(dependencies));
}
