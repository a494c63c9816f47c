/*
 * Builds the services that work with prompts on top of a prompts model and a language model
 * service made by the caller, and separately fills the stored library from the bundled one.
 */
import type { LlmService } from '../llm/generation';
import { seedPromptLibrary } from '../prompts/library/seed';
import { AiOrchestrator } from '../prompts/orchestrator';
import { PromptLibraryModel } from '../prompts/prompt-library';
import { PromptInputsModel, PromptMessagesModel, PromptModelsModel } from '../prompts/prompt-parts';
import type { PromptsModel } from '../prompts/prompts';
import type { Database } from '../storage/database';
import { readBundledLibrary } from './bundled-library';
import type { ProgramContext } from './services';

/**
 * The orchestrator and the models of inputs, messages and prompt models all get the same prompts
 * instance. The library model needs only the database.
 */
export function buildPrompts({ db, unsentRequests }: ProgramContext, prompts: PromptsModel, llm: LlmService) {
  return {
    orchestrator: new AiOrchestrator(db, prompts, llm, unsentRequests.savePages),
    promptLibrary: new PromptLibraryModel(db),
    promptInputs: new PromptInputsModel(db, prompts),
    promptMessages: new PromptMessagesModel(db, prompts),
    promptModels: new PromptModelsModel(db, prompts),
  };
}

/** Updates the stored prompt library to that of this version. */
export function updatePromptLibrary(db: Database): void {
  seedPromptLibrary(db, readBundledLibrary());
}
