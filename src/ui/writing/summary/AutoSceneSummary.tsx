import Close from '@mui/icons-material/Close';
import { Alert, Button, IconButton, Paper, Snackbar } from '@mui/material';
import { useState } from 'react';
import { useNotify } from 'react-admin';
import { useTexts } from '../../i18n/use-texts';
import { bridge } from '../../kit/bridge';
import { reportCrash } from '../../kit/diagnostics/crash-reports';
import { messageOf } from '../../kit/errors';
import { useSavingRegister } from '../../kit/saving/SavingStatusProvider';
import { useOptionalUndoActions } from '../../kit/undo/UndoRedoProvider';
import { usePageEvent } from '../../kit/window-events';
import { useLatestNovel } from '../../novel/NovelEditorProvider';
import { useFindScene } from '../find-scene';
import { workOnSummary } from './summary-queue';
import {
  findSteps,
  isEdited,
  isSummaryDue,
  readSummarySettings,
  restoreSummary,
  type SyncJob,
  syncSummary,
} from './summary-sync';

type Outcome = { job: SyncJob; failure?: string };

/** Updates the summary of a scene when the writer accepts text of a model, and shows the result. */
export function AutoSceneSummary({ novelId }: { novelId: string }) {
  const translate = useTexts();
  const notify = useNotify();
  const { ensureSaved } = useSavingRegister();
  const { refetch } = useLatestNovel();
  const findScene = useFindScene();
  const undoActions = useOptionalUndoActions();
  const [outcome, setOutcome] = useState<Outcome | null>(null);
  const text = useTexts('novels.manuscript.autoSummary');

  const enqueue = (job: SyncJob) =>
    workOnSummary(job.sceneId, 'automatic', async () => {
      try {
        const isWritten = await syncSummary(job, ensureSaved);
        if (!isWritten) return;
        // The field stays locked until it has the new summary, on which the writer then goes on.
        await refetch();
        setOutcome({ job });
      } catch (error) {
        const { sceneId, jobId, undoGroupIds } = job;
        console.error('Scene summary auto-sync job failed.', { sceneId, jobId, undoGroupIds, error });
        reportCrash(error, { tags: { feature: 'auto_scene_summary', mode: job.settings.mode } });
        setOutcome({ job, failure: messageOf(error) });
      }
    });

  usePageEvent('tamberlyn:sceneAiKept', async ({ sceneId, undoGroupIds, keptProse, source }) => {
    try {
      const { data: preferences } = await bridge.novelPreferences.get(novelId);
      const settings = readSummarySettings(preferences?.autoSummarySettings);
      if (!isSummaryDue(settings, source)) return;
      const jobId = crypto.randomUUID();
      const { label } = findScene(sceneId);
      void enqueue({ jobId, novelId, sceneId, label, undoGroupIds, appliedProse: keptProse, settings });
    } catch (error) {
      notify(messageOf(error) || text('queueError'), { type: 'error' });
    }
  });

  /** Undoes the accepted text together with its summary. If the writer has edited it, only the summary goes back. */
  const undo = async ({ sceneId, undoGroupIds }: SyncJob) => {
    try {
      await ensureSaved();
      const steps = await findSteps(undoGroupIds);
      const isOnlySummary = await isEdited(sceneId, steps);
      // Any step undoes its whole group. The summary has none if the model has returned it unchanged.
      const step = isOnlySummary ? steps.find(({ actionType }) => actionType === 'scene.summary') : steps[0];
      if (!step) notify(text('undoUnavailable'), { type: 'warning' });
      else if (isOnlySummary) {
        await restoreSummary(sceneId, step);
        await refetch();
      } else await undoActions?.undoById(step.id);
    } catch (error) {
      notify(messageOf(error) || text('undoError'), { type: 'error' });
    }
  };
  if (!outcome) return null;
  const { job, failure } = outcome;
  const hasFailed = failure !== undefined;
  const close = () => setOutcome(null);
  const act = () => {
    close();
    void (hasFailed ? enqueue(job) : undo(job));
  };
  const buttons = (
    <>
      <Button color="inherit" size="small" onClick={act}>
        {translate(hasFailed ? 'ai.generationControls.retry' : 'history.undo')}
      </Button>
      <IconButton color="inherit" size="small" aria-label={translate('ra.action.close')} onClick={close}>
        <Close fontSize="small" />
      </IconButton>
    </>
  );
  return (
    <Snackbar
      key={job.jobId}
      open
      autoHideDuration={hasFailed ? null : 6000}
      onClose={(_, reason) => reason !== 'clickaway' && close()}
      // Other notices, which may come while this one is open, and the longest question of a chat have their place below it.
      sx={{ mb: 31 }}
    >
      {/* An alert is transparent, so it needs a paper. This one is as wide as the sidebar, and covers no text. */}
      <Paper elevation={6} sx={{ width: 400 }}>
        <Alert severity={hasFailed ? 'error' : 'success'} action={buttons}>
          {hasFailed ? text('failure', { message: failure }) : text('success')}
        </Alert>
      </Paper>
    </Snackbar>
  );
}
