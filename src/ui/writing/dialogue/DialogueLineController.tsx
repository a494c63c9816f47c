/*
 * Lets a floating character write a line of dialogue at the caret of the manuscript. A request
 * arrives from the overlay with the id of a lore entry, `ask` checks that writing is possible, and
 * `writeDialogueLine` starts a run under `dialogueKey`. While that run exists, a toolbar below its
 * text offers to stop, keep, discard or retry. The overlay is told in return whether a caret and a
 * prompt are available, which character is active and which one has failed. There is one key for
 * all characters, so a request during a busy run is ignored.
 */
import { Paper, Popper } from '@mui/material';
import type { Editor } from '@tiptap/core';
import { type ReactNode, useEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react';
import { useNotify } from 'react-admin';
import { defaultDialogueLineSettings } from '#shared/records/preferences';
import { isModelAt } from '../../editor/pending-text-plugin';
import { leaveToolbar, useToolbarKey } from '../../editor/toolbar-key';
import { getTrackedCaret, onTrackedCaretChange, type TrackedCaret } from '../../editor/tracked-caret';
import { useTexts } from '../../i18n/use-texts';
import { bridge } from '../../kit/bridge';
import { useNovelPreferences } from '../../kit/records/novel-preferences';
import { resolveDialogueLinePrompt } from '../../prompts/dialogue-line-prompt';
import { usePrompts } from '../../prompts/use-prompts';
import { GenerationControls } from '../GenerationControls';
import { isBusy, runAt, useRun } from '../runs';
import { dialogueKey, writeDialogueLine } from './dialogue-line';

const ERROR_DURATION_MS = 4000;

interface Asked {
  /** The lore entry of the character. */
  sourceId: string;
  /**
   * The caret at the time of the request. A retry falls back to its position.
   */
  caret: TrackedCaret;
}

/** Writes a line of dialogue when the writer clicks on a floating character, and shows its progress there. */
export function DialogueLineController({ novelId }: { novelId: string }) {
  const { preferences } = useNovelPreferences(novelId);
  const prompts = usePrompts('dialogue_line') ?? [];
  const prompt = resolveDialogueLinePrompt(
    preferences?.dialogueLineSettings ?? defaultDialogueLineSettings,
    prompts,
  );
  const notify = useNotify();
  const run = useRun(dialogueKey);
  const [request, setRequest] = useState<Asked | null>(null);
  const [errorSourceId, setErrorSourceId] = useState<string | null>(null);
  // The snapshot is a boolean, so moving the caret does not render this again; gaining or losing
  // it does.
  const hasCaret = useSyncExternalStore(onTrackedCaretChange, () => getTrackedCaret() !== null);
  // `request` is not cleared when a run ends, so the run decides whether a character is active.
  const activeSourceId = (run && request?.sourceId) ?? null;
  const hasPrompt = Boolean(prompt);

  useEffect(() => {
    if (!errorSourceId) return;
    // The mark of a failed character goes away after 4 seconds. If another character fails
    // meanwhile, the cleanup stops the old timer and the new mark gets its full time.
    const timer = setTimeout(() => setErrorSourceId(null), ERROR_DURATION_MS);
    return () => clearTimeout(timer);
  }, [errorSourceId]);
  useEffect(() => {
    const state = { manuscriptTargetAvailable: hasCaret, hasDialogueLinePrompt: hasPrompt };
    void bridge.floaterOverlay
      .updateDialogueState({ ...state, activeSourceId, errorSourceId })
      .catch(console.error);
  }, [hasCaret, hasPrompt, activeSourceId, errorSourceId]);

  const ask = (sourceId: string, caret = getTrackedCaret()) => {
    // Nothing is marked as failed here: a missing prompt is already reported to the overlay, and a
    // busy run goes on undisturbed.
    if (!prompt || isBusy(dialogueKey)) return;
    // The range includes the neighbours of the caret, because an empty range overlaps nothing.
    const isFree = ({ editor, from }: TrackedCaret) =>
      !editor.isDestroyed && !isModelAt(editor.state, { from: from - 1, to: from + 1 });
    // A missing caret, a destroyed editor or text of a model at the caret marks the character as
    // failed, and no run is started.
    if (!caret || !isFree(caret)) return setErrorSourceId(sourceId);
    setErrorSourceId(null);
    setRequest({ sourceId, caret });
    // The writer may have scrolled away from the caret.
    caret.editor.commands.scrollIntoView();
    writeDialogueLine({
      caret,
      loreEntryId: sourceId,
      promptId: prompt.id,
      spellcheckSettings: preferences?.spellcheckSettings ?? null,
      onFailed() {
        // The run is looked up again, since it may be gone by now. Discarding it means that a
        // failure is shown at the character, not in the toolbar.
        runAt(dialogueKey)?.discard();
        setErrorSourceId(sourceId);
      },
    });
  };
  // The overlay is subscribed to once, on mount. Through this ref its handler calls the `ask` of
  // the latest render; otherwise it would keep the prompt and preferences of the first one, when
  // they may not have loaded yet.
  const latest = useRef(ask);
  latest.current = ask;
  useEffect(() => bridge.floaterOverlay.onDialogueRequest(({ sourceId }) => latest.current(sourceId)), []);

  // The request is local state, so a newly mounted controller has none even if a run exists.
  if (!run || !request) return null;
  const { editor, sceneId } = request.caret;
  return (
    <BelowText editor={editor} callId={runAt(dialogueKey)!.callId}>
      <GenerationControls
        isRunning={run.phase !== 'over'}
        wordCount={run.words}
        onStop={() => runAt(dialogueKey)?.stop()}
        onApply={() => runAt(dialogueKey)?.accept()}
        onDiscard={() => runAt(dialogueKey)?.discard()}
        onRetry={() => {
          // This comes before the discard, so the written text stays when there is no prompt to
          // replace it with.
          if (!prompt) return notify('novels.settings.dialogueLine.noPrompts', { type: 'warning' });
          // The old run has to go first, because `ask` refuses a busy key and a place with pending
          // text. Its discard returns where the text was, which may differ from the original caret
          // after edits.
          const from = runAt(dialogueKey)?.discard()?.from ?? request.caret.from;
          ask(request.sourceId, { editor, sceneId, from });
        }}
      />
    </BelowText>
  );
}

interface BelowTextProps {
  editor: Editor;
  callId: string;
  children: ReactNode;
}

/** A toolbar that stays below the text of a call while the page scrolls. */
function BelowText({ editor, callId, children }: BelowTextProps) {
  const translate = useTexts();
  const bar = useRef<HTMLDivElement>(null);
  useToolbarKey(editor, bar);
  // The anchor is an object that measures the text whenever it is asked, so the toolbar can follow
  // it. Memoizing keeps the same anchor while the text grows.
  const anchor = useMemo(
    () => ({
      contextElement: editor.view.dom,
      getBoundingClientRect() {
        // The text of a call may span several elements, and the last one marks its end. Before the
        // first one exists, the whole editor is the anchor.
        const textElements = editor.view.dom.querySelectorAll(`[data-ai-call="${callId}"]`);
        return (textElements[textElements.length - 1] ?? editor.view.dom).getBoundingClientRect();
      },
    }),
    [editor, callId],
  );
  return (
    <Popper
      open
      ref={bar}
      role="toolbar"
      aria-keyshortcuts="Alt+F10"
      anchorEl={anchor}
      placement="bottom-start"
      popperOptions={{ strategy: 'fixed' }}
      sx={{ zIndex: 1400 }}
      onKeyDown={leaveToolbar}
    >
      <Paper elevation={6} title={translate('editor.bubbleMenu.byKeyboard')} sx={{ mt: '10px', p: 1 }}>
        {children}
      </Paper>
    </Popper>
  );
}
