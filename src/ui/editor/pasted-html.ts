import { DOMParser as BlockParser, Fragment, Slice } from '@tiptap/pm/model';
import type { Selection } from '@tiptap/pm/state';
import type { EditorView } from '@tiptap/pm/view';
import { PastedTextParser } from './pasted-paragraphs';
import { pluginExtension } from './plugin-extension';

/** Cleans HTML from word processors and web pages: lists stay lists, and styles and scripts go away. */
export const PastedHtml = pluginExtension('pastedHtml', ({ schema }) => ({
  props: {
    transformPastedHTML: cleanPastedHtml,
    clipboardParser: new PastedTextParser(schema, BlockParser.fromSchema(schema).rules),
    handlePaste: (view, _, slice) => pasteAligned(view, slice),
    transformCopied: (slice, { state }) => withoutAlignment(slice, state.selection),
  },
}));

/**
 * Pastes a text whose first line is centred or at the right, and gets a paragraph for itself. Without this, its words would be
 * aligned like the line in which the caret was, even if that was empty.
 */
function pasteAligned(view: EditorView, slice: Slice): boolean {
  const { tr, selection } = view.state;
  const line = slice.content.firstChild;
  if (!line?.attrs.textAlign || !selection.$from.parent.isTextblock) return false;
  const place = selection.$from.before();
  tr.replaceSelection(slice);
  if (tr.doc.nodeAt(place)?.textContent !== line.textContent) return false;
  tr.setNodeAttribute(place, 'textAlign', line.attrs.textAlign);
  view.dispatch(tr.scrollIntoView().setMeta('paste', true).setMeta('uiEvent', 'paste'));
  return true;
}

/** Copies words from within a line without its alignment, because they would bring it along to an empty line. */
function withoutAlignment(slice: Slice, { $from }: Selection): Slice {
  const { content, openStart, openEnd } = slice;
  const line = content.firstChild;
  const isWithin = openStart > 0 && content.childCount === 1 && content.size < $from.parent.nodeSize;
  if (!isWithin || line?.type.name !== 'paragraph') return slice;
  const words = line.type.create({ ...line.attrs, textAlign: null }, line.content);
  return new Slice(Fragment.from(words), openStart, openEnd);
}

/** The limit for quotes in quotes, lists in lists and sections in sections. Deeper ones are unwrapped. */
const MAX_DEPTH = 20;
const tooDeepSelector = [
  'blockquote '.repeat(MAX_DEPTH),
  `${'li '.repeat(MAX_DEPTH)} :is(ul, ol, li)`,
  'div[data-type] '.repeat(MAX_DEPTH),
].join();

const leftovers = 'style, script, meta, title, img, svg, button, o\\:p, br.Apple-interchange-newline';

function cleanPastedHtml(html: string): string {
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  const tooDeep = body.querySelectorAll(tooDeepSelector);
  for (const nested of tooDeep) nested.replaceWith(...nested.childNodes);
  // A copy from this editor is clean already. Its depth is checked anyway, since any page can claim to be a copy.
  if (html.includes('data-pm-slice')) return tooDeep.length ? body.innerHTML : html;
  for (const leftover of body.querySelectorAll(leftovers)) leftover.remove();
  for (const element of body.querySelectorAll('[id]')) element.removeAttribute('id');
  // Some programs write the alignment as an attribute. Whether prose is justified is a setting of the novel.
  for (const { style, align } of body.querySelectorAll<HTMLDivElement>('[align], [style*=text-align]')) {
    style.textAlign ||= align;
    if (!['center', 'right'].includes(style.textAlign)) style.textAlign = '';
  }
  listsFromParagraphs(body);
  for (const paragraph of body.querySelectorAll('p')) {
    if (!paragraph.textContent?.trim()) paragraph.replaceChildren();
  }
  linesFromTableRows(body);
  for (const lineBreak of body.querySelectorAll('p + br, br:has(+ p), br[style*=page-break]')) {
    lineBreak.replaceWith(document.createElement('p'));
  }
  // A message on a page is often one text, whose line ends are shown.
  const hasShownLineEnds =
    body.querySelector('[style*="white-space: pre"]') && body.textContent.trim().includes('\n');
  return hasShownLineEnds || body.querySelector(notInLine) ? body.innerHTML : asCopiedWords(body.innerHTML);
}

const notInLine = ':not(a, b, em, font, i, mark, s, span, strong, u)';
const block = `${notInLine}:not(br)`;

/**
 * Marks words from within a line like a copy from this editor, which keeps the spaces at their ends. Otherwise they would
 * stick to their neighbours.
 */
function asCopiedWords(html: string): string {
  const [, words = html] = /<!--StartFragment-->(.*)<!--EndFragment-->/s.exec(html) ?? [];
  return `<p data-pm-slice="1 1 []">${words.replace(/[ \t\r\n]+/g, ' ')}</p>`;
}

/**
 * Writes each row of a table in one line. The paragraphs of a row stay if it has only one filled cell, or a cell with several
 * of them, because such a table only arranges text on a page, for example in columns.
 */
function linesFromTableRows(body: HTMLElement) {
  for (const row of body.querySelectorAll('tr')) {
    const cells = [...row.cells].filter(isFilled);
    const isLine = cells.length !== 1 && !cells.some(hasParagraphs);
    const line = document.createElement(isLine ? 'p' : 'div');
    for (const cell of cells) line.append(...cell.childNodes, ' ');
    if (isLine) {
      for (const part of line.querySelectorAll(block)) part.replaceWith(...part.childNodes, ' ');
    }
    row.replaceWith(line);
  }
}

const isFilled = ({ textContent }: Element) => Boolean(textContent?.trim());

const hasParagraphs = (cell: Element) =>
  [...cell.querySelectorAll(block)].filter((part) => isFilled(part) && !part.querySelector(block)).length > 1;

/** Word processors write a list as paragraphs, each with its bullet or number in front. */
function listsFromParagraphs(body: HTMLElement) {
  for (const paragraph of body.querySelectorAll<HTMLElement>('p[style*="mso-list"]')) {
    const marker = [...paragraph.querySelectorAll('span')].find((span) =>
      span.getAttribute('style')?.includes('mso-list:Ignore'),
    );
    const tag = /^\s*\(?[\p{L}\d]+[.)]/u.test(marker?.textContent ?? '') ? 'ol' : 'ul';
    marker?.remove();
    const previous = paragraph.previousElementSibling;
    const list = previous?.matches(`${tag}[data-pasted]`) ? previous : document.createElement(tag);
    list.setAttribute('data-pasted', '');
    if (list !== previous) paragraph.before(list);
    const item = document.createElement('li');
    list.append(item);
    item.append(paragraph);
  }
}
