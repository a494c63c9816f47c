/*
 * Connects every group of channels to one router. Each function receives the same router and
 * services, and picks the services it needs.
 */
import type { Router } from '../router';
import type { Services } from '../services';
import { registerAi } from './ai';
import { registerChat } from './chat';
import { registerExport } from './export';
import { registerLabels, registerLanguages } from './labels';
import { registerLore } from './lore';
import { registerModels } from './models';
import { registerNovels } from './novels';
import { registerPrompts } from './prompts';
import { registerSearch } from './search';
import { registerRevisions, registerSceneLinks, registerStructure } from './structure';
import { registerTextCheck } from './text-check';
import { registerUndo } from './undo';

/**
 * The calls run one after another and nothing is awaited, so an error in one keeps the later
 * groups from being registered. A new group answers only once its function is called here.
 */
export function registerChannels(router: Router, services: Services): void {
  registerNovels(router, services);
  registerExport(router, services);
  registerStructure(router, services);
  registerSceneLinks(router, services);
  registerRevisions(router, services);
  registerLore(router, services);
  registerLabels(router, services);
  registerLanguages(router, services);
  registerPrompts(router, services);
  registerModels(router, services);
  registerAi(router, services);
  registerChat(router, services);
  registerUndo(router, services);
  registerSearch(router, services);
  registerTextCheck(router, services);
}
