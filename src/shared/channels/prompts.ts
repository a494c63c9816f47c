/*
 * Declares the requests for the prompt library and for the user's own prompts with their models,
 * inputs and messages. A library prompt is only read here; `addToMyPrompts` answers with an
 * ordinary prompt, which the other areas then work on. Changes are writes, so their handlers run
 * in the order of the requests.
 */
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
import { area, type Done, type One, push, records, requestWith, write } from './define';

export const promptLibrary = area('prompt-library', {
  getList: requestWith<ListParams | undefined, ListResult<LibraryPrompt>>(),
  getOne: requestWith<string, One<LibraryPrompt | null>>(),
  addToMyPrompts: write<string, One<Prompt>>(),
});

/**
 * The two `getMissing` requests only report gaps and change nothing. An import accepts the bare
 * text or the object that `exportToEncoded` returns as its data.
 */
export const prompts = area('prompts', {
  ...records<Prompt, PromptPayload, PromptPatch>(),
  duplicate: write<{ id: string; name?: string }, One<Prompt>>(),
  getMissingComponents: requestWith<string, One<string[]>>(),
  /** The parts of a request that the prompt does not pass on to the model. */
  getMissingContext: requestWith<string, One<PromptNeed[]>>(),
  exportToEncoded: requestWith<string, One<{ encoded: string }>>(),
  importFromEncoded: write<string | { encoded: string }, One<Prompt>>(),
  onChange: push<PromptChangedEvent>('prompts:changed'),
});

/**
 * The prefix is written in camel case, so the channel is `promptModels:clone`, unlike the
 * hyphenated prefixes of the neighbouring areas.
 */
export const promptModels = area('promptModels', {
  ...records<PromptModel, PromptModelInput, PromptModelPatch>(),
  clone: write<{ id: string; name?: string }, One<PromptModel>>(),
  reorder: write<{ promptId: string; orderedIds: string[] }, Done>(),
});

export const promptInputs = area('prompt-inputs', {
  ...records<PromptInput, PromptInputPayload, PromptInputPatch>(),
  reorder: write<{ promptId: string; orderedInputIds: string[] }, Done>(),
});

export const promptMessages = area('prompt-messages', {
  ...records<PromptMessage, PromptMessagePayload, PromptMessagePatch>(),
  reorder: write<{ promptId: string; orderedMessageIds: string[] }, Done>(),
});
