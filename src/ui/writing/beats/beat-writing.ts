/*
 * Connects a beat to a `TextRun`, which holds the text that a model writes below it. The run gets
 * functions to find its place in the document, to start the job and to cancel it. Once text is
 * kept, an event with its undo groups is announced, unless there are none.
 */
import type { Editor } from '@tiptap/core';
import type { Node } from '@tiptap/pm/model';
import type { ProseGenerationRequest } from '#shared/records/ai-requests';
import type { SpellcheckSettings } from '#shared/records/textcheck';
import type { DocumentRange } from '../../editor/transactions';
import { texts } from '../../i18n';
import { cancelAiJob } from '../../jobs/queue';
import { type AiJobStartOptions, startSceneBeatJob } from '../../jobs/start-jobs';
import { announce } from '../../kit/window-events';
import { proseReader } from '../prose';
import { type KeptText, TextRun } from '../text-run';

/**
 * Code that looks up the run of a beat must build the same key, as `useBeat` does for
 * `currentRun`.
 */
export const beatKey = (sceneId: string, beatId: string) => `beat:${sceneId}:${beatId}`;

interface BeatWriting extends AiJobStartOptions<ProseGenerationRequest> {
  editor: Editor;
  spellcheckSettings: SpellcheckSettings | null;
  onFailed: (error: Error) => void;
}

/** Starts to write prose below a beat. Pending text at this place is replaced. */
export function writeFromBeat({ editor, spellcheckSettings, onFailed, ...job }: BeatWriting): TextRun {
  const { sceneId, beatNodeId } = job.payload;
  return new TextRun({
    key: beatKey(sceneId, beatNodeId),
    editor,
    sceneId,
    findPlace: (doc) => placeBelow(doc, beatNodeId),
    label: texts.translate('ai.generationControls.processing'),
    read: proseReader(spellcheckSettings),
    // The run supplies the call id and the callbacks, which come after `...job` so that they win.
    // Cancelling needs the id of the job instead, so it is captured in the returned function.
    ask(callId, callbacks) {
      const { jobId } = startSceneBeatJob({ ...job, callId, callbacks });
      return () => void cancelAiJob(jobId);
    },
    onKept: announceKeptText(sceneId, 'beat_apply'),
    onFailed,
    keepsPartialText: true,
  });
}

/**
 * The place is an empty range right after the beat: a beat at position 10 with size 7 gives 17 to
 * 17. The result is null if the beat is no longer in the document.
 */
function placeBelow(doc: Node, beatId: string): DocumentRange | null {
  let below: number | undefined;
  doc.descendants((node, position) => {
    if (node.type.name === 'beat' && node.attrs.id === beatId) below = position + node.nodeSize;
    // Returning false skips the children of a node, not its later siblings. Textblocks are tested
    // themselves but not entered.
    return below === undefined && !node.isTextblock;
  });
  return below === undefined ? null : { from: below, to: below };
}

/** Announces that the writer has kept a text of a model. It has no undo steps if its beat was deleted. */
export const announceKeptText =
  (sceneId: string, source: 'beat_apply' | 'rewrite_apply' | 'dialogue_line_insert') =>
  ({ prose, undoGroupIds }: KeptText) =>
    undoGroupIds.length > 0 &&
    announce('tamberlyn:sceneAiKept', { sceneId, undoGroupIds, keptProse: prose, source });
