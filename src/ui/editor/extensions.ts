import { type AnyExtension, type Extensions, getExtensionField } from '@tiptap/core';
import Highlight from '@tiptap/extension-highlight';
import TextAlign from '@tiptap/extension-text-align';
import type { ReactNodeViewProps } from '@tiptap/react';
import StarterKit from '@tiptap/starter-kit';
import type { ComponentType } from 'react';
import type { NamedEntry } from '#shared/lore-mentions';
import type { SpellcheckSettings } from '#shared/records/textcheck';
import { AiInteraction } from './ai-interaction';
import { Beat } from './beat';
import { UniqueID } from './block-ids';
import { BlurredSelection } from './blurred-selection';
import { CaretAfterDrop } from './caret-after-drop';
import { ClearNodes } from './clear-nodes';
import { Collapsible } from './collapsible';
import { DragBetweenEditors } from './drag-between-editors';
import { EnterKey } from './enter-key';
import { FoldedBlocks } from './folded-blocks';
import { GrammarCheck } from './grammar-marks';
import { HiddenSections } from './hidden-sections';
import { LoreAddition } from './lore-addition';
import { loreHighlight } from './lore-highlight';
import { PastedHtml } from './pasted-html';
import { PastedLetters } from './pasted-letters';
import { PendingTexts } from './pending-text-plugin';
import { PlaceBetweenBlocks } from './place-between-blocks';
import { placeholder } from './placeholder';
import { SearchHighlight } from './search-highlight';
import { SelectAllCycle } from './select-all-cycle';
import { SlashCommand } from './slash-command';
import { Spellcheck } from './spelling-marks';
import { styleAutocorrect } from './style-autocorrect';
import { TabKey } from './tab-key';
import { TransactionTrace } from './transaction-trace';
import { TypedLetters } from './typed-letters';
import { UndoCommands, UndoSteps } from './undo-steps';
import { ViewportText } from './viewport-text';

interface EditorExtensionOptions {
  sceneId?: string | null;
  enableSceneBeats?: boolean;
  /** The component that draws beats, instead of the plain view. */
  beatView?: ComponentType<ReactNodeViewProps>;
  getSpellcheckSettings?: () => SpellcheckSettings | null;
  getLoreEntries?: () => readonly NamedEntry[];
  enablePasteAutocorrect?: boolean;
  ui?: { placeholder?: string };
}

export const defaultPlaceholder = "Write something or type '/' for commands...";

const highlightNames = ['yellow', 'red', 'purple', 'blue', 'green'];

/** Highlights store the name of a colour, never its value. An unknown colour becomes yellow. */
const NamedHighlight = Highlight.extend({
  addAttributes: () => ({
    color: {
      default: 'yellow',
      parseHTML: (element) => {
        const color = element.getAttribute('data-color');
        return color && highlightNames.includes(color) ? color : 'yellow';
      },
      renderHTML: ({ color }) => ({ 'data-color': color }),
    },
  }),
  addInputRules: () => [],
}).configure({ multicolor: true });

/** Removes the shortcuts of alignment, which are not wanted, and of quotes, which beats use. */
const withoutShortcuts = (extension: AnyExtension) => extension.extend({ addKeyboardShortcuts: () => ({}) });

const starterKit = StarterKit.configure({
  code: false,
  codeBlock: false,
  link: false,
  trailingNode: false,
  dropcursor: { color: '#90caf9', width: 5 },
  heading: { levels: [1, 2, 3, 4, 5, 6] },
});
/** The rules would turn a typed "- " or "1984. " into a list, and "* * *" into a line. */
const withoutInputRules = (extension: AnyExtension) => extension.extend({ addInputRules: () => [] });

/** The extensions of the kit, unpacked only once, because a manuscript opens a hundred editors. */
const blocksAndMarks = getExtensionField<() => Extensions>(starterKit, 'addExtensions', {
  name: starterKit.name,
  options: starterKit.options,
  storage: starterKit.storage,
})()
  .map((extension) => (extension.name === 'blockquote' ? withoutShortcuts(extension) : extension))
  .map(withoutInputRules);
const StoredAlignment = withoutShortcuts(TextAlign).configure({ types: ['heading', 'paragraph'] });

/**
 * The extensions of one editor, and with them the nodes and marks of every stored document. Of two that want the same
 * key, paste or transaction, the later in the list is asked first unless a priority says otherwise.
 */
export function buildEditorExtensions({
  sceneId = null,
  enableSceneBeats = true,
  beatView,
  getSpellcheckSettings = () => null,
  getLoreEntries = () => [],
  enablePasteAutocorrect = false,
  ui,
}: EditorExtensionOptions): Extensions {
  return [
    TabKey,
    TransactionTrace,
    TypedLetters,
    UniqueID,
    ...(enableSceneBeats ? [Beat.configure({ sceneId, ...(beatView && { view: beatView }) })] : []),
    SelectAllCycle.configure({ sceneId }),
    UndoSteps,
    AiInteraction,
    PendingTexts,
    BlurredSelection,
    ViewportText,
    Spellcheck,
    GrammarCheck,
    loreHighlight(getLoreEntries),
    SearchHighlight,
    styleAutocorrect({
      getSettings: getSpellcheckSettings,
      disabledInNodeTypes: enableSceneBeats ? ['beat'] : [],
      enablePasteAutocorrect,
    }),
    ...blocksAndMarks,
    UndoCommands,
    ClearNodes,
    NamedHighlight,
    StoredAlignment,
    EnterKey,
    FoldedBlocks,
    DragBetweenEditors,
    CaretAfterDrop,
    // Entities such as `&shy;` are characters only in the cleaned HTML, and the last extension cleans first.
    PastedLetters,
    PastedHtml,
    placeholder(() => ui?.placeholder ?? defaultPlaceholder),
    PlaceBetweenBlocks,
    SlashCommand,
    Collapsible,
    HiddenSections,
    LoreAddition,
  ];
}
