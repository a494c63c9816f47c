import { Box } from '@mui/material';
import { GenerationControls } from '../GenerationControls';
import { Reasoning } from '../Reasoning';
import type { TextRunState } from '../text-run';
import { BeatStatusChip } from './BeatStatusChip';
import type { Beat } from './use-beat';

/** While prose is written below a beat, and until the writer has decided about it. */
export function RunningBeat({ state, beat }: { state: TextRunState; beat: Beat }) {
  const run = beat.run()!;
  const { phase, words, reasoning } = state;
  return (
    <Box sx={{ display: 'grid', gap: 1, px: 2, pb: 1.5 }}>
      {phase !== 'over' && <BeatStatusChip callId={run.callId} words={words} />}
      <GenerationControls
        isAtWork={phase !== 'over'}
        wordCount={phase === 'over' ? words : 0}
        onStop={() => run.stop()}
        onApply={() => run.take()}
        onRetry={beat.generate}
        onDiscard={() => run.drop()}
        onLeave={() => beat.editor.view.focus()}
      />
      <Reasoning text={reasoning} />
    </Box>
  );
}
