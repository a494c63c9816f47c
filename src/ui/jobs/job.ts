import { LLM_ERROR_KINDS, type LlmErrorKind } from '#shared/errors';

type AiJobType =
  'scene_beat_generation' | 'scene_rewrite_generation' | 'scene_summary_generation' | 'chat_reply_generation';

type AiJobStatus = 'queued' | 'running' | 'cancelling' | 'completed' | 'failed' | 'cancelled';

export type AiJobSubphase = 'preparing_context' | 'thinking' | 'streaming';

type PartOfText = { segmentIndex: number; segmentCount: number };
type OfScene = { sceneId: string };

export type AiJobSource = { label: string; novelId: string | null } & (
  | ({ kind: 'scene_beat'; beatId: string } & OfScene)
  | ({ kind: 'scene_rewrite'; scope: 'selection' | 'scene' } & OfScene & PartOfText)
  | ({ kind: 'note_rewrite'; noteId: string; scope: 'selection' } & PartOfText)
  | ({
      kind: 'lore_rewrite';
      loreEntryId: string;
      fieldId?: string;
      fieldLabel?: string;
      fieldKind: 'description' | 'custom_text';
      scope: 'selection';
    } & PartOfText)
  | ({ kind: 'scene_summary' } & OfScene)
  | { kind: 'chat_reply'; conversationId: string; question: string }
);

/** The connection and model of a job. They may become known only while the job waits. */
export interface AiJobLabels {
  providerConnectionId: string | null;
  providerLabel: string | null;
  modelLabel: string | null;
}

/** A job as the pages show it. */
export interface AiJobView extends AiJobLabels {
  id: string;
  type: AiJobType;
  source: AiJobSource;
  status: AiJobStatus;
  subphase: AiJobSubphase | null;
  /** The place in the queue of its connection, from 1. */
  queuePosition: number | null;
  /** All times are in milliseconds. */
  createdAt: number;
  startedAt: number | null;
  finishedAt: number | null;
  errorMessage: string | null;
  /** Whether the writer can solve the problem in the settings of the connections. */
  isAboutConnections: boolean;
  errorKind?: LlmErrorKind;
  canCancel: boolean;
  canRetry: boolean;
}

export interface AiJobRunContext {
  /** Aborted when the job is cancelled. A run that does not end then is no longer waited for. */
  signal: AbortSignal;
  report: (subphase: AiJobSubphase) => void;
}

export interface AiJobEnd {
  status: 'completed' | 'failed' | 'cancelled';
  error?: Error;
}

/** A job as it is given to the queue. */
export interface AiJobInput extends Partial<AiJobLabels> {
  id?: string;
  type: AiJobType;
  source: AiJobSource;
  /** Does the work. The job is completed when the promise resolves, and failed when it rejects. */
  run: (context: AiJobRunContext) => Promise<unknown>;
  /** Called once when the job ends, even if it was cancelled before it started. */
  onEnd?: (end: AiJobEnd) => void;
  /** Starts the same work again. Returns the id of the new job, or null when that is not possible. */
  retry?: () => Promise<string | null> | string | null;
}

/** A job as the queue keeps it. */
export interface AiJob
  extends Omit<AiJobView, 'queuePosition' | 'canCancel' | 'canRetry'>,
    Pick<AiJobInput, 'retry'> {
  /** The queue of the job. Only one job of a lane runs at a time. */
  laneKey: string;
  /** The functions of the job, until it ends. They hold the editor for which the model writes. */
  work: (Pick<AiJobInput, 'run' | 'onEnd'> & { controller: AbortController }) | null;
}

export const isActive = ({ status }: Pick<AiJobView, 'status'>) =>
  status === 'running' || status === 'cancelling';
export const isFinished = (job: Pick<AiJobView, 'status'>) => job.status !== 'queued' && !isActive(job);

export function errorKindOf(error?: Error): LlmErrorKind | undefined {
  const { kind } = (error ?? {}) as { kind?: unknown };
  return LLM_ERROR_KINDS.find((known) => known === kind);
}
