/*
 * Starts the model run that replaces one passage of an editor, and builds the request for it.
 * `rewrite` creates a `TextRun` under the target's key and gives it callbacks to find the place,
 * read the answer and start the job. The payload is built in a callback too, which looks up the
 * run by that same key and reads the passage from the run's document. The target type decides the
 * shape of the request and of the job's source. Each call handles one passage; moving on to the
 * next part of a scene is left to the caller.
 */
import type { Editor } from '@tiptap/core';
import { markdownTextToDoc } from '#shared/documents/index';
import type { TextEnhancementRequest } from '#shared/records/ai-requests';
import type { Prompt } from '#shared/records/prompts';
import type { SpellcheckSettings } from '#shared/records/textcheck';
import { type DocumentRange, rangeTouchesNode } from '../../editor/transactions';
import { texts } from '../../i18n';
import { cancelAiJob } from '../../jobs/queue';
import { startSceneRewriteJob } from '../../jobs/start-jobs';
import type { RewriteRequest, RewriteTarget } from '../../kit/window-events';
import { proseReader } from '../prose';
import { runAt } from '../runs';
import { type KeptText, TextRun } from '../text-run';
import { isHiddenFromAi, readPassage } from './passages';
import { mapRewriteInputs } from './rewrite-inputs';

/**
 * Requests for the same text share a key, which is how a text that is already being rewritten is
 * recognised. The key of a lore entry includes the field, so a run in one field does not count as
 * a run in another.
 */
export const rewriteKey = (target: RewriteTarget) =>
  target.type === 'loreEntry'
    ? `rewrite:${target.type}:${target.id}:${target.fieldKind}:${target.fieldId ?? ''}`
    : `rewrite:${target.type}:${target.id}`;

/** The rewriting of a selection, or of a whole scene part by part. */
export interface RewritePass extends RewriteRequest {
  /** The selection, or the present part of the scene. */
  passage: DocumentRange;
  prompt: Prompt;
  prompts: Prompt[];
  spellcheckSettings: SpellcheckSettings | null;
  instruction: string;
  /**
   * Counts from 0; the progress panel adds one to show it.
   */
  segmentIndex: number;
  /**
   * Can change from part to part, because the rest of the scene is read again after each decision.
   */
  segmentCount: number;
}

interface RewriteOptions extends RewritePass {
  editor: Editor;
  novelId: string | null;
  label: string;
  onKept: (text: KeptText) => void;
}

/** Starts to rewrite a passage in its place. */
export function rewrite(options: RewriteOptions): TextRun {
  const { editor, target, passage, prompt } = options;
  // The answer for a scene goes through the prose reader, which also gets the original text and
  // the spellcheck settings. For other targets it is parsed as Markdown.
  const isScene = target.type === 'scene';
  // Takes the first model whose two ids are both non-blank. If there is none, the payload has no
  // `model` and the queue gets `null`.
  const model = (prompt.models ?? []).find(
    ({ connectionId, modelId }) => connectionId.trim() && modelId?.trim(),
  );
  const modelSelection = model ? { connectionId: model.connectionId, modelId: model.modelId!.trim() } : null;
  const { segmentIndex, segmentCount, label, novelId } = options;
  return new TextRun({
    key: rewriteKey(target),
    editor,
    sceneId: isScene ? target.id : undefined,
    findPlace: () => passage,
    read: isScene
      ? proseReader(options.spellcheckSettings, readPassage(editor.state.doc, passage).sourceText)
      : (text) => markdownTextToDoc(text).content,
    ask(callId, callbacks) {
      const { jobId } = startSceneRewriteJob({
        callId,
        callbacks,
        payload: () => ({
          ...describePassage(options),
          ...(modelSelection && { model: modelSelection }),
        }),
        source: { ...describeTarget(options).source, label, novelId, segmentIndex, segmentCount },
        modelSelectionForQueue: modelSelection,
        modelLabel: model?.name?.trim() || modelSelection?.modelId,
      });
      return () => void cancelAiJob(jobId);
    },
    onKept: options.onKept,
    // A whole scene is rewritten in parts, from one beat to the next.
    isPart: options.scope === 'scene',
    isRewriting: true,
  });
}

/** The request, with the passage as it is now. Throws if the writer has hidden some of it since they asked. */
function describePassage(options: RewriteOptions): TextEnhancementRequest {
  const { target, prompt, prompts, instruction, scope, segmentIndex, segmentCount } = options;
  // The assertions need the run to be registered under its key, with a passage, when the payload
  // is built. `options.passage` would not do here, as its positions belong to the document at the
  // start.
  const { doc, place } = runAt(rewriteKey(target))!.passage!;
  if (rangeTouchesNode(doc, place, isHiddenFromAi))
    throw new Error(texts.translate('novels.manuscript.rewrite.disabledHiddenSectionSelection'));
  const { sourceText, sourceMarkdown } = readPassage(doc, place);
  const isScene = target.type === 'scene';
  // The prompt's passage input gets plain text for a scene and Markdown for a note or lore entry.
  const source = isScene ? sourceText : sourceMarkdown;
  return {
    promptId: prompt.id,
    sourceText,
    ...(!isScene && { sourceMarkdown }),
    instruction,
    segmentIndex,
    segmentCount,
    inputValues: mapRewriteInputs(prompt, prompts, { source, instruction, scope }),
    ...describeTarget(options).request,
  };
}

/** The target as the request names it, and as the list of jobs does. */
function describeTarget({ target, scope, novelId }: RewriteOptions) {
  switch (target.type) {
    case 'scene': {
      const about = { sceneId: target.id, scope };
      return {
        request: { targetType: 'scene', ...about },
        source: { kind: 'scene_rewrite', ...about },
      } as const;
    }
    case 'note': {
      // The scope is fixed here, not taken from the options; the same holds for lore entries.
      const about = { noteId: target.id, scope: 'selection' } as const;
      return {
        request: { targetType: 'note', ...about },
        source: { kind: 'note_rewrite', ...about },
      } as const;
    }
    case 'loreEntry': {
      const { id: loreEntryId, fieldKind, fieldId, fieldLabel } = target;
      const about = { loreEntryId, fieldKind, fieldId, fieldLabel, scope: 'selection' } as const;
      return {
        request: { targetType: 'loreEntry', novelId, ...about },
        source: { kind: 'lore_rewrite', ...about },
      } as const;
    }
  }
}
