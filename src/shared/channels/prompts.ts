import type { ListParams, ListResult } from '../records/common';
import type { PromptChangedEvent } from '../records/events';
import type {
  LibraryPrompt,
  Prompt,
  PromptInput,
  PromptInputPatch,
  PromptInputPayload,
  PromptMessage,
  PromptMessagePatch,
  PromptMessagePayload,
  PromptModel,
  PromptModelInput,
  PromptModelPatch,
  PromptNeed,
  PromptPatch,
  PromptPayload,
} from '../records/prompts';
import { area, askFor, type Done, type One, push, records } from './define';

export const promptLibrary = area('prompt-library', {
  getList: askFor<ListParams | undefined, ListResult<LibraryPrompt>>(),
  getOne: askFor<string, One<LibraryPrompt | null>>(),
  addToMyPrompts: askFor<string, One<Prompt>>(),
});

export const prompts = area('prompts', {
  ...records<Prompt, PromptPayload, PromptPatch>(),
  duplicate: askFor<string, One<Prompt>>(),
  getMissingComponents: askFor<string, One<string[]>>(),
  getUntold: askFor<string, One<PromptNeed[]>>(),
  exportToEncoded: askFor<string, One<{ encoded: string }>>(),
  importFromEncoded: askFor<string | { encoded: string }, One<Prompt>>(),
  onChange: push<PromptChangedEvent>('prompts:changed'),
});

export const promptModels = area('promptModels', {
  ...records<PromptModel, PromptModelInput, PromptModelPatch>(),
  clone: askFor<{ id: string; name?: string }, One<PromptModel>>(),
  reorder: askFor<{ promptId: string; orderedIds: string[] }, Done>(),
});

export const promptInputs = area('prompt-inputs', {
  ...records<PromptInput, PromptInputPayload, PromptInputPatch>(),
  reorder: askFor<{ promptId: string; orderedInputIds: string[] }, Done>(),
});

export const promptMessages = area('prompt-messages', {
  ...records<PromptMessage, PromptMessagePayload, PromptMessagePatch>(),
  reorder: askFor<{ promptId: string; orderedMessageIds: string[] }, Done>(),
});
