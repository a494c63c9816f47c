/*
 * Renders a scene's subtitle as a plain input whose value, changes and focus handling come from
 * the scene field hook. The same element goes to the novel search, whose matches come back as a
 * data attribute on it. Enter leads on into the scene's text.
 */
import type { TiptapEditorHTMLElement } from '@tiptap/core';
import { useState } from 'react';
import { useTexts } from '../i18n/use-texts';
import { focusText } from '../kit/keys/text-caret';
import type { StructureScene } from '../novel/novel-structure';
import { useSearchedText } from './find/NovelSearchProvider';
import { useSceneField } from './scene-field';

interface SceneSubtitleProps {
  scene: StructureScene;
  onFocus: () => void;
}

export function SceneSubtitle({ scene, onFocus }: SceneSubtitleProps) {
  const translate = useTexts();
  const subtitle = useSceneField(scene, 'subtitle');
  // Held in state, not in a ref: setting it renders again, so the search gets the element once it
  // is mounted.
  const [input, setInput] = useState<HTMLInputElement | null>(null);
  const matches = useSearchedText(scene.id, 'subtitle', input);
  // One active match among several is enough for 'active'. Without matches the attribute is left
  // out altogether.
  const mark = matches.some(({ isActive }) => isActive) ? 'active' : 'true';
  return (
    <input
      ref={setInput}
      className="scene-subtitle"
      aria-label={translate('novels.parts.sceneSubtitle')}
      placeholder={translate('novels.manuscript.sceneEditor.subtitlePlaceholder')}
      data-undo-scope="scene"
      data-search-scene-subtitle={scene.id}
      data-found={matches.length ? mark : undefined}
      value={subtitle.value ?? ''}
      onChange={(event) => subtitle.change(event.target.value)}
      onFocus={() => {
        subtitle.focusHandlers.onFocus();
        onFocus();
      }}
      onBlur={subtitle.focusHandlers.onBlur}
      onKeyDown={(event) => {
        // While an input method is composing, Enter belongs to the composition and must not move
        // the caret away.
        if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
        event.preventDefault();
        // The search starts at the input's parent, so the scene's editor must stay inside that
        // same parent.
        const text =
          event.currentTarget.parentElement?.querySelector<TiptapEditorHTMLElement>('.ProseMirror');
        if (text?.editor) focusText(text.editor);
      }}
    />
  );
}
