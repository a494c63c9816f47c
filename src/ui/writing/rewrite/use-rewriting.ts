import { useQueryClient } from '@tanstack/react-query';
import type { Editor } from '@tiptap/core';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useNotify } from 'react-admin';
import { endRewritingInParts, isModelAt } from '../../editor/pending-text-plugin';
import { type DocumentRange, rangeTouchesNode } from '../../editor/transactions';
import { useTexts } from '../../i18n/use-texts';
import { messageOf } from '../../kit/errors';
import { useOpenNovelId } from '../../kit/open-novel-id';
import { preferencesQuery } from '../../kit/records/novel-preferences';
import { wholeListQuery } from '../../kit/records/whole-list';
import { type RewriteRequest, type RewriteTarget, usePageEvent } from '../../kit/window-events';
import { byName } from '../../prompts/use-prompts';
import { announceKeptText } from '../beats/beat-writing';
import { useFindScene } from '../find-scene';
import { isBusy, runAt, useHasRun } from '../runs';
import type { KeptText } from '../text-run';
import { isHiddenFromAi, readPassage, rewriteSceneSegments, withoutOuterBlanks } from './passages';
import { defaultRewritePrompt, modeTexts } from './rewrite-prompts';
import { type RewritePass, rewrite, rewriteKey } from './rewrite-run';

interface Rewritten {
  editor: Editor | null;
  target: RewriteTarget;
  /** The name of the text, when it is not a scene. */
  label?: string;
}

/** Handles the requests to rewrite a text, and the writer's decisions about the result. */
export function useRewriting({ editor, target, label }: Rewritten) {
  const text = useTexts('novels.manuscript.rewrite');
  const notify = useNotify();
  const client = useQueryClient();
  const novelId = useOpenNovelId();
  const findScene = useFindScene();
  const [dialogRequest, setDialogRequest] = useState<RewriteRequest | null>(null);
  const [pass, setPass] = useState<RewritePass | null>(null);
  const key = rewriteKey(target);
  /** Tells the writer why nothing is rewritten. */
  const refuse = (reason: string) => {
    notify(text(reason), { type: 'warning' });
    return false;
  };

  const canBegin = ({ passage }: RewritePass): boolean => {
    if (rangeTouchesNode(editor!.state.doc, passage, isHiddenFromAi))
      return refuse('disabledHiddenSectionSelection');
    if (!readPassage(editor!.state.doc, passage).sourceText) return refuse('errors.noText');
    return !isModelAt(editor!.state, passage) || refuse('disabledAtWork');
  };
  const begin = (next: RewritePass) => {
    rewrite({
      ...next,
      editor: editor!,
      novelId,
      label: [findScene(target.id).label, label].filter(Boolean).join(' > '),
      onKept: (text) => keptParts.current.push(text),
    });
    setPass(next);
  };

  const tryToStart = async (request: RewriteRequest, instruction: string, promptId?: string) => {
    if (!editor) return false;
    // The page usually knows both, so that the writer has no time to select something else.
    const [prompts, preferences] = await Promise.all([
      client.fetchQuery({ ...wholeListQuery('prompts', byName), staleTime: Infinity }),
      novelId ? client.fetchQuery({ ...preferencesQuery(novelId), staleTime: Infinity }) : null,
    ]);
    // If they had to be read, the writer may have left the page. A rewriting that begins now would never end.
    if (editor.isDestroyed) return false;
    const spellcheckSettings = preferences?.spellcheckSettings ?? null;
    const rewriting = prompts.filter(({ type }) => type === 'text_enhancement');
    const prompt =
      rewriting.find(({ id }) => id === promptId) ?? defaultRewritePrompt(rewriting, request.mode);
    const { doc, selection: marked } = editor.state;
    const selection = withoutOuterBlanks(doc, marked);
    if (!prompt) return refuse(rewriting.length ? 'errors.noSuitablePrompt' : 'errors.unavailableNoPrompt');
    if (isBusy(key)) return refuse('disabledAtWork');
    const passages = request.scope === 'scene' ? rewriteSceneSegments(doc) : [selection];
    const first = {
      ...request,
      passage: passages[0] ?? { from: 0, to: 0 },
      prompt,
      prompts,
      instruction,
      spellcheckSettings,
      segmentIndex: 0,
      segmentCount: passages.length,
    };
    if (!canBegin(first)) return false;
    // The selection is cleared, because the next letter would replace the passage.
    if (request.scope === 'selection') editor.commands.setTextSelection(selection.to);
    begin(first);
    return true;
  };

  /** Returns whether the rewriting has started. If not, the writer has been told why. */
  const start = (...options: Parameters<typeof tryToStart>): Promise<boolean> =>
    tryToStart(...options).catch((error) => {
      notify(messageOf(error), { type: 'error' });
      return false;
    });

  usePageEvent('tamberlyn:textEnhancementRequested', (request) => {
    if (rewriteKey(request.target) !== key || !editor) return;
    const { mode } = request;
    // The editor takes the focus in the next frame, and would take it from a dialog that is already open.
    if (mode === 'custom' || mode === 'prompt') requestAnimationFrame(() => setDialogRequest(request));
    else void start(request, text(`instructions.${modeTexts[mode]}_action_instruction`));
  });

  const hasRun = useHasRun(key);
  /** The parts of the present rewriting that the writer has kept. */
  const keptParts = useRef<KeptText[]>([]);
  const announceParts = () => {
    const parts = keptParts.current;
    keptParts.current = [];
    if (!parts.length || target.type !== 'scene') return;
    const prose = parts.map((part) => part.prose).join('\n\n');
    const undoGroupIds = parts.flatMap((part) => part.undoGroupIds);
    announceKeptText(target.id, 'rewrite_apply')({ prose, undoGroupIds });
  };
  const end = () => {
    if (pass?.scope === 'scene' && editor && !editor.isDestroyed) endRewritingInParts(editor);
    announceParts();
    setPass(null);
  };
  // The run has ended, because the writer has deleted the passage for example.
  // biome-ignore lint/correctness/useExhaustiveDependencies: `end` uses the latest pass
  useEffect(() => {
    if (!hasRun) end();
  }, [hasRun]);

  const thenNext = (decide: () => DocumentRange | undefined) => () => {
    const decided = decide();
    if (!pass) return;
    const { segmentIndex, segmentCount } = pass;
    const { doc } = editor!.state;
    // The parts are read again, because the writer may have deleted a beat between two of them, or this whole part.
    const remaining = decided
      ? rewriteSceneSegments(doc, decided.to)
      : rewriteSceneSegments(doc).slice(segmentIndex);
    const next = {
      ...pass,
      passage: remaining[0]!,
      segmentIndex: segmentIndex + 1,
      segmentCount: segmentIndex + 1 + remaining.length,
    };
    // Text that was added behind the last part is not rewritten.
    const hasNext = segmentIndex < segmentCount - 1 && remaining.length > 0;
    if (!hasNext || !canBegin(next)) return end();
    begin(next);
  };

  // biome-ignore lint/correctness/useExhaustiveDependencies: when the writer leaves the page
  useLayoutEffect(() => announceParts, []);

  return {
    key,
    dialogRequest,
    pass,
    start,
    closeDialog: () => setDialogRequest(null),
    onStop: () => runAt(key)?.stop(),
    onApply: thenNext(() => runAt(key)?.accept()),
    onDiscard: thenNext(() => runAt(key)?.discard()),
    onRetry: () => runAt(key)?.retry(),
  };
}

export type Rewriting = ReturnType<typeof useRewriting>;
