import { Paper, Typography } from '@mui/material';
import { useEffect, useRef } from 'react';
import { useTexts } from '../../i18n/use-texts';
import { heightOfBars } from '../../kit/bars/height-of-bars';
import { messageOf } from '../../kit/errors';
import { Reasoning } from '../../models/Reasoning';
import { mustStay } from '../../novel/keep-in-place';
import { BeatStatusChip } from '../beats/BeatStatusChip';
import { GenerationControls } from '../GenerationControls';
import { runAt, useRun } from '../runs';
import { modeTexts } from './rewrite-prompts';
import type { RewritePass } from './rewrite-run';
import type { Rewriting } from './use-rewriting';

/**
 * Scrolls the page when the panel covers the end of the text, so that the writer can read it. Text outside of the
 * window does not move, and neither does the line of a writer who has gone on elsewhere.
 */
function scrollTextClear(panel: HTMLElement, callId?: string) {
  if (mustStay()) return;
  // The writer may be about to press a button in the scene, which would slip away from under the pointer.
  const hovered = document.querySelector('.scene :is(button, a):hover');
  if (hovered && !panel.contains(hovered)) return;
  const textElements = panel.closest('[data-scene-id]')?.querySelectorAll(`[data-ai-call="${callId}"]`);
  if (!textElements?.length) return;
  const { top } = textElements[0]!.getBoundingClientRect();
  const coveredHeight =
    textElements[textElements.length - 1]!.getBoundingClientRect().bottom - panel.getBoundingClientRect().top;
  const heightAbove = top - heightOfBars();
  const isInView = heightAbove > 0 && top < window.innerHeight;
  // The first line of the text must not leave the window.
  if (!isInView || coveredHeight <= 0) return;
  window.scrollBy(0, Math.min(coveredHeight + MARGIN_PX, heightAbove - MARGIN_PX));
}

const MARGIN_PX = 16;

interface RewriteProgressPanelProps extends Pick<Rewriting, 'onStop' | 'onApply' | 'onDiscard' | 'onRetry'> {
  runKey: string;
  pass: RewritePass;
}

/** The progress of a rewriting and its buttons, below the text. */
export function RewriteProgressPanel({ runKey, pass, ...actions }: RewriteProgressPanelProps) {
  const text = useTexts('novels.manuscript.rewrite');
  const state = useRun(runKey);
  const panel = useRef<HTMLDivElement>(null);
  const isOver = state?.phase === 'over';
  // biome-ignore lint/correctness/useExhaustiveDependencies: when it begins, and when all has been written
  useEffect(() => {
    if (panel.current) scrollTextClear(panel.current, runAt(runKey)?.callId);
  }, [isOver]);
  if (!state) return null;
  const { mode, scope, segmentIndex, segmentCount } = pass;
  const isRunning = state.phase !== 'over' && state.phase !== 'failed';
  return (
    <Paper
      ref={panel}
      variant="outlined"
      data-testid="scene-rewrite-panel"
      sx={{ display: 'grid', gap: 1, p: 1.5, mt: 1, position: 'sticky', bottom: 0, zIndex: 2 }}
    >
      <Typography variant="body2" component="div" sx={{ fontWeight: 700 }}>
        {text('panel.title_title', {
          mode: text(`panel.modes.${modeTexts[mode]}`),
          scope: text(`scope.${scope}`),
        })}
        {segmentCount > 1 && (
          <Typography variant="caption" color="text.secondary" sx={{ float: 'right' }}>
            {text('panel.segmentProgress_title', { current: segmentIndex + 1, total: segmentCount })}
          </Typography>
        )}
      </Typography>
      {state.error && (
        <Typography variant="body2" color="error">
          {messageOf(state.error)}
        </Typography>
      )}
      <GenerationControls
        {...actions}
        isRunning={isRunning}
        canApply={isOver}
        canRetry={!isRunning}
        wordCount={isRunning ? 0 : state.words}
      >
        {state.phase === 'failed' && (
          <Typography variant="caption" color="error">
            {text('panel.failed')}
          </Typography>
        )}
      </GenerationControls>
      {isRunning && <BeatStatusChip callId={runAt(runKey)!.callId} words={state.words} />}
      <Reasoning text={state.reasoning} />
    </Paper>
  );
}
