import type { SceneSummaryRequest } from '#shared/records/ai-requests';
import type { ModelConfig } from '#shared/records/models';
import { texts } from '../../i18n';
import { runSceneSummaryJob } from '../../jobs/start-jobs';
import { bridge } from '../../kit/bridge';

interface SummaryOptions {
  payload: SceneSummaryRequest;
  novelId: string | null;
  label: string;
  model: ModelConfig | null;
}

/**
 * Asks a model for the summary of a scene. An empty answer is an error, so that it does not replace the present
 * summary. Null when the writer has cancelled the job or deleted the scene.
 */
export async function summarize({ payload, novelId, label, model }: SummaryOptions): Promise<string | null> {
  const { sceneId } = payload;
  const answer = await runSceneSummaryJob({
    payload: { ...payload, ...(model && { model }) },
    source: { kind: 'scene_summary', label, novelId, sceneId },
    modelSelectionForQueue: model,
    providerLabel: model?.connectionId,
    modelLabel: model?.modelId,
  });
  if (!answer || !(await bridge.scenes.getOne(sceneId)).data) return null;
  const { summary } = answer.data;
  if (!summary?.trim()) throw new Error(texts.translate('ai.generationControls.nothingWritten'));
  return summary;
}
