/*
 * Joins the text editor of one scene with its saving, caret, replaced text, lore names and search
 * matches. `useSceneSaving` supplies the first text and takes the changes. `FancyEditor` reports
 * its editor through `onEditorReady`, which passes it to the saving; from there it reaches the
 * hooks for caret, replacement and search and the added parts below the text. These therefore have
 * to cope with a render in which the editor is not there yet.
 */
import { memo, type RefObject, startTransition } from 'react';
import { FancyEditor } from '../editor/FancyEditor';
import { clearTrackedCaret } from '../editor/tracked-caret';
import { useTexts } from '../i18n/use-texts';
import type { StructureScene } from '../novel/novel-structure';
import { useQueuedSource, useQueuedValue } from '../novel/render-queue';
import { useSceneSurroundings } from '../novel/SceneSurroundings';
import type { SceneContent } from '../novel/scene-texts';
import { BeatNodeView } from '../writing/beats/BeatNodeView';
import { selectionTools } from '../writing/selection-tools';
import { sceneParts } from './added-parts';
import { useSearchedText } from './find/NovelSearchProvider';
import { useReplacedText } from './replaced-text';
import { SceneSubtitle } from './SceneSubtitle';
import { isSceneAwaited, useSceneCaret } from './scene-caret';
import { useSceneSaving } from './scene-saving';
import { watchSelectionInFocus } from './selection-in-focus';

interface SceneEditorProps {
  scene: StructureScene;
  /**
   * Must be loaded before this component renders; `SceneBlock` waits until it is no longer
   * undefined.
   */
  stored: SceneContent;
  /** The name for screen readers, with the chapter. */
  name: string;
  /** The element of the scene. New lore names and search matches are highlighted in the nearest scenes first. */
  container: RefObject<HTMLElement | null>;
}

/** The editor of a scene. It does not render while the writer types. */
export const SceneEditor = memo(function SceneEditor({ scene, stored, name, container }: SceneEditorProps) {
  const translate = useTexts();
  const surroundings = useSceneSurroundings();
  // `initial` is what the editor receives as its value, `change` takes what is typed, and `leave`
  // runs on blur.
  const saving = useSceneSaving(scene.id, stored);
  const { editor } = saving;
  useSceneCaret(scene.id, editor);
  useReplacedText(scene.id, editor);
  // Lore entries come from the surroundings shared by scenes. Going through the queue by
  // `container` keeps one change from reaching all editors in the same render.
  const loreEntries = useQueuedSource(container, surroundings.loreEntries);
  // The search itself runs at each render of this component; just its result waits in the queue.
  const searchHighlights = useQueuedValue(container, useSearchedText(scene.id, 'editor', editor));
  return (
    <>
      {scene.subtitle != null && <SceneSubtitle scene={scene} onFocus={() => clearTrackedCaret(scene.id)} />}
      <div className="scene-text">
        <FancyEditor
          sceneId={scene.id}
          value={saving.initial}
          onChange={saving.change}
          onEditorReady={(ready) => {
            // The callback can also be called without an editor. The selection is then not
            // watched, but `saving` is still told.
            if (ready) watchSelectionInFocus(ready);
            const pass = () => saving.onEditorReady(ready);
            // Without the transition, React would render the scene again before the opened page appears.
            if (isSceneAwaited(scene.id)) pass();
            else startTransition(pass);
          }}
          onBlur={saving.leave}
          loreEntries={loreEntries}
          searchHighlights={searchHighlights}
          spellcheckSettings={surroundings.spellcheckSettings}
          enablePasteStyleAutocorrect
          beatView={BeatNodeView}
          editorUi={{
            label: name,
            placeholder: translate('novels.manuscript.sceneEditor.textPlaceholder'),
            selectionTools,
          }}
        />
      </div>
      {sceneParts.map((Part, index) => (
        <Part key={index} scene={scene} editor={editor} />
      ))}
    </>
  );
});
