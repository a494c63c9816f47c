/*
 * Checks which stored prompt `findDefaultPrompt` picks for the `chat` type, using small rows that
 * differ in type, library id and creation day. Each case runs on a list and on its reverse, so the
 * answer may not depend on the order of the rows.
 */
import { expect, test } from 'vitest';
import type { PromptType } from '../records/prompts';
import { findDefaultPrompt } from './default-prompt';

const prompt = (id: string, day: number, libraryId?: string, type: PromptType = 'chat') => ({
  id,
  type,
  libraryPromptId: libraryId ? `prompt_lib_${libraryId}` : null,
  createdAt: `2026-05-0${day}T10:00:00.000Z`,
});
const original = prompt('original', 2, 'chat_system_default');
const backup = prompt('backup', 3, 'chat_system_default');
/**
 * The oldest row with this library id, so it would win if copies were looked up before the rows
 * are filtered by type.
 */
const retyped = prompt('retyped', 1, 'chat_system_default', 'component');
const own = prompt('own', 2);
const special = prompt('special', 1, 'chat_brainstorm');

test.each([
  ['the original, not its backup', [backup, special, own, original], 'original'],
  ['the backup of a deleted original', [special, own, backup], 'backup'],
  ['the backup of an original that has another type now', [retyped, special, backup], 'backup'],
  [
    'the same one of two copies that were made in the same moment',
    [{ ...backup, id: 'second backup' }, backup],
    'backup',
  ],
  ['the oldest prompt without any copy', [own, special], 'special'],
  ['none without a prompt of the type', [retyped], undefined],
])('the default prompt is %s', (_, prompts, id) => {
  expect(findDefaultPrompt(prompts, 'chat')?.id).toBe(id);
  expect(findDefaultPrompt(prompts.toReversed(), 'chat')?.id).toBe(id);
});
