import type { ExportBlock } from './blocks';

/**
 * Characters of a text that Markdown would take for its own, and that would vanish or change the text. Signs around words, as
 * in "*so*", are none of them, because writers who type them want the emphasis.
 */
const markdownSigns = new RegExp(
  [
    // The dash before a line of dialogue would begin a list, the "#" of a scene break a heading, and ">" a quote. In Pandoc, the
    // first sign of "~ ~ ~" and ": Ann" would make the paragraph above them a heading too, and that of "| Ann |" would vanish.
    /^(?:[-+*~:|]|#{1,6})(?=[ \t]|$)|^>/,
    // The year in "1914. War." would begin a numbered list, in which the next year is 1915. Pandoc also reads "II. Dusk",
    // "a) Yes" and "(1) Yes" as lists, but not "M. Dupont".
    /[.)](?<=^\(?(?:\d+|[a-z]|[A-Z](?!\. \S)|[ivxlcdm]+|[IVXLCDM]{2,}).)(?=[ \t]|$)/,
    // The scene break "~~~" or "```" would make all text below it code.
    /^(?:~~~|```)/,
    // The answer in "[Ann]: Yes." would be the address of a link, which is not shown. Pandoc takes longer answers for one too.
    /^\[(?=.*\]:)/,
    // Dashes would make the line above them a heading, or with ":" or "|" the head of a table.
    /^[-=:|](?<=\n.)(?=[-=:| ]*$)/,
    // The asterisks in "f**k" would make the letters up to the next ones bold.
    /\*(?<=\p{L}\*+)(?=\**\p{L})/u,
    // The name in "<Ann> Yes." would be a tag.
    /<(?=[A-Za-z/!?])/,
    // The letters in "&lt;" would become "<".
    /&(?=#?[a-z\d]+;)/,
    // The backslash in "¯\_(ツ)_/¯" would vanish, and in Pandoc all of "\new". Once it is kept, the underscores would be taken
    // for emphasis.
    /\\|_(?<=\\_)/,
  ]
    .map(({ source }) => source)
    .join('|'),
  'gmu',
);

const markdownBlocks: Record<ExportBlock['kind'], (text: string) => string> = {
  title: (text) => `# ${text}`,
  author: (text) => `_${text}_`,
  act: (text) => `\n## ${text}`,
  chapter: (text) => `\n### ${text}`,
  scene: (text) => `\n#### ${text}`,
  divider: () => '\n***',
  // Two spaces at the end of a line keep the next one from joining it.
  prose: (text) => `\n${text.replace(/[ \t]*\n[ \t]*/g, '  \n').replace(markdownSigns, '\\$&')}`,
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
