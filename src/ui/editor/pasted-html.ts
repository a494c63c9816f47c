import { Extension } from '@tiptap/core';
import { Plugin, PluginKey } from '@tiptap/pm/state';

/** Text from word processors and from the web arrives as prose: lists as lists, no leftovers of its old page. */
export const PastedHtml = Extension.create({
  name: 'pastedHtml',

  addProseMirrorPlugins: () => [
    new Plugin({ key: new PluginKey('pastedHtml'), props: { transformPastedHTML: cleanPastedHtml } }),
  ],
});

/** Quotes in quotes, lists in lists, sections in sections: from this level on nobody follows them any more. */
const DEEPEST = 20;
const tangle = [
  'blockquote '.repeat(DEEPEST),
  `${'li '.repeat(DEEPEST)} :is(ul, ol, li)`,
  'div[data-type] '.repeat(DEEPEST),
].join();

const leftovers = 'style, script, meta, title, img, svg, button, o\\:p, br.Apple-interchange-newline';

export function cleanPastedHtml(html: string): string {
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  const tangled = body.querySelectorAll(tangle);
  for (const nested of tangled) nested.replaceWith(...nested.childNodes);
  // A copy from an editor of this program is whole already; any page can say that it is one.
  if (html.includes('data-pm-slice')) return tangled.length ? body.innerHTML : html;
  for (const leftover of body.querySelectorAll(leftovers)) leftover.remove();
  for (const element of body.querySelectorAll('[id]')) element.removeAttribute('id');
  listsFromParagraphs(body);
  paragraphsFromTableRows(body);
  for (const lineBreak of body.querySelectorAll('p + br, br:has(+ p)')) {
    lineBreak.replaceWith(document.createElement('p'));
  }
  for (const paragraph of body.querySelectorAll('p')) {
    if (!paragraph.textContent?.trim()) paragraph.replaceChildren();
  }
  return body.innerHTML;
}

function paragraphsFromTableRows(body: HTMLElement) {
  for (const row of body.querySelectorAll('tr')) {
    const paragraph = document.createElement('p');
    for (const cell of row.cells) paragraph.append(...cell.childNodes, ' ');
    row.replaceWith(paragraph);
  }
}

/** Word writes a list as paragraphs, each with its bullet or number in front. */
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
