import { Alert, Box } from '@mui/material';
import { useEffect, useRef } from 'react';
import { messageOf } from '../../kit/errors';
import { Reasoning } from '../../models/Reasoning';
import { GenerationControls } from '../GenerationControls';
import type { TextRunState } from '../text-run';
import { BeatStatusChip } from './BeatStatusChip';
import type { Beat } from './use-beat';

const style = {
  display: 'grid',
  gridTemplateColumns: 'minmax(0, 1fr)',
  gap: 1,
  px: 2,
  pb: 1.5,
  // Scrolling also brings the first lines of the prose into view.
  scrollMarginBottom: '35vh',
};

/** The progress of prose below a beat, and the buttons to accept or discard it. */
export function RunningBeat({ state, beat }: { state: TextRunState; beat: Beat }) {
  const run = beat.currentRun()!;
  const { phase, words, reasoning, error } = state;
  const container = useRef<HTMLDivElement>(null);
  const hasJustBegun = phase === 'waiting';
  // The form that was here before was taller. After a click on its last button, these buttons may be off the screen.
  // biome-ignore lint/correctness/useExhaustiveDependencies: only where this takes the place of the form
  useEffect(() => {
    if (hasJustBegun) container.current?.scrollIntoView({ block: 'nearest' });
  }, []);
  return (
    <Box ref={container} sx={style}>
      <GenerationControls
        isRunning={phase !== 'over'}
        wordCount={phase === 'over' ? words : 0}
        onStop={() => run.stop()}
        onApply={() => run.accept()}
        onRetry={beat.generate}
        onDiscard={() => run.discard()}
      />
      {/* The status is below the buttons, so that no button moves from under the pointer when it appears. */}
      {phase !== 'over' && <BeatStatusChip callId={run.callId} words={words} />}
      {error && <Alert severity="warning">{messageOf(error)}</Alert>}
      <Reasoning text={reasoning} />
    </Box>
  );
}
