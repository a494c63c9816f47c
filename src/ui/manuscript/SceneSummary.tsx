import { CircularProgress } from '@mui/material';
import type { Editor } from '@tiptap/core';
import { useLayoutEffect, useRef, useState } from 'react';
import { useTexts } from '../i18n/use-texts';
import { focusText } from '../kit/keys/focus-new-field';
import { useOpenNovelId } from '../kit/open-novel-id';
import { useOptionalUndoActions } from '../kit/undo/UndoRedoProvider';
import type { StructureScene } from '../novel/novel-structure';
import { WritingCheckTextField } from '../textcheck/WritingCheckTextField';
import { useSummaryWork } from '../writing/summary/summary-queue';
import { useIsBeingRead } from './being-read';
import { useSearchedText, useSearchValue } from './find/NovelSearchProvider';
import { useSceneField } from './scene-field';

interface SceneSummaryProps {
  scene: StructureScene;
  sceneName: string;
}

/** The editable summary of a scene. */
export function SceneSummary(props: SceneSummaryProps) {
  const { scene, sceneName } = props;
  const translate = useTexts();
  const text = useTexts('novels.sceneCard.summary');
  const summary = useSceneField(scene, 'summary');
  const summaryCause = useSummaryWork(scene.id);
  const isSyncing = summaryCause === 'automatic';
  const shownText = summaryCause
    ? isSyncing
      ? 'placeholderSyncing'
      : 'placeholderGenerating'
    : 'placeholderIdle';
  const field = {
    label: `${translate('novels.sceneCard.summary.ariaLabel_title')}: ${sceneName}`,
    placeholder: text(shownText),
    value: summary.value ?? '',
    disabled: summaryCause !== null,
  };
  const container = useRef<HTMLDivElement>(null);
  const isRead = useIsBeingRead(container);
  return (
    <div ref={container} className="scene-summary">
      {/* The editor reads its placeholder only once, so each placeholder has its own field. */}
      <SummaryField {...props} {...field} summary={summary} isRead={isRead} key={shownText} />
      {summaryCause && (
        <span className="scene-summary-progress">
          <CircularProgress size={12} /> {text(isSyncing ? 'syncing' : 'generating')}
        </span>
      )}
    </div>
  );
}

type Saving = ReturnType<typeof useSceneField>;
type FieldProps = SceneSummaryProps & {
  summary: Saving;
  label: string;
  placeholder: string;
  value: string;
  disabled: boolean;
};

/**
 * The field of a summary. It is plain text until the pointer enters it or the writer reads it, when the writing checks
 * mark it. Hundreds of editors on one page would be slow.
 */
function SummaryField({ scene, summary, isRead, ...field }: FieldProps & { isRead: boolean }) {
  const isSearched = useSearchValue(({ state }) => state.isOpen && state.searchSummaries);
  const [attention, setAttention] = useState<'none' | 'near' | 'entered'>('none');
  const enter = () => setAttention('entered');
  if (attention !== 'none' || isSearched || (isRead && field.value)) {
    return (
      <LiveSummary
        {...field}
        scene={scene}
        summary={summary}
        isEntered={attention === 'entered'}
        onEnter={enter}
      />
    );
  }
  return (
    // biome-ignore lint/a11y/useSemanticElements: stands for the rich field that takes its place on focus
    <div
      role="textbox"
      aria-multiline
      aria-label={field.label}
      aria-disabled={field.disabled}
      tabIndex={0}
      className="summary-text"
      onPointerEnter={() => setAttention('near')}
      // The editor replaces this element and takes the focus. The browser's own focus change would remove it again.
      onMouseDown={(event) => {
        event.preventDefault();
        enter();
      }}
      onFocus={enter}
    >
      {field.value || <span className="summary-placeholder">{field.placeholder}</span>}
    </div>
  );
}

type LiveProps = FieldProps & { isEntered: boolean; onEnter: () => void };

function LiveSummary({ scene, summary, isEntered, onEnter, ...field }: LiveProps) {
  const undoActions = useOptionalUndoActions();
  const novelId = useOpenNovelId();
  const [editor, setEditor] = useState<Editor | null>(null);
  const searchHighlights = useSearchedText(scene.id, 'summary', editor);
  useLayoutEffect(() => {
    if (isEntered && editor && !editor.isFocused) focusText(editor, editor.state.doc.content.size);
  }, [isEntered, editor]);
  return (
    <WritingCheckTextField
      {...field}
      novelId={novelId}
      surface="summary"
      targetRef={{ type: 'scene', targetId: scene.id, slot: 'summary' }}
      undoScope="scene"
      searchHighlights={searchHighlights}
      onEditorReady={(ready) => {
        setEditor(ready);
        if (!ready) return;
        undoActions?.follow(
          ready,
          ({ entityId, actionType }) => entityId === scene.id && actionType === 'scene.summary',
        );
      }}
      onChange={summary.change}
      onFocus={() => {
        onEnter();
        summary.focusHandlers.onFocus();
      }}
      onBlur={summary.focusHandlers.onBlur}
    />
  );
}
