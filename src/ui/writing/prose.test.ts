import { expect, test } from 'vitest';
import { docToPlainText } from '#shared/documents/index';
import { resolveNovelSpellcheckSettings } from '../textcheck/spellcheck-settings';
import { proseReader } from './prose';

const settings = resolveNovelSpellcheckSettings(null);
settings.quoteStyle = 'angular';
settings.autocorrect.quotes.aiGeneratedProse = true;

test.each([
  ['One.\n\nTwo.', '', ['One.', 'Two.']],
  ['One.\nTwo.\r\n\r\n\r\n Three. ', '', ['One.', 'Two.', 'Three.']],
  ['"Come," she said.', '', ['«Come,» she said.']],
  [
    'Roses fade,\nviolets too.\n\nYours, Ann',
    'Red roses,\nblue violets.',
    ['Roses fade,\nviolets too.', 'Yours, Ann'],
  ],
])('%j is read as paragraphs', (text, source, paragraphs) => {
  const blocks = proseReader(settings, source)(text);
  expect(blocks.map((block) => docToPlainText({ type: 'doc', content: [block] }))).toEqual(paragraphs);
});
