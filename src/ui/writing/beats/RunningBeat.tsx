import { Alert, Box } from '@mui/material';
import { useEffect, useRef } from 'react';
import { messageOf } from '../../kit/errors';
import { GenerationControls } from '../GenerationControls';
import { Reasoning } from '../Reasoning';
import type { TextRunState } from '../text-run';
import { BeatStatusChip } from './BeatStatusChip';
import type { Beat } from './use-beat';

const look = {
  display: 'grid',
  gridTemplateColumns: 'minmax(0, 1fr)',
  gap: 1,
  px: 2,
  pb: 1.5,
  // The first lines of the prose come into sight too.
  scrollMarginBottom: '35vh',
};

/** While prose is written below a beat, and until the writer has decided about it. */
export function RunningBeat({ state, beat }: { state: TextRunState; beat: Beat }) {
  const run = beat.run()!;
  const { phase, words, reasoning, error } = state;
  const place = useRef<HTMLDivElement>(null);
  const hasJustBegun = phase === 'waiting';
  // The form that was here was taller: whoever pressed its last button would have to look for these.
  // biome-ignore lint/correctness/useExhaustiveDependencies: only where this takes the place of the form
  useEffect(() => {
    if (hasJustBegun) place.current?.scrollIntoView({ block: 'nearest' });
  }, []);
  return (
    <Box ref={place} sx={look}>
      <GenerationControls
        isAtWork={phase !== 'over'}
        wordCount={phase === 'over' ? words : 0}
        onStop={() => run.stop()}
        onApply={() => run.take(!beat.isInText())}
        onRetry={beat.generate}
        onDiscard={() => run.drop()}
        onLeave={() => beat.editor.view.focus()}
      />
      {/* Below the buttons: what comes and goes here moves none from under the pointer. */}
      {phase !== 'over' && <BeatStatusChip callId={run.callId} words={words} />}
      {error && <Alert severity="warning">{messageOf(error)}</Alert>}
      <Reasoning text={reasoning} />
    </Box>
  );
}
