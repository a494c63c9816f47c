import { expect, test } from 'vitest';
import type { PromptType } from '../records/prompts';
import { findDefaultPrompt } from './default-prompt';

const prompt = (id: string, day: number, libraryId?: string, type: PromptType = 'text_enhancement') => ({
  id,
  type,
  libraryPromptId: libraryId ? `prompt_lib_${libraryId}` : null,
  createdAt: `2026-05-0${day}T10:00:00.000Z`,
});
const original = prompt('r', 2, 'rewrite');
const backup = prompt('c', 3, 'rewrite');
const retyped = prompt('a', 1, 'rewrite', 'chat');
const own = prompt('own', 2);
const proofreader = prompt('p', 1, 'rewrite_correct');

test.each([
  ['the original, not its backup', [backup, proofreader, own, original], 'r'],
  ['the backup of a deleted original', [proofreader, own, backup], 'c'],
  ['the backup of an original that has another type now', [retyped, proofreader, backup], 'c'],
  ['the same one of two copies that were made in the same moment', [{ ...backup, id: 'd' }, backup], 'c'],
  ['the oldest prompt without any copy', [own, proofreader], 'p'],
  ['none without a prompt of the type', [retyped], undefined],
])('the default prompt is %s', (_, prompts, id) => {
  expect(findDefaultPrompt(prompts, 'text_enhancement')?.id).toBe(id);
  expect(findDefaultPrompt(prompts.toReversed(), 'text_enhancement')?.id).toBe(id);
});
