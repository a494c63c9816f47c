/*
 * Draws one job as a card with its type, status, place, model, waiting position and duration, and
 * with its error if it has failed. It keeps no state: what it shows follows from the job, the time
 * it is given, the language and the list of connections. The buttons pass the job back to the
 * caller's handlers, and flags of the job and the kind of its source decide which of them are
 * enabled. The data attributes repeat the main values in the markup, independent of the language.
 */
import { Box, Button, Paper, Typography } from '@mui/material';
import type { Theme } from '@mui/material/styles';
import { useLocale } from 'react-admin';
import { useTexts } from '../i18n/use-texts';
import { workingDot } from '../models/AiStatusButton';
import { connectionLabel } from '../models/model-options';
import { useModels } from '../models/use-models';
import type { AiJobView } from './job';
import {
  canJumpToJobSource,
  formatJobElapsed,
  jobElapsedMs,
  jobStatusColor,
  jobTypeLabelKey,
} from './job-texts';

interface AiJobsDrawerItemProps {
  job: AiJobView;
  /**
   * The present in milliseconds, on the same scale as the times of the job. It no longer matters
   * once the job has an end time.
   */
  now: number;
  /** True for a moment after the writer has opened the place of this job. */
  isHighlighted: boolean;
  onCancel: (job: AiJobView) => void;
  onRetry: (job: AiJobView) => void;
  onJump: (job: AiJobView) => void;
  onOpenProviders: () => void;
}

export function AiJobsDrawerItem(props: AiJobsDrawerItemProps) {
  const { job, now, isHighlighted, onCancel, onRetry, onJump, onOpenProviders } = props;
  const translate = useTexts();
  // The duration needs a definite language, and for `en` it also gets the narrow units, as in `1m
  // 1s`.
  const locale = useLocale() ?? 'en';
  // Adds the group to a name: `field('source')` looks up `ai.jobs.drawer.fields.source`.
  const field = useTexts('ai.jobs.drawer.fields');
  const action = useTexts('ai.jobs.drawer.actions');
  // Positions count from 1, so a simple truth test is enough below to tell a place in the queue
  // from null.
  const { status, source, queuePosition, errorMessage } = job;
  // A path in the palette, such as `error.main`, which `sx` resolves for both the left border and
  // the name of the status.
  const color = jobStatusColor[status];
  // A summary or a rewriting knows only the id of its connection.
  const connection = useModels().connections.find(({ id }) => id === job.providerConnectionId);
  // The job's own label comes first. If the connection is not in the list, this stays undefined
  // and the next line drops it.
  const providerLabel = job.providerLabel ?? (connection && connectionLabel(connection));
  // Leaves out a missing part together with its slash: `Home` and `small` give `Home / small`, and
  // without a provider only `small` remains.
  const names = [providerLabel, job.modelLabel].filter(Boolean).join(' / ');
  // Needs `||`, because with neither label `names` is an empty string, which `??` would keep. The
  // id of the connection is the next choice, and a text for an unknown model the last.
  const model = names || job.providerConnectionId || field('providerModelUnknown');
  return (
    <Paper
      variant="outlined"
      component="section"
      aria-label={translate(jobTypeLabelKey(job))}
      data-testid="ai-jobs-drawer-item"
      data-ai-job-id={job.id}
      data-ai-job-status={status}
      data-ai-job-type={job.type}
      data-ai-job-source-kind={source.kind}
      data-ai-job-queue-position={queuePosition ?? ''}
      data-ai-job-provider-model={model}
      sx={{
        p: 1.5,
        borderLeftWidth: 3,
        borderLeftColor: color,
        transition: 'background-color 180ms',
        ...(isHighlighted && { backgroundColor: highlight }),
      }}
    >
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
        <Typography variant="body2" sx={{ fontWeight: 700, flexGrow: 1 }}>
          {translate(jobTypeLabelKey(job))}
        </Typography>
        {status === 'running' && <Box sx={{ ...workingDot, width: 7, height: 7 }} />}
        <Typography variant="caption" sx={{ fontWeight: 700, color }}>
          {translate(`ai.jobs.drawer.status.${status}`)}
        </Typography>
      </Box>
      <Field name={field('source')} value={source.label} />
      <Field name={field('providerModel')} value={model} />
      <Box sx={{ display: 'flex', justifyContent: 'space-between', mt: 1, color: 'text.secondary' }}>
        <Typography variant="caption">
          {queuePosition ? field('queuePosition', { position: queuePosition }) : field('queuePositionNone')}
        </Typography>
        <Typography variant="caption" sx={{ fontVariantNumeric: 'tabular-nums' }}>
          {field('elapsed', { duration: formatJobElapsed(jobElapsedMs(job, now), locale) })}
        </Typography>
      </Box>
      {status === 'failed' && errorMessage && (
        <Typography
          variant="body2"
          color="error"
          sx={{ mt: 1, whiteSpace: 'pre-wrap', wordBreak: 'break-word' }}
        >
          {errorMessage}
        </Typography>
      )}
      <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 0.5, mt: 1, ml: -0.5 }}>
        <Button size="small" disabled={!job.canCancel} onClick={() => onCancel(job)}>
          {action('cancel_action_command')}
        </Button>
        <Button size="small" disabled={!job.canRetry} onClick={() => onRetry(job)}>
          {action('retry_action_command')}
        </Button>
        <Button size="small" disabled={!canJumpToJobSource(source)} onClick={() => onJump(job)}>
          {action('jump_action_command')}
        </Button>
        {status === 'failed' && (
          <Button size="small" onClick={onOpenProviders}>
            {translate('system.appStateIndicator.providers.manage_action_command')}
          </Button>
        )}
      </Box>
    </Paper>
  );
}

/**
 * A function of the theme, so that the tint suits the mode: a little white lightens a dark card, a
 * little black darkens a light one.
 */
const highlight = ({ palette }: Theme) =>
  palette.mode === 'dark' ? 'rgba(255, 255, 255, 0.06)' : 'rgba(0, 0, 0, 0.03)';

/**
 * A name above its value. The value may break at any character, so a long model id without spaces
 * cannot push the card wider than the drawer.
 */
const Field = ({ name, value }: { name: string; value: string }) => (
  <Box sx={{ mt: 1 }}>
    <Typography variant="caption" component="div" color="text.secondary">
      {name}
    </Typography>
    <Typography variant="body2" sx={{ overflowWrap: 'anywhere' }}>
      {value}
    </Typography>
  </Box>
);
