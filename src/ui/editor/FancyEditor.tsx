import { Editor, type Extensions } from '@tiptap/core';
import { createContentComponent, type ReactNodeViewProps } from '@tiptap/react';
import {
  type ComponentType,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react';
import type { EditorDocument } from '#shared/documents/index';
import type { SpellcheckSettings } from '#shared/records/textcheck';
import { useConfiguration } from './configuration';
import { copiedText } from './copied-text';
import { DragHandleBlockMenu } from './DragHandleBlockMenu';
import { EditorSurface } from './EditorSurface';
import { buildEditorExtensions, defaultPlaceholder } from './extensions';
import { BubbleMenu, useAttention } from './FloatingTools';
import { HostedDocument, type HostedValue, readDocument } from './hosted-document';
import { type LoreEntryOfMatch, LorePopover, useLorePopover } from './LoreMatchPopover';
import { type BlockViewHost, type BlockViews, readPage } from './library-insides';
import { loreHighlightKey } from './lore-highlight';
import type { SelectionBubbleMenuProps } from './SelectionBubbleMenu';
import { SlashMenu } from './SlashMenu';
import { type SearchMatch, searchHighlightKey } from './search-highlight';
import { useEditorReadyCallback } from './transactions';

declare module '@tiptap/core' {
  interface EditorEvents {
    /** It goes from the page. Its text can still be read and changed. */
    leave: { editor: Editor };
  }
}

export interface EditorUiOptions {
  /** The name of the text for a screen reader; its placeholder unless given. */
  label?: string;
  placeholder?: string;
  showDragHandle?: boolean;
  showBubbleMenu?: boolean;
  bubbleMenuTarget?: SelectionBubbleMenuProps['target'];
  bubbleMenuHistoryMode?: SelectionBubbleMenuProps['historyMode'];
  showSectionButton?: boolean;
}

export interface FancyEditorProps {
  /** A stored document, or HTML. See `HostedDocument` for when a new value takes the place of the text. */
  value?: HostedValue;
  onChange: (document: EditorDocument) => void;
  loreEntries?: readonly LoreEntryOfMatch[];
  searchHighlights?: readonly SearchMatch[];
  spellcheckSettings?: SpellcheckSettings | null;
  onEditorReady?: (editor: Editor | null) => void;
  onFocus?: (editor: Editor) => void;
  onBlur?: (editor: Editor) => void;
  /** These count when the editor is created; another scene needs another component (`key`). */
  sceneId?: string;
  enableSceneBeats?: boolean;
  beatView?: ComponentType<ReactNodeViewProps>;
  enablePasteStyleAutocorrect?: boolean;
  /** Behaviour for this editor alone. Nodes and marks belong to every editor: see `buildEditorExtensions`. */
  extensions?: Extensions;
  editorUi?: EditorUiOptions;
}

/** Properties that can be added to an editor whose text is somebody else's. */
export type AddedEditorProps = Omit<
  FancyEditorProps,
  | 'value'
  | 'sceneId'
  | 'onChange'
  | 'onEditorReady'
  | 'onFocus'
  | 'onBlur'
  | 'loreEntries'
  | 'searchHighlights'
>;

/** The additions of several: lists are joined; of anything else the last counts. */
export function joinEditorProps(additions: AddedEditorProps[]): AddedEditorProps {
  const extensions = additions.flatMap((added) => added.extensions ?? []);
  const editorUi = Object.assign({}, ...additions.map((added) => added.editorUi));
  return Object.assign({}, ...additions, { extensions, editorUi });
}

const nameOf = ({ editorUi }: FancyEditorProps) =>
  editorUi?.label || editorUi?.placeholder || defaultPlaceholder;

/** A novel may be in another language than the pages. */
const languageOf = ({ spellcheckSettings }: FancyEditorProps): { lang?: string } => {
  const [lang] = spellcheckSettings?.locales ?? [];
  return lang ? { lang } : {};
};

const none: readonly never[] = [];
/** A highlight depends on these. */
const loreFields = ['id', 'name', 'aliases', 'aiVisibility', 'updatedAt'] as const;
const searchFields = ['id', 'from', 'to', 'isActive'] as const;

/**
 * The rich-text editor of scenes, notes and lore fields. It does not render while the writer types; what floats around
 * the text exists only where the writer is.
 */
export function FancyEditor(props: FancyEditorProps) {
  const { value, sceneId, editorUi, loreEntries = none, searchHighlights = none, onEditorReady } = props;
  const latest = useRef(props);
  latest.current = props;
  const [{ editor, document, blockViews }] = useState(() => createEditor(latest));
  const place = useRef<HTMLDivElement>(null);

  useLayoutEffect(() => {
    editor.mount(place.current!);
    return () => {
      readPage(editor.view);
      editor.emit('leave', { editor });
      editor.unmount();
      // React may take the same component up again at once.
      queueMicrotask(() => editor.isDestroyed && editor.destroy());
    };
  }, [editor]);
  useLayoutEffect(() => document.accept(value), [document, value]);
  useConfiguration(editor, loreHighlightKey, 'source', loreEntries, loreFields, loreEntries);
  useConfiguration(editor, searchHighlightKey, 'source', searchHighlights, searchFields);
  useEditorReadyCallback(editor, onEditorReady);
  const name = nameOf(props);
  useEffect(() => {
    if (editor.view.dom.ariaLabel !== name) editor.view.setProps({});
  }, [editor, name]);

  const isAttended = useAttention(editor);
  const [isVisited, setVisited] = useState(false);
  const lore = useLorePopover(loreEntries);
  return (
    <>
      <EditorSurface onPointerEnter={() => setVisited(true)} onClick={lore.openAt}>
        {(isVisited || isAttended) && editorUi?.showDragHandle !== false && (
          <DragHandleBlockMenu editor={editor} />
        )}
        <div ref={place} />
      </EditorSurface>
      <DrawnBlocks views={blockViews} />
      {isAttended && <SlashMenu editor={editor} />}
      {isAttended && editorUi?.showBubbleMenu !== false && (
        <BubbleMenu
          editor={editor}
          sceneId={sceneId}
          target={editorUi?.bubbleMenuTarget}
          historyMode={editorUi?.bubbleMenuHistoryMode}
          showSectionButton={editorUi?.showSectionButton}
        />
      )}
      {lore.match && <LorePopover editor={editor} match={lore.match} />}
    </>
  );
}

function createEditor(latest: { current: FancyEditorProps }) {
  const { value, sceneId, enableSceneBeats, beatView, enablePasteStyleAutocorrect, editorUi } =
    latest.current;
  const { extensions = [] } = latest.current;
  const blockViews = createContentComponent();
  const editor: Editor & BlockViewHost = new Editor({
    element: null,
    extensions: [
      ...buildEditorExtensions({
        sceneId,
        enableSceneBeats,
        beatView,
        getSpellcheckSettings: () => latest.current.spellcheckSettings ?? null,
        getLoreEntries: () => latest.current.loreEntries ?? none,
        enablePasteAutocorrect: enablePasteStyleAutocorrect,
        ui: editorUi,
      }),
      ...extensions,
    ],
    enableCoreExtensions: { delete: false, drop: false, paste: false, textDirection: false },
    enablePasteRules: false,
    editorProps: {
      clipboardTextSerializer: copiedText,
      attributes: () => ({
        spellcheck: 'false',
        'aria-multiline': 'true',
        'aria-label': nameOf(latest.current),
        ...languageOf(latest.current),
      }),
    },
    onBeforeCreate: ({ editor: created }) => {
      created.options.content = readDocument(created.schema, value) as never;
    },
    onFocus: ({ editor: focused }) => latest.current.onFocus?.(focused),
    onBlur: ({ editor: left }) => latest.current.onBlur?.(left),
  });
  editor.contentComponent = blockViews;
  editor.isEditorContentInitialized = true;
  const document = new HostedDocument(editor, value, (changed) => latest.current.onChange(changed));
  return { editor, document, blockViews };
}

/** Sections, beats and lore additions are drawn by React, each into its own place in the text. */
function DrawnBlocks({ views }: { views: BlockViews }) {
  const portals = useSyncExternalStore(views.subscribe, views.getSnapshot);
  return <>{Object.values(portals)}</>;
}
