import type { AiJobSource, AiJobView } from './job';

/** The time that a job has waited, has been running, or took in total; in milliseconds. */
export const jobElapsedMs = ({ createdAt, startedAt, finishedAt }: AiJobView, now: number): number =>
  (finishedAt ?? now) - (startedAt ?? createdAt);

export function formatJobElapsed(milliseconds: number, locale: string): string {
  const seconds = Math.max(Math.floor(milliseconds / 1000), 0);
  const parts = {
    hour: Math.floor(seconds / 3600),
    minute: Math.floor(seconds / 60) % 60,
    second: seconds % 60,
  };
  // Leading units of 0 are left out.
  const units = (['hour', 'minute', 'second'] as const).slice(parts.hour ? 0 : parts.minute ? 1 : 2);
  const unitDisplay = locale === 'en' ? 'narrow' : 'short';
  return units
    .map((unit) => new Intl.NumberFormat(locale, { style: 'unit', unit, unitDisplay }).format(parts[unit]))
    .join(' ');
}

const typeTexts: Record<AiJobSource['kind'], string> = {
  scene_beat: 'sceneBeat',
  chat_reply: 'chatReply',
  scene_summary: 'sceneSummary',
  scene_rewrite: 'sceneRewrite',
  note_rewrite: 'noteRewrite',
  lore_rewrite: 'loreRewrite',
};

export const jobTypeLabelKey = ({ source }: Pick<AiJobView, 'source'>) =>
  `ai.jobs.drawer.types.${typeTexts[source.kind]}`;

export const jobStatusColor: Record<AiJobView['status'], string> = {
  queued: 'warning.main',
  running: 'info.main',
  cancelling: 'info.main',
  completed: 'success.main',
  failed: 'error.main',
  cancelled: 'text.disabled',
};

/** The address of the page that shows the text of the job. Null when it has no address. */
export function jobSourcePath(source: AiJobSource): string | null {
  const { kind, novelId } = source;
  if (!novelId || kind === 'note_rewrite' || kind === 'lore_rewrite') return null;
  if (kind === 'chat_reply')
    return `/novels/${novelId}/chats?conversationId=${encodeURIComponent(source.conversationId)}`;
  const scene = `/novels/${novelId}/manuscript/all/${source.sceneId}`;
  if (kind !== 'scene_beat') return scene;
  return `${scene}?nodeId=${encodeURIComponent(source.beatId)}&sceneId=${source.sceneId}`;
}

/** A chat without a novel has no address, but it opens in a window of its own. */
export const canJumpToJobSource = (source: AiJobSource) =>
  source.kind === 'chat_reply' || jobSourcePath(source) !== null;
