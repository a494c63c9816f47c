import { childNodes, type DocumentNode, plainTextToDoc, WRITTEN_DIVIDER } from '#shared/documents/index';
import type { SpellcheckSettings } from '#shared/records/textcheck';
import { applySmartPunctuation, buildTypographyConfig } from '../editor/smart-punctuation';
import { readEmphasis } from './emphasis';

/**
 * Creates a function that converts a model's prose to paragraphs, in the novel's own punctuation. Every line is a
 * paragraph, unless `source` has line breaks within its paragraphs, as a letter or a song does.
 */
export function proseReader(settings: SpellcheckSettings | null, source = '') {
  const typography = settings && buildTypographyConfig(settings, 'aiGeneratedProse');
  const hasLinesWithin = /\S\n\S/.test(source);
  // The writer may use such signs as they stand. The model then repeats them.
  const mayBeMarkdown = !/[*#]|---/.test(source);
  return (text: string): DocumentNode[] => {
    const divided = mayBeMarkdown ? text.replace(MARKDOWN_DIVIDER, WRITTEN_DIVIDER) : text;
    const written = typography ? applySmartPunctuation(divided, typography) : divided;
    const lines = written.split(/\r?\n/).map((line) => line.trim());
    const paragraphs = hasLinesWithin ? lines.join('\n') : lines.join('\n\n');
    const blocks = plainTextToDoc(paragraphs.trim()).content;
    return mayBeMarkdown ? blocks.map(readMarkdown) : blocks;
  };
}

const MARKDOWN_DIVIDER = /^[ \t]*([-*_])(?:[ \t]*\1){2,}[ \t]*$/gm;

/**
 * Many models write emphasis and headings as Markdown, whatever the prompt says. Lists are no part of prose: a line that
 * begins with a dash is speech.
 */
function readMarkdown(paragraph: DocumentNode): DocumentNode {
  const inline = childNodes(paragraph);
  const text = inline.length === 1 ? inline[0]!.text! : '';
  if (!inline.length || text === WRITTEN_DIVIDER) return paragraph;
  const [, marker, title] = /^(#{1,6})\s+(.+)$/.exec(text) ?? [];
  if (marker && title)
    return {
      type: 'heading',
      attrs: { level: Math.min(marker.length, 3) },
      content: readEmphasis(title),
    };
  return {
    ...paragraph,
    content: inline.flatMap((node) => (node.text ? readEmphasis(node.text) : node)),
  };
}
