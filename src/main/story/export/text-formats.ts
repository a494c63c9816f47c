import type { ExportBlock } from './blocks';

const markdownBlocks: Record<ExportBlock['kind'], (text: string) => string> = {
  title: (text) => `# ${text}`,
  author: (text) => `_${text}_`,
  act: (text) => `\n## ${text}`,
  chapter: (text) => `\n### ${text}`,
  scene: (text) => `\n#### ${text}`,
  divider: () => '\n***',
  // The dash at the start of a line of dialogue would begin a list in Markdown.
  prose: (text) => `\n${text.replace(/^[-+*>#](?= )/gm, '\\$&')}`,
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
