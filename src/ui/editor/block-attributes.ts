import { type Attribute, mergeAttributes, type NodeConfig } from '@tiptap/core';

/**
 * The editor's own blocks and their attributes, as they are written to HTML and read back. A block that is copied, cut or
 * dragged travels as HTML and must come back whole.
 */

/** The element of a block. Its type tells it from other blocks. */
export const asElement = (type: string): Pick<NodeConfig, 'parseHTML' | 'renderHTML'> => ({
  parseHTML: () => [{ tag: `div[data-type="${type}"]` }],
  renderHTML: ({ HTMLAttributes }) => ['div', mergeAttributes(HTMLAttributes, { 'data-type': type }), 0],
});

export const flagAttribute = (name: string, attribute: string): Partial<Attribute> => ({
  default: false,
  parseHTML: (element) => element.hasAttribute(attribute),
  renderHTML: ({ [name]: value }) => (value === true ? { [attribute]: '' } : {}),
});

export const textAttribute = (
  name: string,
  attribute: string,
  initial: string | null,
): Partial<Attribute> => ({
  default: initial,
  parseHTML: (element) => element.getAttribute(attribute) ?? initial,
  renderHTML: ({ [name]: value }) => (typeof value === 'string' ? { [attribute]: value } : {}),
});

export const jsonAttribute = (name: string, attribute: string): Partial<Attribute> => ({
  default: null,
  parseHTML: (element) => parse(element.getAttribute(attribute)),
  renderHTML: ({ [name]: value }) => (value == null ? {} : { [attribute]: JSON.stringify(value) }),
});

function parse(text: string | null): unknown {
  try {
    return text === null ? null : JSON.parse(text);
  } catch {
    // Pasted HTML can come from anywhere and hold any text here.
    return null;
  }
}
