/*
 * Turns the body of a sample scene into an editor document in two steps. First the text is cut at
 * lines that open a beat or section, and the parts are kept in their order; inside such a block,
 * YAML metadata stands above the first --- line and Markdown below it. Then the Markdown of each
 * part is converted, and its nodes are either added directly or wrapped in a block node. Prompt
 * and beat ids come from callbacks, so nothing here touches the database.
 */
import { type FilledDocument, markdownTextToDoc } from '#shared/documents/index';
import { isJsonObject } from '#shared/json-object';
import { parseYaml } from './yaml';

/** A part of a sample scene: Markdown text, or a block of the editor that Markdown does not have. */
export type SampleDirectiveBlock =
  | { kind: 'markdown'; markdown: string }
  | { kind: 'beat'; metadata: BeatMetadata; markdown: string }
  | { kind: 'section'; metadata: SectionMetadata; markdown: string };

interface BeatMetadata {
  id: string;
  promptLibraryId: string;
  collapsed?: boolean;
  inputs?: unknown;
}

interface SectionMetadata {
  title?: string;
  color?: string;
  collapsed?: boolean;
  hideFromAi?: boolean;
  excludeFromWordCount?: boolean;
}

/**
 * A marker must start in the first column, and only whitespace may follow it. An indented :::beat
 * therefore stays ordinary text.
 */
const OPENER = /^:::(beat|section)\s*$/;
const CLOSER = /^:::\s*$/;

/** Splits a scene into text and blocks. Blocks cannot be nested. */
export function parseSampleDirectives(body: string, path: string): SampleDirectiveBlock[] {
  const lines = body.replace(/\r\n?/g, '\n').trim().split('\n');
  const blocks: SampleDirectiveBlock[] = [];
  let text: string[] = [];
  const endText = () => {
    const markdown = text.join('\n').trim();
    // Blank text gives no part, so two directives in a row have nothing between them and a blank
    // scene gives an empty list.
    if (markdown) blocks.push({ kind: 'markdown', markdown });
    text = [];
  };
  for (let at = 0; at < lines.length; at += 1) {
    const kind = OPENER.exec(lines[at]!)?.[1];
    if (!kind) {
      text.push(lines[at]!);
      continue;
    }
    endText();
    // The first closing line after the opener ends the block. Another opener before it is just a
    // line of this block.
    const end = lines.findIndex((line, index) => index > at && CLOSER.test(line));
    if (end < 0) throw new Error(`${path} has an unterminated :::${kind} directive.`);
    blocks.push(parseDirective(kind, lines.slice(at + 1, end), path));
    // Continues behind the closing line: with the opener at index 3 and the closer at 8, the next
    // line read is 9.
    at = end;
  }
  endText();
  return blocks;
}

function parseDirective(kind: string, lines: string[], path: string): SampleDirectiveBlock {
  const directive = `${path} ${kind} directive`;
  const separator = lines.findIndex((line) => line.trim() === '---');
  if (separator < 0) throw new Error(`${directive} is missing a --- separator between metadata and body.`);
  const yaml = lines.slice(0, separator).join('\n').trim();
  if (!yaml) throw new Error(`${directive} is missing metadata.`);
  const metadata: unknown = parseYaml(yaml);
  if (!isJsonObject(metadata)) throw new Error(`${directive} must be a YAML object.`);
  const markdown = lines
    .slice(separator + 1)
    .join('\n')
    .trim();
  // Only the object shape has been checked. The cast takes the fields, such as id and
  // promptLibraryId, as the YAML gives them.
  return { kind, metadata, markdown } as unknown as SampleDirectiveBlock;
}

export function buildSampleSceneDocument(
  blocks: SampleDirectiveBlock[],
  promptOf: (libraryPromptId: string) => string,
  beatIdOf: (key: string) => string,
): FilledDocument {
  const content = blocks.flatMap((block) => {
    const { content } = markdownTextToDoc(block.markdown);
    if (block.kind === 'markdown') return content;
    const { collapsed = false } = block.metadata;
    if (block.kind === 'beat') {
      const { id, promptLibraryId, inputs = null } = block.metadata;
      const attrs = { id: beatIdOf(id), collapsed, prompt: promptOf(promptLibraryId), inputs };
      return [{ type: 'beat', attrs, content }];
    }
    const { title, color = 'blue', hideFromAi = false, excludeFromWordCount = false } = block.metadata;
    const attrs = { title, color, collapsed, hideFromAi, excludeFromWordCount };
    return [{ type: 'collapsible', attrs, content }];
  });
  return { type: 'doc', content };
}
