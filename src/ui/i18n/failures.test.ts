/*
 * Renders broken templates and checks that translateFailure leaves no English in their error
 * messages.
 */
import { expect, test } from 'vitest';
import { Template } from '#shared/prompts/language/index';
import { translateFailure } from './failures';
import { createTexts } from './index';

const ukrainian = createTexts('uk');

test.each([
  '{nobody}',
  '{nobody()}',
  '{message()}',
  '{nothing.title}',
  '{include()}',
  '{include("Nowhere")}',
  '{include("Itself")}',
  '{local()}',
  '{local(message)}',
  '{#if message} open',
  '{! open',
  '{message',
  '{}',
  '{#if }{#endif}',
  '{#if message',
  '{#if message}{#elseif',
  '{1 +}',
  '{#if 1 +}{#endif}',
  '{#if 1}{#elseif 1 +}{#endif}',
  '{wordCount(message}',
  '{)}',
  '{message.1}',
  '{message ~ 1}',
  '{"a\nb"}',
])('%j is completely translated into Ukrainian', async (text) => {
  // 'Itself' includes itself without end; other names resolve to nothing.
  const promptResolver = (name: string) => (name === 'Itself' ? '{include("Itself")}' : undefined);
  // Starting from a resolved promise also turns errors thrown by the constructor into rejections.
  // A template that renders without error yields text lacking the prefix, so the test fails.
  const failure = await Promise.resolve()
    .then(() => new Template(text).renderAsync({ message: 'Rain', nothing: null }, { promptResolver }))
    .then(String, ({ message }: Error) => `System message 1: ${message}`);
  const translated = translateFailure(failure, ukrainian);
  expect(translated).toMatch(/^Системне повідомлення 1: /);
  // Quoted parts and include calls may keep Latin letters from the template.
  expect(translated.replace(/«.*?»|include\(.*?\)/g, '')).not.toMatch(/[a-z]/i);
});
