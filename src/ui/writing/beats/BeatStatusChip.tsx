/*
 * Shows how far the model has got with one beat. The job is looked up by its call id among the
 * queued jobs, and its status and subphase are reduced to one `BeatStatus`, which picks the text
 * and the details beside it. The word count comes from the caller, not from the job.
 */
import { Box, Typography } from '@mui/material';
import { useTexts } from '../../i18n/use-texts';
import type { AiJobView } from '../../jobs/job';
import { useAiJobs, useClock } from '../../jobs/queue';
import { workingDot } from '../../models/AiStatusButton';

type BeatStatus = 'queued' | 'thinking' | 'writing' | 'stopping' | 'failed';

/**
 * The order matters: a queued, cancelling or failed job keeps that state even if words have
 * arrived. For other jobs one word is enough, so without the subphase 'streaming', 0 words give
 * 'thinking' and 3 words give 'writing'.
 */
function statusOf({ status, subphase }: AiJobView, wordCount: number): BeatStatus {
  if (status === 'queued') return 'queued';
  if (status === 'cancelling') return 'stopping';
  if (status === 'failed') return 'failed';
  return subphase === 'streaming' || wordCount > 0 ? 'writing' : 'thinking';
}

/** "1:15" */
function formatElapsed(milliseconds: number): string {
  // 75,400 ms become 75 s and then "1:15". The lower bound covers a clock value older than the
  // start. Minutes are not split into hours, so an hour reads "60:00".
  const seconds = Math.max(Math.floor(milliseconds / 1000), 0);
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
}

/** The progress of the model with a beat. */
export function BeatStatusChip({ callId, words }: { callId: string; words: number }) {
  const text = useTexts('ai.generationControls.contextualStatus');
  const { jobs } = useAiJobs();
  const now = useClock();
  const job = jobs.find(({ id }) => id === callId);
  if (!job) return null;
  const status = statusOf(job, words);
  // Time counts from `createdAt` until there is a `startedAt`, so it drops back when a queued job
  // starts.
  const { queuePosition, startedAt, createdAt } = job;
  // A missing label leaves no stray separator. Without both, the string is empty and the line is
  // not rendered.
  const model = [job.modelLabel, job.providerLabel].filter(Boolean).join(' • ');
  return (
    <Box data-testid="beat-contextual-status" data-status={status} sx={{ color: 'text.secondary' }}>
      <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', columnGap: 1 }}>
        <Box
          sx={{
            ...workingDot,
            ...(status === 'queued' && { backgroundColor: 'warning.main', boxShadow: 'none' }),
          }}
        />
        <Typography component="span" variant="body2" sx={{ fontWeight: 700, color: 'text.primary' }}>
          {text(status)}
        </Typography>
        {status === 'queued' && queuePosition && (
          <Typography variant="caption">{text('queuePosition', { position: queuePosition })}</Typography>
        )}
        {status === 'writing' && words > 0 && (
          <Typography variant="caption">{text('words', { count: words, smart_count: words })}</Typography>
        )}
        <Typography variant="caption" sx={{ fontVariantNumeric: 'tabular-nums' }}>
          {text('elapsed', { elapsed: formatElapsed(now - (startedAt ?? createdAt)) })}
        </Typography>
      </Box>
      {model && <Typography variant="caption">{text('model', { model })}</Typography>}
    </Box>
  );
}
