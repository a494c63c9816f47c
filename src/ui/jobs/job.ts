import { LLM_ERROR_KINDS, type LlmErrorKind } from '#shared/errors';

export type AiJobType =
  'scene_beat_generation' | 'scene_rewrite_generation' | 'scene_summary_generation' | 'chat_reply_generation';

export type AiJobStatus = 'queued' | 'running' | 'cancelling' | 'completed' | 'failed' | 'cancelled';

/** What a running job is busy with. */
export type AiJobSubphase = 'preparing_context' | 'thinking' | 'streaming';

type PartOfText = { segmentIndex: number; segmentCount: number };
type OfScene = { sceneId: string };

/** What a job works for. */
export type AiJobSource = { label: string; novelId: string | null } & (
  | ({ kind: 'scene_beat'; beatId: string } & OfScene)
  | ({ kind: 'scene_rewrite'; scope: 'selection' | 'scene' } & OfScene & PartOfText)
  | ({ kind: 'note_rewrite'; noteId: string; scope: 'selection' } & PartOfText)
  | ({
      kind: 'lore_rewrite';
      loreEntryId: string;
      fieldId: string | null;
      fieldLabel: string | null;
      fieldKind: 'description' | 'custom_text';
      scope: 'selection';
    } & PartOfText)
  | ({ kind: 'scene_summary' } & OfScene)
  | { kind: 'chat_reply'; conversationId: string; question: string }
);

/** How a job is called; models and their names may become known while it waits. */
export interface AiJobLabels {
  providerConnectionId: string | null;
  providerLabel: string | null;
  modelLabel: string | null;
}

/** A job as the screens see it. */
export interface AiJobView extends AiJobLabels {
  id: string;
  type: AiJobType;
  source: AiJobSource;
  status: AiJobStatus;
  subphase: AiJobSubphase | null;
  /** From 1, among those that wait for the same connection. */
  queuePosition: number | null;
  /** Times are milliseconds. */
  createdAt: number;
  startedAt: number | null;
  finishedAt: number | null;
  errorMessage: string | null;
  /** The writer can mend it where the connections are managed. */
  isAboutConnections: boolean;
  errorKind?: LlmErrorKind;
  retryOfJobId: string | null;
  canCancel: boolean;
  canRetry: boolean;
}

export interface AiJobRunContext {
  /** Aborted when the job is cancelled. A run that goes on all the same is no longer waited for. */
  signal: AbortSignal;
  report: (subphase: AiJobSubphase) => void;
}

export interface AiJobEnd {
  status: 'completed' | 'failed' | 'cancelled';
  error?: Error;
}

export interface AiJobInput extends Partial<AiJobLabels> {
  id?: string;
  type: AiJobType;
  source: AiJobSource;
  retryOfJobId?: string | null;
  /** The job is done when this resolves and has failed when it rejects. */
  run: (context: AiJobRunContext) => Promise<unknown>;
  /** Called once, in whatever way the job ends, and also when it never ran. */
  onEnd?: (end: AiJobEnd) => void;
  /** Starts the same work anew and answers its job, or null. */
  retry?: () => Promise<string | null> | string | null;
  allowCancelWhileRunning?: boolean;
}

export interface AiJob extends Omit<AiJobView, 'queuePosition' | 'canCancel' | 'canRetry'> {
  input: AiJobInput;
  /** Only one job of a lane runs at a time. */
  laneKey: string;
  controller: AbortController;
}

export const isAtWork = ({ status }: Pick<AiJobView, 'status'>) =>
  status === 'running' || status === 'cancelling';
export const isFinished = (job: Pick<AiJobView, 'status'>) => job.status !== 'queued' && !isAtWork(job);

export function errorKindOf(error?: Error): LlmErrorKind | undefined {
  const { kind } = (error ?? {}) as { kind?: unknown };
  return LLM_ERROR_KINDS.find((known) => known === kind);
}
