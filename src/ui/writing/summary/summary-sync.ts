import { docToPlainText } from '#shared/documents/index';
import {
  type AutoSummarySettings,
  defaultAutoSummarySettings,
  AutoSummarySettings as SettingsRecord,
} from '#shared/records/preferences';
import type { UndoHistoryEntry } from '#shared/records/undo';
import { texts } from '../../i18n';
import { bridge } from '../../kit/bridge';
import { readWholeList } from '../../kit/records/whole-list';
import type { PageEvents } from '../../kit/window-events';
import { defaultPromptInputValues } from '../../prompts/collect-inputs';
import { byName } from '../../prompts/use-prompts';
import { summarize } from './summarize';

/** An accepted text after which the summary of its scene has to be updated. */
export interface SyncJob {
  jobId: string;
  novelId: string;
  sceneId: string;
  /** The place of the scene in the novel, for the list of jobs. */
  label: string;
  /** The undo steps with the text, in their order. The summary is undone with the last one. */
  undoGroupIds: string[];
  appliedProse: string;
  settings: AutoSummarySettings;
}

/** Reads the stored settings. Invalid ones count as switched off. */
export function readSummarySettings(stored: unknown): AutoSummarySettings {
  const { data } = SettingsRecord.safeParse({ ...defaultAutoSummarySettings, ...(stored as object | null) });
  return data ?? defaultAutoSummarySettings;
}

/** Whether the summary is updated after the writer has kept such a text. A line of dialogue never changes it. */
export const isSummaryDue = (
  { mode, includeRewriteApply }: AutoSummarySettings,
  source: PageEvents['tamberlyn:sceneAiKept']['source'],
) => mode !== 'off' && (source === 'beat_apply' || (source === 'rewrite_apply' && includeRewriteApply));

/** Writes a new summary of a scene. Returns false if the writer has cancelled it or undone the accepted text. */
export async function syncSummary(job: SyncJob, saveAll: () => Promise<unknown>): Promise<boolean> {
  const { jobId, novelId, sceneId, label, undoGroupIds, appliedProse, settings } = job;
  const undoGroupId = undoGroupIds.at(-1)!;
  await saveAll();
  const [{ data: scene }, prompts] = await Promise.all([
    bridge.scenes.getOne(sceneId),
    readWholeList('prompts', byName),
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
      jobId,
      undoGroupId,
    },
    novelId,
    label,
    model: trimmed(settings.model),
  });
  if (summary === null || !(await findSteps([undoGroupId])).length) return false;
  await bridge.scenes.update(sceneId, { summary, __undoGroupId: undoGroupId, edit: { isLate: true } });
  return true;
}

function trimmed(model: AutoSummarySettings['model']) {
  const connectionId = model?.connectionId.trim();
  return connectionId ? { connectionId, modelId: model!.modelId.trim() } : null;
}

const SEARCHED_STEPS = 200;

/** The steps of the groups that can still be undone, the latest first. */
export async function findSteps(undoGroupIds: string[]): Promise<UndoHistoryEntry[]> {
  const { data } = await bridge.undoHistory.list({ status: 'undo', limit: SEARCHED_STEPS });
  return data.filter(({ groupId }) => groupId && undoGroupIds.includes(groupId));
}

/** Whether the writer has edited the text of these steps while it grew, or the scene since then. */
export async function isEdited(sceneId: string, steps: UndoHistoryEntry[]): Promise<boolean> {
  const contentSteps = steps.filter(({ actionType }) => actionType === 'scene.content.revision');
  const [contentStep] = contentSteps;
  if (!contentStep) return false;
  // The writer's own words have divided the text into several steps. An undo of the last one would only remove its end.
  if (contentSteps.length > 1) return true;
  const [{ data: scene }, { data: revision }] = await Promise.all([
    bridge.scenes.getOne(sceneId),
    bridge.sceneRevisions.getOne(String(contentStep.after?.revisionId)),
  ]);
  return docToPlainText(scene?.content) !== docToPlainText(revision?.contentJson);
}

/** Restores the summary alone, as an undo step of its own. */
export async function restoreSummary(sceneId: string, { before }: UndoHistoryEntry) {
  const summary = (before?.summary ?? null) as string | null;
  await bridge.scenes.update(sceneId, { summary, __undoGroupId: crypto.randomUUID() });
}
