import { type DocumentNode, plainTextToDoc } from '#shared/documents/index';
import type { SpellcheckSettings } from '#shared/records/textcheck';
import { applySmartPunctuation, buildTypographyConfig } from '../editor/smart-punctuation';

/**
 * Creates a function that converts a model's prose to paragraphs, in the novel's own punctuation. Every line is a
 * paragraph, unless `source` has line breaks within its paragraphs, as a letter or a song does.
 */
export function proseReader(settings: SpellcheckSettings | null, source = '') {
  const typography = settings && buildTypographyConfig(settings, 'aiGeneratedProse');
  const hasLinesWithin = /\S\n\S/.test(source);
  return (text: string): DocumentNode[] => {
    const written = typography ? applySmartPunctuation(text, typography) : text;
    const lines = written.split(/\r?\n/).map((line) => line.trim());
    const paragraphs = hasLinesWithin ? lines.join('\n') : lines.join('\n\n');
    return plainTextToDoc(paragraphs.trim()).content;
  };
}
