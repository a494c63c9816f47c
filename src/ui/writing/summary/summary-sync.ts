import { docToPlainText } from '#shared/documents/index';
import { proseForAi } from '#shared/kept-from-ai';
import {
  type AutoSummarySettings,
  defaultAutoSummarySettings,
  AutoSummarySettings as SettingsRecord,
} from '#shared/records/preferences';
import type { UndoHistoryEntry } from '#shared/records/undo';
import { texts } from '../../i18n';
import { bridge } from '../../kit/bridge';
import { readWholeList } from '../../kit/whole-list';
import type { PageEvents } from '../../kit/window-events';
import { defaultPromptInputValues } from '../../prompts/collect-inputs';
import { summarize } from './summarize';

/** A text that the writer has taken, and after which the summary of its scene shall follow. */
export interface SyncJob {
  jobId: string;
  novelId: string;
  sceneId: string;
  /** Where the scene stands. */
  label: string;
  undoGroupId: string;
  appliedProse: string;
  settings: AutoSummarySettings;
}

/** As they are stored, or switched off where that cannot be read. */
export function readSummarySettings(stored: unknown): AutoSummarySettings {
  const { data } = SettingsRecord.safeParse({ ...defaultAutoSummarySettings, ...(stored as object | null) });
  return data ?? defaultAutoSummarySettings;
}

/**
 * Whether summaries follow what the writer has taken there: once, when all of it is taken. A line of dialogue changes no
 * summary.
 */
export const isFollowed = (
  { mode, includeRewriteApply }: AutoSummarySettings,
  { source, isGoingOn }: Pick<PageEvents['tamberlyn:sceneAiApplied'], 'source' | 'isGoingOn'>,
) =>
  mode !== 'off' &&
  !isGoingOn &&
  (source === 'beat_apply' || (source === 'rewrite_apply' && includeRewriteApply));

/** Writes the summary of one scene anew. False when the text that it was for has been undone meanwhile. */
export async function syncSummary(job: SyncJob, saveAll: () => Promise<unknown>): Promise<boolean> {
  const { jobId, novelId, sceneId, label, undoGroupId, appliedProse, settings } = job;
  await saveAll();
  const [{ data: scene }, prompts] = await Promise.all([
    bridge.scenes.getOne(sceneId),
    readWholeList('prompts', { sort: { field: 'name', order: 'ASC' } }),
  ]);
  if (!scene) throw new Error('Scene not found while auto-syncing summary.');
  const isUpdate =
    settings.mode === 'update' || (settings.mode === 'smart' && Boolean(scene.summary?.trim()));
  const mode = isUpdate ? 'update' : 'regenerate';
  const promptId = (isUpdate ? settings.updatePromptId : settings.regeneratePromptId)?.trim();
  const prompt = prompts.find(({ id }) => id === promptId);
  if (!prompt) {
    const name = texts.translate(`novels.settings.autoSummary.modes.${mode}`);
    const problem = promptId ? 'promptMissing' : 'promptNotConfigured';
    throw new Error(texts.translate(`novels.manuscript.autoSummary.${problem}`, { mode: name, promptId }));
  }
  const summary = await summarize({
    payload: {
      sceneId,
      promptId: prompt.id,
      inputValues: defaultPromptInputValues(prompt, prompts),
      mode,
      existingSummary: scene.summary ?? null,
      appliedProse,
      sceneProseContext: proseForAi(scene.content),
      jobId,
      undoGroupId,
    },
    novelId,
    label,
    model: trimmed(settings.model),
  });
  if (!(await findSteps(undoGroupId)).length) return false;
  await bridge.scenes.update(sceneId, { summary, __undoGroupId: undoGroupId });
  return true;
}

function trimmed(model: AutoSummarySettings['model']) {
  const connectionId = model?.connectionId.trim();
  return connectionId ? { connectionId, modelId: model!.modelId.trim() } : null;
}

const withinReach = 200;

/** The steps of the group that can still be undone, the latest first. */
export async function findSteps(undoGroupId: string): Promise<UndoHistoryEntry[]> {
  const { data } = await bridge.undoHistory.list({ status: 'undo', limit: withinReach });
  return data.filter(({ groupId }) => groupId === undoGroupId);
}

/** Whether the writer has gone on in the scene since they have taken the text of these steps. */
export async function isWrittenOn(sceneId: string, steps: UndoHistoryEntry[]): Promise<boolean> {
  const taken = steps.find(({ actionType }) => actionType === 'scene.content.revision');
  if (!taken) return false;
  const [{ data: scene }, { data: version }] = await Promise.all([
    bridge.scenes.getOne(sceneId),
    bridge.sceneRevisions.getOne(String(taken.after?.revisionId)),
  ]);
  return docToPlainText(scene?.content) !== docToPlainText(version?.contentJson);
}

/** The summary alone goes back, as a step of its own. */
export async function putSummaryBack(sceneId: string, steps: UndoHistoryEntry[]) {
  const written = steps.find(({ actionType }) => actionType === 'scene.summary');
  const summary = (written?.before?.summary ?? null) as string | null;
  await bridge.scenes.update(sceneId, { summary, __undoGroupId: crypto.randomUUID() });
}
