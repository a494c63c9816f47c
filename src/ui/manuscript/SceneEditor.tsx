import type { Editor } from '@tiptap/core';
import { memo, type RefObject, useEffect, useState } from 'react';
import { useTranslate } from 'react-admin';
import { FancyEditor } from '../editor/FancyEditor';
import { useOptionalUndoActions } from '../shell/undo/UndoRedoProvider';
import { clearTrackedCaret, trackEditorCaret } from './caret-registry';
import { useOptionalNovelSearch, useSearchedText, useSearchHighlights } from './find/NovelSearchProvider';
import { useMovingCaret } from './moving-caret';
import { useInTurn } from './nearest-first';
import type { StructureScene } from './novel-structure';
import { sceneParts, useSceneEditorProps } from './places';
import { quietEditor } from './quiet-editor';
import { SceneSubtitle } from './SceneSubtitle';
import { useSceneSurroundings } from './SceneSurroundings';
import { useSceneSaving } from './scene-saving';
import type { SceneContent } from './scene-texts';
import { headerBottom } from './view-position';

interface SceneEditorProps {
  scene: StructureScene;
  stored: SceneContent;
  /** The scene's place in the novel, for find and for the walk through findings. */
  orderIndex: number;
  /** Where the scene stands on the page: the nearest take new names and matches first. */
  place: RefObject<HTMLElement | null>;
}

/** A scene as the writer writes it. It does not render while they type. */
export const SceneEditor = memo(function SceneEditor({ scene, stored, orderIndex, place }: SceneEditorProps) {
  const translate = useTranslate();
  const [editor, setEditor] = useState<Editor | null>(null);
  const surroundings = useSceneSurroundings();
  const saving = useSceneSaving(scene.id, stored, editor);
  const search = useOptionalNovelSearch();
  const undoActions = useOptionalUndoActions();
  useSearchedText({ sceneId: scene.id, kind: 'editor', orderIndex }, editor);
  useCaret(scene.id, editor);
  useMovingCaret(scene.id, editor);
  const loreEntries = useInTurn(place, surroundings.loreEntries);
  const searchHighlights = useInTurn(place, useSearchHighlights(scene.id, 'editor'));
  const addedProps = useSceneEditorProps(scene);
  return (
    <>
      {scene.subtitle != null && (
        <SceneSubtitle scene={scene} orderIndex={orderIndex} onFocus={() => clearTrackedCaret(scene.id)} />
      )}
      <div className="scene-text">
        <FancyEditor
          sceneId={scene.id}
          value={saving.initial}
          onChange={(content) => {
            search?.commitPeekNavigation();
            saving.change(content);
            search?.scheduleRefresh();
          }}
          onEditorReady={setEditor}
          onFocus={(focused) => {
            search?.commitPeekNavigation();
            saving.enter();
            keepCaretInSight(focused);
            undoActions?.setActiveEditor(focused);
            trackEditorCaret(scene.id, focused);
          }}
          onBlur={saving.leave}
          loreEntries={loreEntries}
          searchHighlights={searchHighlights}
          spellcheckSettings={surroundings.spellcheckSettings}
          enablePasteStyleAutocorrect
          editorUi={{ placeholder: translate('novels.manuscript.sceneEditor.textPlaceholder') }}
          {...addedProps}
        />
      </div>
      {sceneParts.map((Part, index) => (
        <Part key={index} scene={scene} editor={editor} />
      ))}
    </>
  );
});

const clearOfBars = 40;
const clearOfBottom = 80;

/**
 * The caret stays clear of the bars and of the window's last line. Only the window scrolls here, so that there is no
 * need to measure everything around the text at every key.
 */
function keepCaretInSight({ view }: Editor) {
  const top = headerBottom() + clearOfBars;
  view.setProps({
    handleScrollToSelection() {
      const caret = view.coordsAtPos(view.state.selection.head);
      const bottom = window.innerHeight - clearOfBottom;
      if (caret.top < top) window.scrollBy(0, caret.top - top);
      else if (caret.bottom > bottom) window.scrollBy(0, caret.bottom - bottom);
      return true;
    },
  });
}

/** A menu or a search that closes gives the focus back: the writer may have gone on reading far from their caret. */
function takeFocusInPlace({ view }: Editor) {
  const { dom } = view;
  let isTaking = false;
  dom.focus = (options) => {
    if (isTaking) return HTMLElement.prototype.focus.call(dom, options);
    isTaking = true;
    view.focus();
    isTaking = false;
  };
}

function useCaret(sceneId: string, editor: Editor | null) {
  useEffect(() => {
    if (!editor) return;
    quietEditor(editor);
    takeFocusInPlace(editor);
    // A text that changes elsewhere moves its caret too.
    const track = () => editor.isFocused && trackEditorCaret(sceneId, editor);
    editor.on('selectionUpdate', track);
    return () => {
      editor.off('selectionUpdate', track);
      clearTrackedCaret(sceneId, editor);
    };
  }, [sceneId, editor]);
}
