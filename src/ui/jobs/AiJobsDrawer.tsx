/*
 * Shows the jobs of the queue in a drawer on the right, with a summary above and a button for the
 * connections below. The outer component is only the frame; the inner one reads the queue and the
 * clock, and hands each job to an item together with the handlers for its buttons. Whether the
 * drawer is open is up to the caller, which is asked to close it through `onClose`.
 */
import Close from '@mui/icons-material/Close';
import { Box, Button, Drawer, IconButton, Typography } from '@mui/material';
import { useTexts } from '../i18n/use-texts';
import { noDrag } from '../kit/bars/WindowTitleBar';
import { AiJobsDrawerItem } from './AiJobsDrawerItem';
import { isActive } from './job';
import { useAiJobs, useClock } from './queue';
import { useJobActions } from './use-job-actions';

interface AiJobsDrawerProps {
  open: boolean;
  onClose: () => void;
  onOpenProviders: () => void;
}

/** The list of this page's requests to models: those that run, those that wait and the latest that have ended. */
export function AiJobsDrawer({ open, onClose, onOpenProviders }: AiJobsDrawerProps) {
  return (
    <Drawer
      anchor="right"
      open={open}
      onClose={onClose}
      // The title bar lies above other drawers, and would cover the top of this one.
      sx={{ zIndex: 'modal' }}
      slotProps={{
        paper: { 'aria-labelledby': 'ai-jobs-title', sx: { ...noDrag, width: 440, maxWidth: '100vw' } },
      }}
    >
      <Jobs onClose={onClose} onOpenProviders={onOpenProviders} />
    </Drawer>
  );
}

/**
 * A component of its own because a closed drawer does not mount its children: the hooks for the
 * queue and the clock then run only while the list is on the screen.
 */
function Jobs({ onClose, onOpenProviders }: Omit<AiJobsDrawerProps, 'open'>) {
  const translate = useTexts();
  const { jobs } = useAiJobs();
  // One time for the whole list, so that the durations of its items are measured at the same
  // moment.
  const now = useClock();
  // What remains after `highlightedId` is spread over each item, so the names in it must be those
  // of the item's properties.
  const { highlightedId, ...actions } = useJobActions(onClose);
  // Counts one exact status. The number of running jobs uses `isActive` instead, so a job that is
  // being cancelled still counts: one running, one cancelling and two queued give 2 running and 2
  // queued.
  const count = (status: string) => jobs.filter((job) => job.status === status).length;
  return (
    <Box data-testid="ai-jobs-drawer" sx={{ display: 'flex', flexDirection: 'column', height: '100%' }}>
      <Box
        sx={{ display: 'flex', alignItems: 'center', gap: 2, p: 2, borderBottom: 1, borderColor: 'divider' }}
      >
        <Box sx={{ flexGrow: 1 }}>
          <Typography id="ai-jobs-title" component="h2" sx={{ fontWeight: 700 }}>
            {translate('ai.jobs.drawer.title')}
          </Typography>
          <Typography variant="caption" color="text.secondary">
            {translate('ai.jobs.drawer.summary', {
              running: jobs.filter(isActive).length,
              queued: count('queued'),
              failed: count('failed'),
            })}
          </Typography>
        </Box>
        <IconButton aria-label={translate('ai.jobs.drawer.actions.close_action_command')} onClick={onClose}>
          <Close />
        </IconButton>
      </Box>
      <Box sx={{ display: 'grid', gap: '10px', p: 2, overflowY: 'auto' }}>
        {jobs.length === 0 && (
          <Typography color="text.secondary">{translate('ai.jobs.drawer.empty')}</Typography>
        )}
        {jobs.map((job) => (
          <AiJobsDrawerItem
            key={job.id}
            job={job}
            now={now}
            isHighlighted={job.id === highlightedId}
            onOpenProviders={() => {
              // Here the drawer also closes, so that it does not cover what has just been opened.
              onOpenProviders();
              onClose();
            }}
            {...actions}
          />
        ))}
      </Box>
      <Box sx={{ mt: 'auto', p: 1.5, borderTop: 1, borderColor: 'divider', textAlign: 'right' }}>
        <Button size="small" onClick={onOpenProviders}>
          {translate('system.appStateIndicator.providers.manage_action_command')}
        </Button>
      </Box>
    </Box>
  );
}
