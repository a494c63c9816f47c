import { memo, type RefObject } from 'react';
import { useTranslate } from 'react-admin';
import { FancyEditor, joinEditorProps } from '../editor/FancyEditor';
import { useOptionalUndoActions } from '../kit/undo/UndoRedoProvider';
import { useInTurn } from '../novel/nearest-first';
import type { StructureScene } from '../novel/novel-structure';
import { useSceneSurroundings } from '../novel/SceneSurroundings';
import type { SceneContent } from '../novel/scene-texts';
import { clearTrackedCaret } from './caret-registry';
import { useOptionalNovelSearch, useSearchedText, useSearchHighlights } from './find/NovelSearchProvider';
import { sceneEditorProps, sceneParts } from './places';
import { quietEditor } from './quiet-editor';
import { SceneSubtitle } from './SceneSubtitle';
import { useSceneCaret } from './scene-caret';
import { useSceneSaving } from './scene-saving';

interface SceneEditorProps {
  scene: StructureScene;
  stored: SceneContent;
  /** With its chapter, for who hears the page. */
  name: string;
  /** Where the scene stands on the page: the nearest take new names and matches first. */
  place: RefObject<HTMLElement | null>;
}

/** A scene as the writer writes it. It does not render while they type. */
export const SceneEditor = memo(function SceneEditor({ scene, stored, name, place }: SceneEditorProps) {
  const translate = useTranslate();
  const surroundings = useSceneSurroundings();
  const saving = useSceneSaving(scene.id, stored);
  const { editor } = saving;
  const search = useOptionalNovelSearch();
  const undoActions = useOptionalUndoActions();
  useSearchedText({ sceneId: scene.id, kind: 'editor' }, editor);
  useSceneCaret(scene.id, editor);
  const loreEntries = useInTurn(place, surroundings.loreEntries);
  const searchHighlights = useInTurn(place, useSearchHighlights(scene.id, 'editor'));
  const { editorUi, ...added } = joinEditorProps(sceneEditorProps.map((hook) => hook(scene)));
  return (
    <>
      {scene.subtitle != null && <SceneSubtitle scene={scene} onFocus={() => clearTrackedCaret(scene.id)} />}
      <div className="scene-text">
        <FancyEditor
          sceneId={scene.id}
          value={saving.initial}
          onChange={(content) => {
            search?.commitPeekNavigation();
            saving.change(content);
            search?.scheduleRefresh();
          }}
          onEditorReady={(ready) => {
            if (ready) quietEditor(ready);
            saving.onEditorReady(ready);
          }}
          onFocus={(focused) => {
            search?.commitPeekNavigation();
            undoActions?.setActiveEditor(focused);
          }}
          onBlur={saving.leave}
          loreEntries={loreEntries}
          searchHighlights={searchHighlights}
          spellcheckSettings={surroundings.spellcheckSettings}
          enablePasteStyleAutocorrect
          {...added}
          editorUi={{
            label: name,
            placeholder: translate('novels.manuscript.sceneEditor.textPlaceholder'),
            ...editorUi,
          }}
        />
      </div>
      {sceneParts.map((Part, index) => (
        <Part key={index} scene={scene} editor={editor} />
      ))}
    </>
  );
});
