import { expect, test } from 'vitest';
import { richTextToMarkdown } from '#shared/documents/index';
import { openChatTools } from '../../../../test/support/chat-tools';
import { paragraph } from '../../../../test/support/small-novel';

const together = (...texts: string[]) => ({
  type: 'doc' as const,
  content: texts.flatMap((text) => paragraph(text).content!),
});

test.each<[what: string, written: object, together: string, isTold?: boolean]>([
  ['a document', { contentJson: paragraph('Ann sinks.') }, 'Ann sinks.\n\nShe hums.'],
  ['an empty text', { contentText: null }, 'She hums.'],
  ['no document', { contentJson: null }, 'She hums.'],
  ['what the writer has changed too', { contentText: 'Ann sinks.' }, 'Ann walks.\n\nShe hums.', true],
])('beside what is typed comes %s', async (_, written, text, isTold = false) => {
  const { story, begin } = openChatTools({ a: 'Ann rows.' });
  const reply = begin();
  await reply.execute({}, { tool: 'get_scenes', parameters: { ids: ['a'] } });
  story.scenes.update('a', { content: together(isTold ? 'Ann walks.' : 'Ann rows.', 'She hums.') });
  const answer = await reply.execute({}, { tool: 'update_scene', parameters: { id: 'a', ...written } });
  expect(richTextToMarkdown(story.scenes.getOne('a')!.content).trim()).toBe(text);
  expect(JSON.stringify(answer).includes('Theirs stay')).toBe(isTold);
});
