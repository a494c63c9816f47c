/*
 * Checks the schemas of prompts, connections, chats and lore matches at their edges: which fields
 * may be absent, null or empty, which defaults are filled in, and what happens to unknown fields.
 * Tests of accepted input use `parse` and compare its output, while refusals go through
 * `safeParse`, which reports a failure instead of throwing. Several tests take one valid record
 * and change or omit a single field, so that this field decides the outcome.
 */
import { describe, expect, test } from 'vitest';
import { ChatBranchSlot, ChatConversation, ChatMessage } from './chat';
import { LoreMatchSyncRequest } from './lore-matches';
import { ModelCapabilities, ProviderConnection, ProviderModel } from './models';
import { ModelSettings, PromptInputPayload, PromptModelInput, PromptPatch, PromptPayload } from './prompts';

const stamp = '2026-01-02T03:04:05.678Z';
const times = { createdAt: stamp, updatedAt: stamp };

describe('prompts', () => {
  test('a new prompt has defaults, a patch has none', () => {
    expect(PromptPayload.parse({ name: 'Tidy', other: 1 })).toEqual({
      name: 'Tidy',
      type: 'chat',
      nsfw: false,
    });
    // The result must not gain `type` or `nsfw`: a default in a patch would look like a change to
    // a field that nobody touched.
    expect(PromptPatch.parse({ name: 'Tidy', __undoGroupId: 'g' })).toEqual({
      name: 'Tidy',
      __undoGroupId: 'g',
    });
    expect(PromptPayload.safeParse({ name: '' }).error?.issues[0]?.message).toBe('Name is required');
  });

  // Each row pairs settings with the message of their first issue, and undefined means that they
  // are accepted. A value may be null only while its setting is not enabled. Its range counts even
  // then: a temperature of 2 passes, but 2.5 is refused although `enabled` is false.
  test.each([
    [{ temperature: { enabled: true, value: 2 } }, undefined],
    [{ temperature: { value: null } }, undefined],
    [{ streaming: { enabled: true, value: false } }, undefined],
    [{ temperature: { enabled: true, value: null } }, 'Value is required when enabled.'],
    [{ streaming: { enabled: true } }, 'Value is required when enabled.'],
    [{ temperature: { enabled: false, value: 2.5 } }, expect.stringContaining('2')],
    [{ maxTokens: { value: 0 } }, expect.any(String)],
  ])('settings %j: %s', (settings, message) => {
    // On success there is no `error`, so the chain gives undefined and one assertion serves both
    // outcomes.
    expect(ModelSettings.safeParse(settings).error?.issues[0]?.message).toEqual(message);
  });

  test('empty keys and model ids are refused, missing ones are not', () => {
    const input = { promptId: 'p', name: 'Tone', type: 'checkbox' };
    const model = { promptId: 'p', connectionId: 'c' };
    expect(PromptInputPayload.safeParse(input).success).toBe(true);
    // An empty string does not stand for a missing value: the key has to be left out, and the
    // model id below can be null.
    expect(PromptInputPayload.safeParse({ ...input, key: '' }).success).toBe(false);
    expect(PromptModelInput.safeParse({ ...model, modelId: null }).success).toBe(true);
    expect(PromptModelInput.safeParse({ ...model, modelId: '' }).success).toBe(false);
  });
});

test('a stored connection gets defaults, but needs the time of its last test', () => {
  const stored = {
    ...{ id: 'c', providerKey: 'ollama', name: 'Home', position: 0, enabled: true, enableStreaming: true },
    ...times,
  };
  // Null is enough for `lastTestedAt`, but the bare `stored` record, which lacks the field, fails
  // below.
  expect(ProviderConnection.parse({ ...stored, lastTestedAt: null })).toMatchObject({
    moderated: false,
    settings: {},
    lastStatus: 'disconnected',
  });
  expect(ProviderConnection.safeParse(stored).success).toBe(false);
  expect(ProviderModel.parse({ id: 'm', name: 'M' }).traits).toEqual({});
  expect(ModelCapabilities.safeParse({ reasoning: { allowedOptions: [] } }).success).toBe(false);
});

test('a message keeps unknown metadata and drops unknown fields', () => {
  // The extra keys lie at two depths, `mood` at the top and `cached` inside `tokenUsage`, so both
  // objects have to let them through.
  const metadataJson = { mood: 'dry', tokenUsage: { promptTokens: 3, cached: 1 } };
  const message = {
    id: 'm',
    conversationId: 'c',
    branchId: 'b',
    role: 'user',
    content: '',
    isStale: false,
    ...times,
  };
  expect(ChatMessage.parse({ ...message, metadataJson, other: 1 })).toEqual({ ...message, metadataJson });
});

test('required fields and defaults of chats, branch slots and lore matches', () => {
  // `novelId` is left out here, because the two checks below differ only in that field: null
  // passes, its absence does not.
  const chat = { id: 'c', title: 'T', userRenamed: false, characterLoreEntryId: null, ...times };
  expect(ChatConversation.parse({ ...chat, novelId: null }).kind).toBe('standard');
  expect(ChatConversation.safeParse(chat).success).toBe(false);
  const slot = { slotId: 's', anchorMessageId: 'm', selectedVariantBranchId: 'a', variantBranchIds: ['a'] };
  expect(ChatBranchSlot.safeParse(slot).success).toBe(false);
  const match = { loreEntryId: 'l', startIndex: 0, endIndex: 3, matchedText: 'Ann' };
  // Defaults are filled in at two levels, `sourceType` on the request and `isManual` on the match
  // inside the list.
  expect(LoreMatchSyncRequest.parse({ matches: [match] })).toEqual({
    sourceType: 'manuscript',
    matches: [{ ...match, isManual: false }],
  });
});
