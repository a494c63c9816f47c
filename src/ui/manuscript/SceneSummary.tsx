import { CircularProgress } from '@mui/material';
import type { Editor } from '@tiptap/core';
import { useLayoutEffect, useRef, useState } from 'react';
import { forgetHistory } from '../editor/editor-value';
import { useTexts } from '../i18n/use-texts';
import { focusText } from '../kit/keys/text-caret';
import { useOpenNovelId } from '../kit/open-novel-id';
import { useOptionalUndoActions } from '../kit/undo/UndoRedoProvider';
import { usePageEvent } from '../kit/window-events';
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

/** The summary of a scene. It cannot be edited while a model writes it. */
export function SceneSummary({ scene, sceneName }: SceneSummaryProps) {
  const text = useTexts('novels.sceneCard.summary');
  const summary = useSceneField(scene, 'summary');
  const work = useSummaryWork(scene.id);
  const container = useRef<HTMLDivElement>(null);
  const isRead = useIsBeingRead(container);
  /** Whether the writer is in the summary. They stay there when a model begins to write it and when it is complete. */
  const hasFocus = container.current?.contains(document.activeElement) ?? false;
  useLayoutEffect(() => {
    if (work && hasFocus) container.current?.focus();
  }, [work, hasFocus]);
  const value = summary.value ?? '';
  const label = `${text('ariaLabel_title')}: ${sceneName}`;
  if (!work)
    return (
      <div ref={container} className="scene-summary">
        <SummaryField
          {...{ scene, summary, isRead, value, label }}
          placeholder={text('placeholderIdle')}
          isAwaited={hasFocus}
        />
      </div>
    );
  const [placeholder, progress] =
    work === 'automatic' ? ['placeholderSyncing', 'syncing'] : ['placeholderGenerating', 'generating'];
  return (
    // biome-ignore lint/a11y/useSemanticElements: looks like the text that it will be again
    <div
      ref={container}
      className="scene-summary locked"
      role="textbox"
      aria-label={label}
      aria-multiline
      aria-readonly
      // The focus must leave the text in which the writer was, or their next letter would still go there.
      tabIndex={0}
      // A space would scroll the page.
      onKeyDown={(event) => event.key === ' ' && event.preventDefault()}
    >
      <div className="old-summary">
        {value || <span className="summary-placeholder">{text(placeholder)}</span>}
      </div>
      <span className="scene-summary-progress">
        <CircularProgress size={12} /> {text(progress)}
      </span>
    </div>
  );
}

type Saving = ReturnType<typeof useSceneField>;
interface FieldProps {
  scene: StructureScene;
  summary: Saving;
  label: string;
  placeholder: string;
  value: string;
}

type SummaryFieldProps = FieldProps & {
  isRead: boolean;
  /** Whether the writer was in the summary while a model wrote it. */
  isAwaited: boolean;
};

/**
 * The field of a summary. It is plain text until the pointer enters it or the writer reads it, when the writing checks
 * mark it. Hundreds of editors on one page would be slow.
 */
function SummaryField({ scene, summary, isRead, isAwaited, ...field }: SummaryFieldProps) {
  const isSearched = useSearchValue(({ state }) => state.isOpen && state.searchSummaries);
  const [attention, setAttention] = useState<'none' | 'near' | 'entered'>(isAwaited ? 'entered' : 'none');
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
      tabIndex={0}
      className="summary-text"
      onPointerEnter={() => setAttention('near')}
      // The pointer enters nothing while it drags words.
      onDragEnter={() => setAttention('near')}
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
  usePageEvent('tamberlyn:storyRestored', ({ entries }) => {
    // The editor's own history no longer fits: its steps would replace words that the undone summary had.
    const isUndone = entries.some(
      ({ entityId, actionType }) => entityId === scene.id && actionType === 'scene.summary',
    );
    if (editor && isUndone) forgetHistory(editor);
  });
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
        ready.on('keepStep', summary.saveNow);
        undoActions?.follow(
          ready,
          ({ entityId, actionType }) => entityId === scene.id && actionType === 'scene.summary',
        );
      }}
      // A summary that was typed and deleted again is as before, so that undo has nothing to take back.
      onChange={(text, stepped) => summary.change(text || null, stepped)}
      onFocus={() => {
        onEnter();
        summary.focusHandlers.onFocus();
      }}
      onBlur={summary.focusHandlers.onBlur}
    />
  );
}
