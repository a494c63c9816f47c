import type { SceneSummaryRequest } from '#shared/records/ai-requests';
import type { ModelConfig } from '#shared/records/models';
import { runSceneSummaryJob } from '../../jobs/start-jobs';
import { bridge } from '../../kit/bridge';

interface SummaryOptions {
  payload: SceneSummaryRequest;
  novelId: string | null;
  label: string;
  model: ModelConfig | null;
}

/** Asks a model for the summary of a scene. Null when the writer has cancelled the job or deleted the scene. */
export async function summarize({ payload, novelId, label, model }: SummaryOptions): Promise<string | null> {
  const { sceneId } = payload;
  const answer = await runSceneSummaryJob({
    payload: { ...payload, ...(model && { model }) },
    source: { kind: 'scene_summary', label, novelId, sceneId },
    modelSelectionForQueue: model,
    modelLabel: model?.modelId,
  });
  if (!answer || !(await bridge.scenes.getOne(sceneId)).data) return null;
  return answer.data.summary;
}
