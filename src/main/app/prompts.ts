import type { LlmService } from '../llm/generation';
import { seedPromptLibrary } from '../prompts/library/seed';
import { AiOrchestrator } from '../prompts/orchestrator';
import { PromptLibraryModel } from '../prompts/prompt-library';
import { PromptInputsModel, PromptMessagesModel, PromptModelsModel } from '../prompts/prompt-parts';
import type { PromptsModel } from '../prompts/prompts';
import type { Database } from '../storage/database';
import { readBundledLibrary } from './bundled-library';

export function buildPrompts(db: Database, prompts: PromptsModel, llm: LlmService) {
  return {
    orchestrator: new AiOrchestrator(db, prompts, llm),
    promptLibrary: new PromptLibraryModel(db),
    promptInputs: new PromptInputsModel(db, prompts),
    promptMessages: new PromptMessagesModel(db, prompts),
    promptModels: new PromptModelsModel(db, prompts),
  };
}

/** Brings the stored library in step with the one that this version ships. */
export function updatePromptLibrary(db: Database): void {
  seedPromptLibrary(db, readBundledLibrary());
}
