import type { Editor } from '@tiptap/core';
import { markdownTextToDoc } from '#shared/documents/index';
import type { TextEnhancementRequest } from '#shared/records/ai-requests';
import type { Prompt } from '#shared/records/prompts';
import type { SpellcheckSettings } from '#shared/records/textcheck';
import { placeOfPassage } from '../../editor/pending-text';
import type { DocumentRange } from '../../editor/transactions';
import type { AiJobSource } from '../../jobs/job';
import { cancelAiJob } from '../../jobs/queue';
import { startSceneRewriteJob } from '../../jobs/start-jobs';
import type { RewriteRequest, RewriteTarget } from '../../kit/window-events';
import { announceAcceptedText } from '../beats/beat-writing';
import { proseReader } from '../prose';
import { TextRun } from '../text-run';
import { readPassage } from './passages';
import { mapRewriteInputs } from './rewrite-inputs';

export const rewriteKey = (target: RewriteTarget) =>
  target.type === 'loreEntry'
    ? `rewrite:${target.type}:${target.id}:${target.fieldKind}:${target.fieldId ?? ''}`
    : `rewrite:${target.type}:${target.id}`;

interface RewriteOptions extends Pick<RewriteRequest, 'target' | 'scope'> {
  editor: Editor;
  passage: DocumentRange;
  prompt: Prompt;
  prompts: Prompt[];
  instruction: string;
  segmentIndex: number;
  segmentCount: number;
  novelId: string | null;
  label: string;
  spellcheckSettings: SpellcheckSettings | null;
  waitForReady: () => Promise<unknown>;
}

/** Starts to rewrite a passage in its place. */
export function rewrite(order: RewriteOptions): TextRun {
  const { editor, target, passage, prompt, waitForReady } = order;
  const { sourceText, sourceMarkdown } = readPassage(editor.state.doc, passage);
  const isScene = target.type === 'scene';
  const isPart = order.scope === 'scene';
  const source = isScene ? sourceText : sourceMarkdown;
  const model = (prompt.models ?? []).find(
    ({ connectionId, modelId }) => connectionId.trim() && modelId?.trim(),
  );
  const modelSelection = model ? { connectionId: model.connectionId, modelId: model.modelId!.trim() } : null;
  const { segmentIndex, segmentCount, instruction } = order;
  const payload: TextEnhancementRequest = {
    promptId: prompt.id,
    sourceText,
    ...(!isScene && { sourceMarkdown }),
    instruction,
    segmentIndex,
    segmentCount,
    inputValues: mapRewriteInputs(prompt, order.prompts, { source, instruction, scope: order.scope }),
    ...(modelSelection && { model: modelSelection }),
    ...requested(order),
  };
  return new TextRun({
    key: rewriteKey(target),
    editor,
    findPlace: (doc) => placeOfPassage(doc, passage),
    read: isScene
      ? proseReader(order.spellcheckSettings, sourceText)
      : (text) => markdownTextToDoc(text).content,
    ask(callId, callbacks) {
      const { jobId } = startSceneRewriteJob({
        callId,
        callbacks,
        payload,
        source: sourceOf(order),
        modelSelectionForQueue: modelSelection,
        providerLabel: modelSelection?.connectionId,
        modelLabel: model?.name?.trim() || modelSelection?.modelId,
        waitForReady,
      });
      return () => void cancelAiJob(jobId);
    },
    onAccepted: isScene && !isPart ? announceAcceptedText(target.id, 'rewrite_apply') : undefined,
    isOwnStep: !isScene,
    isPart,
    keepsFailedText: true,
  });
}

function requested({ target, scope, novelId }: RewriteOptions) {
  switch (target.type) {
    case 'scene':
      return { targetType: 'scene', sceneId: target.id, scope } as const;
    case 'note':
      return { targetType: 'note', noteId: target.id, scope: 'selection' } as const;
    case 'loreEntry': {
      const { id, fieldKind, fieldId, fieldLabel } = target;
      return {
        targetType: 'loreEntry',
        loreEntryId: id,
        fieldKind,
        fieldId,
        fieldLabel,
        novelId,
        scope: 'selection',
      } as const;
    }
  }
}

function sourceOf({
  target,
  scope,
  label,
  novelId,
  segmentIndex,
  segmentCount,
}: RewriteOptions): AiJobSource {
  const about = { label, novelId, segmentIndex, segmentCount };
  switch (target.type) {
    case 'scene':
      return { ...about, kind: 'scene_rewrite', sceneId: target.id, scope };
    case 'note':
      return { ...about, kind: 'note_rewrite', noteId: target.id, scope: 'selection' };
    case 'loreEntry': {
      const { id: loreEntryId, fieldKind, fieldId = null, fieldLabel = null } = target;
      return {
        ...about,
        kind: 'lore_rewrite',
        loreEntryId,
        fieldKind,
        fieldId,
        fieldLabel,
        scope: 'selection',
      };
    }
  }
}
