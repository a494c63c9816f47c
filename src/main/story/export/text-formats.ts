import type { ExportBlock } from './blocks';

/**
 * Characters of a text that Markdown would take for its own: the dash before a line of dialogue, which begins a list, the
 * "#" or "~~~" of a scene break, the asterisks in "f**k", and the brackets around the names in a chat.
 */
const markdownSigns = /^(?:[-+*>]|#{1,6})(?= |$)|^~~~|\*(?<=\p{L}\*+)(?=\**\p{L})|<(?=[A-Za-z/])/gmu;

const markdownBlocks: Record<ExportBlock['kind'], (text: string) => string> = {
  title: (text) => `# ${text}`,
  author: (text) => `_${text}_`,
  act: (text) => `\n## ${text}`,
  chapter: (text) => `\n### ${text}`,
  scene: (text) => `\n#### ${text}`,
  divider: () => '\n***',
  prose: (text) => `\n${text.replace(markdownSigns, '\\$&')}`,
};

export function renderMarkdown(blocks: ExportBlock[]): string {
  return `${blocks
    .map(({ kind, text }) => markdownBlocks[kind](text))
    .join('\n')
    .trimEnd()}\n`;
}

const htmlBlocks: Record<ExportBlock['kind'], (text: string) => string> = {
  title: (text) => `<h1>${text}</h1>`,
  author: (text) => `<p><em>${text}</em></p>`,
  act: (text) => `<h2>${text}</h2>`,
  chapter: (text) => `<h3>${text}</h3>`,
  scene: (text) => `<h4>${text}</h4>`,
  divider: () => '<p class="scene-divider">***</p>',
  prose: (text) => `<p>${text.replaceAll('\n', '<br />')}</p>`,
};

export function renderHtml(blocks: ExportBlock[]): string {
  return blocks.map(({ kind, text }) => htmlBlocks[kind](escapeHtml(text))).join('\n');
}

export function escapeHtml(text: string): string {
  return text
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('"', '&quot;')
    .replaceAll("'", '&#39;');
}
