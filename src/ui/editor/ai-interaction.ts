import { type Attribute, Mark, mergeAttributes } from '@tiptap/core';

type Attributes = Record<string, unknown>;

const flag = (name: string, attribute: string): Partial<Attribute> => ({
  default: false,
  parseHTML: (element) => element.getAttribute(attribute) === 'true',
  renderHTML: (attributes: Attributes) => (attributes[name] === true ? { [attribute]: 'true' } : {}),
});

/** An attribute with a label, which is written to HTML only while its state is on. */
const label = (name: string, attribute: string, state: string): Partial<Attribute> => ({
  default: null,
  parseHTML: (element) => element.getAttribute(attribute),
  renderHTML: (attributes: Attributes) =>
    attributes[state] === true && attributes[name] ? { [attribute]: attributes[name] } : {},
});

/**
 * The mark of a model's text that the writer has not accepted yet. Transactions that add, change or remove it must stay
 * out of the undo history.
 */
export const AiInteraction = Mark.create({
  name: 'aiInteraction',
  // Clearing a block's formatting must not accept the text.
  clearable: false,
  inclusive: false,

  addAttributes() {
    return {
      callId: {
        default: null,
        parseHTML: (element) => element.getAttribute('data-ai-call'),
        renderHTML: ({ callId }: Attributes) => (callId ? { 'data-ai-call': callId } : {}),
      },
      isPending: flag('isPending', 'data-is-pending'),
      isQueued: flag('isQueued', 'data-is-queued'),
      isThinking: flag('isThinking', 'data-is-thinking'),
      thinkingLabel: label('thinkingLabel', 'data-thinking-label', 'isThinking'),
      thinkingExpanded: {
        default: false,
        parseHTML: (element) => element.getAttribute('data-thinking-expanded') === 'true',
        renderHTML: ({ isThinking, thinkingExpanded }: Attributes) =>
          isThinking === true ? { 'data-thinking-expanded': String(thinkingExpanded === true) } : {},
      },
      isProcessing: flag('isProcessing', 'data-is-processing'),
      processingLabel: label('processingLabel', 'data-processing-label', 'isProcessing'),
    };
  },

  parseHTML: () => [
    {
      tag: 'span[data-ai-call]',
      getAttrs: (element) => (element.getAttribute('data-ai-call') ? null : false),
    },
  ],

  renderHTML: ({ HTMLAttributes }) => ['span', mergeAttributes(HTMLAttributes), 0],
});
