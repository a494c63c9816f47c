/*
 * Fills a registry with the chat tools, passing the same registry and dependencies to one
 * registering function per group of tools. The plugin and the registry class are exported again
 * here, so that callers can import them along with it.
 */
import { registerLoreChatTools } from './lore';
import { registerNoteChatTools } from './notes';
import type { ChatToolRegistry } from './registry';
import { registerSceneSearchChatTools } from './scene-search';
import { registerStructureChatTools } from './structure';
import type { ChatToolDependencies } from './tool';

export { ChatToolsPlugin } from './plugin';
export { ChatToolRegistry } from './registry';

/** Registers all tools, in the order in which models see them. */
export function registerChatTools(registry: ChatToolRegistry, dependencies: ChatToolDependencies): void {
  registerLoreChatTools(registry, dependencies);
  registerNoteChatTools(registry, dependencies);
  registerSceneSearchChatTools(registry, dependencies);
  registerStructureChatTools(registry, dependencies);
}
