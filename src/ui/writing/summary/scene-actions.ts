/*
 * Builds the props with which a scene's action menu offers a summary and a rewriting by a model. A
 * summary is carried out here: the chosen prompt and model go through the scene's queue to
 * `summarize`, and the answer is stored and fetched again. A rewriting is only announced as a page
 * event, for a listener elsewhere to start. What the menu shows as running or disabled comes from
 * the shared queue and the runs of the page, so work begun in other places counts too.
 */
import { useNotify } from 'react-admin';
import type { ModelConfig } from '#shared/records/models';
import type { Prompt } from '#shared/records/prompts';
import { useTexts } from '../../i18n/use-texts';
import { bridge } from '../../kit/bridge';
import { messageOf } from '../../kit/errors';
import { useWholeList } from '../../kit/records/whole-list';
import { announce } from '../../kit/window-events';
import { useLatestNovel } from '../../novel/NovelEditorProvider';
import type { StructureScene } from '../../novel/novel-structure';
import type { StructureActionsMenuProps } from '../../novel/StructureActionsMenu';
import { defaultPromptInputValues } from '../../prompts/collect-inputs';
import { byName } from '../../prompts/use-prompts';
import { useFindScene } from '../find-scene';
import { rewriteKey } from '../rewrite/rewrite-run';
import { useIsBusy } from '../runs';
import { summarize } from './summarize';
import { useSummaryWork, workOnSummary } from './summary-queue';

/** Splits the key at its first colon. The id of a connection has none, while that of a model may. */
function readModelKey(key?: string): ModelConfig | null {
  // For example, `a1:llama:8b` gives the connection `a1` and the model `llama:8b`. A missing key,
  // or one with nothing before or after the colon, does not match, and the empty array then leaves
  // both parts undefined.
  const [, connectionId, modelId] = /^([^:]+):(.+)$/s.exec(key ?? '') ?? [];
  return connectionId && modelId ? { connectionId, modelId } : null;
}

/** The actions that models offer for a whole scene: to summarise it and to rewrite it. */
export function useModelActions(scene: StructureScene): Partial<StructureActionsMenuProps> {
  const translate = useTexts();
  const notify = useNotify();
  const { structure, refetch } = useLatestNovel();
  const findScene = useFindScene();
  const { data: all = [], isLoading } = useWholeList('prompts', byName);
  const summaryCause = useSummaryWork(scene.id);
  const prompts = all.filter(({ type }) => type === 'scene_summarization');

  const write = async (prompt: Prompt, modelKey?: string) => {
    try {
      const summary = await summarize({
        payload: {
          sceneId: scene.id,
          promptId: prompt.id,
          inputValues: defaultPromptInputValues(prompt, all),
        },
        novelId: structure.current?.id ?? null,
        label: findScene(scene.id).label,
        model: readModelKey(modelKey),
      });
      if (summary === null) return;
      // The new group separates the summary from text that the writer has just typed there.
      const edit = { isLate: true };
      await bridge.scenes.update(scene.id, { summary, __undoGroupId: crypto.randomUUID(), edit });
      // The queue counts this task as running until the promise settles, so `isGenerating` stays
      // true until the page has the new summary.
      await refetch();
      notify('novels.manuscript.autoSummary.written', { type: 'info' });
    } catch (error) {
      // Failures end here because a task of the queue must not reject: it would stay at the head,
      // and later summaries of this scene would never start.
      notify(messageOf(error), { type: 'error' });
    }
  };
  const isRewriting = useIsBusy(rewriteKey({ type: 'scene', id: scene.id }));
  const canRewrite = all.some(({ type }) => type === 'text_enhancement');
  const whyNoRewrite = canRewrite ? 'disabledAtWork' : 'disabledNoPrompt';
  return {
    summarizeSceneOptions: {
      prompts: prompts.map(({ id, name, description, models = [] }) => ({ id, name, description, models })),
      promptsLoading: isLoading,
      isGenerating: summaryCause !== null,
      onGenerate(promptId, modelKey) {
        const prompt = prompts.find(({ id }) => id === promptId);
        // A click during another summary of the scene, even an automatic one, is dropped and not
        // queued.
        if (!summaryCause && prompt) void workOnSummary(scene.id, 'asked', () => write(prompt, modelKey));
      },
    },
    rewriteSceneOptions: {
      enabled: canRewrite && !isRewriting,
      disabledReason: translate(`novels.manuscript.rewrite.${whyNoRewrite}`),
      isRunning: false,
      onRewrite: (mode) =>
        announce('tamberlyn:textEnhancementRequested', {
          target: { type: 'scene', id: scene.id },
          scope: 'scene',
          mode,
        }),
    },
  };
}
