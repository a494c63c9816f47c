import { type DocumentNode, plainTextToDoc } from '#shared/documents/index';
import type { SpellcheckSettings } from '#shared/records/textcheck';
import { applySmartPunctuation, buildTypographyConfig } from '../editor/smart-punctuation';

/**
 * Reads prose for the manuscript: in the novel's own punctuation, every line a paragraph. Where the lines of `source`
 * stand within paragraphs, as in a letter or a song, those of its new version do too.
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
