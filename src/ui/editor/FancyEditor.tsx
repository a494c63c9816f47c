import { Editor } from '@tiptap/core';
import { createContentComponent, type ReactNodeViewProps } from '@tiptap/react';
import {
  type ComponentType,
  useDeferredValue,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react';
import type { EditorDocument } from '#shared/documents/index';
import type { SpellcheckSettings } from '#shared/records/textcheck';
import type { BlockViewHost, BlockViews } from '../kit/library-internals';
import { clipboardText, pastedParagraphs } from './clipboard-text';
import { DragHandleBlockMenu } from './DragHandleBlockMenu';
import { EditorSurface } from './EditorSurface';
import { type EditorValue, readDocument, reportChanges } from './editor-value';
import { buildEditorExtensions, defaultPlaceholder } from './extensions';
import { BubbleMenu, useFocusWithin } from './FloatingTools';
import { type LoreEntryOfMatch, LorePopover, useLorePopover } from './LoreMatchPopover';
import { loreHighlightKey } from './lore-highlight';
import { acceptOldTexts } from './pending-text-plugin';
import { usePluginData } from './plugin-data';
import type { SelectionBubbleMenuProps } from './SelectionBubbleMenu';
import { SlashMenu } from './SlashMenu';
import { type SearchMatch, searchHighlightKey } from './search-highlight';
import { useEditorReadyCallback, useMountedEditor } from './transactions';

interface EditorUiOptions {
  /** The name of the text for a screen reader; its placeholder unless given. */
  label?: string;
  placeholder?: string;
  showDragHandle?: boolean;
  showBubbleMenu?: boolean;
  selectionTools?: SelectionBubbleMenuProps['tools'];
}

export interface FancyEditorProps {
  /** The first text, a stored document or HTML. `useTextSync` replaces it when it changes elsewhere. */
  value?: EditorValue;
  onChange: (document: EditorDocument) => void;
  loreEntries?: readonly LoreEntryOfMatch[];
  searchHighlights?: readonly SearchMatch[];
  spellcheckSettings?: SpellcheckSettings | null;
  onEditorReady?: (editor: Editor | null) => void;
  onFocus?: (editor: Editor) => void;
  onBlur?: (editor: Editor) => void;
  /**
   * The id of the scene, note or field. This and the following options only count when the editor is created, so another
   * text needs a new `key`.
   */
  sceneId?: string;
  enableSceneBeats?: boolean;
  beatView?: ComponentType<ReactNodeViewProps>;
  enablePasteStyleAutocorrect?: boolean;
  editorUi?: EditorUiOptions;
}

const nameOf = ({ editorUi }: FancyEditorProps) =>
  editorUi?.label || editorUi?.placeholder || defaultPlaceholder;

/** The language of the novel, which may differ from that of the interface. */
const languageOf = ({ spellcheckSettings }: FancyEditorProps) => spellcheckSettings?.locales[0] ?? '';

const none: readonly never[] = [];
/** The fields that affect the highlights. */
const loreFields = ['id', 'name', 'aliases', 'aiVisibility', 'updatedAt'] as const;
const searchFields = ['id', 'from', 'to', 'isActive'] as const;

/**
 * The rich-text editor of scenes, notes and lore fields. It does not render while the writer types. Menus and toolbars
 * exist only in the editor that is in use.
 */
export function FancyEditor(props: FancyEditorProps) {
  const { sceneId, editorUi, loreEntries = none, searchHighlights = none, onEditorReady } = props;
  const latest = useRef(props);
  latest.current = props;
  const [{ editor, blockViews }] = useState(() => createEditor(latest));
  const container = useMountedEditor(editor);
  useLayoutEffect(() => acceptOldTexts(editor), [editor]);
  usePluginData(editor, loreHighlightKey, loreEntries, loreFields, { initial: loreEntries });
  usePluginData(editor, searchHighlightKey, searchHighlights, searchFields);
  useEditorReadyCallback(editor, onEditorReady);
  const name = nameOf(props);
  const language = languageOf(props);
  useEffect(() => {
    const { ariaLabel, lang } = editor.view.dom;
    // The editor reads its attributes again whenever properties are set.
    if (ariaLabel !== name || lang !== language) editor.view.setProps({});
  }, [editor, name, language]);

  const hasFocusWithin = useFocusWithin(editor);
  const [isVisited, setVisited] = useState(false);
  const hasDragHandle = useDeferredValue(isVisited || hasFocusWithin);
  const lore = useLorePopover(loreEntries);
  return (
    <>
      <EditorSurface onPointerEnter={() => setVisited(true)} onClick={lore.openAt}>
        {hasDragHandle && editorUi?.showDragHandle !== false && <DragHandleBlockMenu editor={editor} />}
        <div ref={container} />
      </EditorSurface>
      <RenderedBlocks views={blockViews} />
      {hasFocusWithin && <SlashMenu editor={editor} />}
      {hasFocusWithin && editorUi?.showBubbleMenu !== false && (
        <BubbleMenu editor={editor} sceneId={sceneId} tools={editorUi?.selectionTools} />
      )}
      {lore.match && <LorePopover editor={editor} match={lore.match} />}
    </>
  );
}

function createEditor(latest: { current: FancyEditorProps }) {
  const { value, sceneId, enableSceneBeats, beatView, enablePasteStyleAutocorrect, editorUi } =
    latest.current;
  const blockViews = createContentComponent();
  const editor: Editor & BlockViewHost = new Editor({
    element: null,
    extensions: buildEditorExtensions({
      sceneId,
      enableSceneBeats,
      beatView,
      getSpellcheckSettings: () => latest.current.spellcheckSettings ?? null,
      getLoreEntries: () => latest.current.loreEntries ?? none,
      enablePasteAutocorrect: enablePasteStyleAutocorrect,
      ui: editorUi,
    }),
    // Nothing here uses these extensions, and `delete` would compare the texts after every key.
    enableCoreExtensions: { delete: false, drop: false, paste: false, textDirection: false },
    // Pasted Markdown stays as it was written.
    enablePasteRules: false,
    editorProps: {
      clipboardTextSerializer: clipboardText,
      clipboardTextParser: pastedParagraphs,
      attributes: () => {
        const lang = languageOf(latest.current);
        return {
          spellcheck: 'false',
          'aria-multiline': 'true',
          'aria-label': nameOf(latest.current),
          ...(lang && { lang }),
        };
      },
    },
    // The schema exists only now. The value cannot be read without it.
    onBeforeCreate: ({ editor: created }) => {
      created.options.content = readDocument(created.schema, value) as never;
    },
    onFocus: ({ editor: focused }) => latest.current.onFocus?.(focused),
    onBlur: ({ editor: left }) => latest.current.onBlur?.(left),
  });
  editor.contentComponent = blockViews;
  // React then draws each block as soon as the editor creates it, not in a later microtask.
  editor.isEditorContentInitialized = true;
  reportChanges(editor, (changed) => latest.current.onChange(changed));
  return { editor, blockViews };
}

/** Sections, beats and lore additions are drawn by React, each into its own place in the text. */
function RenderedBlocks({ views }: { views: BlockViews }) {
  const portals = useSyncExternalStore(views.subscribe, views.getSnapshot);
  return <>{Object.values(portals)}</>;
}
