import type { TiptapEditorHTMLElement } from '@tiptap/core';
import { useCallback, useState } from 'react';
import { useNotify, useTranslate } from 'react-admin';
import { scenes } from '#shared/channels/structure';
import { bridge } from '../kit/bridge';
import { focusText } from '../kit/keys/focus-new-field';
import { useAutosave } from '../kit/saving/autosave';
import { requestOf } from '../kit/saving/unsent-requests';
import type { StructureScene } from '../novel/novel-structure';
import { useSceneChange } from '../novel/scene-changes';
import { useSearchedText, useSearchHighlights } from './find/NovelSearchProvider';

interface SceneSubtitleProps {
  scene: StructureScene;
  onFocus: () => void;
}

const saveAfter = 1500;

export function SceneSubtitle({ scene, onFocus }: SceneSubtitleProps) {
  const translate = useTranslate();
  const subtitle = useSubtitleSaving(scene);
  const [input, setInput] = useState<HTMLInputElement | null>(null);
  useSearchedText({ sceneId: scene.id, kind: 'subtitle' }, input);
  const matches = useSearchHighlights(scene.id, 'subtitle');
  const found = matches.length > 0 && (matches.some(({ isActive }) => isActive) ? 'active' : 'true');
  return (
    <input
      ref={setInput}
      className="scene-subtitle"
      aria-label={translate('novels.parts.sceneSubtitle')}
      placeholder={translate('novels.manuscript.sceneEditor.subtitlePlaceholder')}
      data-undo-scope="scene"
      data-search-scene-subtitle={scene.id}
      data-found={found || undefined}
      value={subtitle.value ?? ''}
      onChange={(event) => subtitle.change(event.target.value)}
      onFocus={() => {
        subtitle.focusHandlers.onFocus();
        onFocus();
      }}
      onBlur={subtitle.focusHandlers.onBlur}
      onKeyDown={(event) => {
        if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
        event.preventDefault();
        const text =
          event.currentTarget.parentElement?.querySelector<TiptapEditorHTMLElement>('.ProseMirror');
        if (text?.editor) focusText(text.editor);
      }}
    />
  );
}

function useSubtitleSaving({ id, subtitle }: StructureScene) {
  const notify = useNotify();
  const setSubtitle = useSetSubtitle(id);
  return useAutosave({
    statusKey: `scene-subtitle-${id}`,
    stored: subtitle ?? null,
    delay: saveAfter,
    save: setSubtitle,
    asRequest: (text, __undoGroupId) => requestOf(scenes.update, id, { subtitle: text, __undoGroupId }),
    onFailure: (message) =>
      notify('novels.notices.subtitleFailed', { type: 'warning', messageArgs: { message } }),
  });
}

/** Returns a function that sets the subtitle of a scene. An empty subtitle still has a field, null has none. */
export function useSetSubtitle(sceneId: string) {
  const changeScene = useSceneChange(sceneId);
  return useCallback(
    (subtitle: string | null, __undoGroupId: string = crypto.randomUUID()) =>
      changeScene({ subtitle }, () => bridge.scenes.update(sceneId, { subtitle, __undoGroupId })),
    [sceneId, changeScene],
  );
}
