/*
 * Draws the row of buttons for a generated text and reports each press to its parent, which holds
 * all the state. The first button stops a run and afterwards applies its text. When a run starts,
 * the row takes the keyboard focus if it was lost.
 */
import { Box, Button, Typography } from '@mui/material';
import { type ReactNode, useEffect, useRef } from 'react';
import { useTexts } from '../i18n/use-texts';
import { isFocusLost } from '../kit/keys/last-place';

interface GenerationControlsProps {
  isRunning: boolean;
  /**
   * Counts only after a run. During one the first button is shown regardless, because it stops the
   * run.
   */
  canApply?: boolean;
  /**
   * The retry button does not look at `isRunning`; a parent that wants it disabled during a run
   * passes false.
   */
  canRetry?: boolean;
  wordCount: number;
  onStop: () => void;
  onApply: () => void;
  onRetry: () => void;
  onDiscard: () => void;
  children?: ReactNode;
}

/** The buttons for a text that a model is writing or has written. */
export function GenerationControls(props: GenerationControlsProps) {
  const { isRunning, canApply = true, canRetry = true, wordCount, children } = props;
  const translate = useTexts();
  const text = useTexts('ai.generationControls');
  const first = useRef<HTMLButtonElement>(null);
  // The ref is set here, since the first button is rendered whenever `isRunning` is true. Focus
  // that is still somewhere else is left there.
  useEffect(() => {
    // The pressed button has disappeared or is disabled.
    if (isRunning && isFocusLost()) first.current!.focus();
  }, [isRunning]);
  return (
    <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: 1 }}>
      {/* One button stops and then applies, so that it keeps the focus and its place. */}
      {(isRunning || canApply) && (
        <Button
          ref={first}
          size="small"
          variant={isRunning ? 'outlined' : 'contained'}
          color={isRunning ? 'warning' : 'success'}
          onClick={isRunning ? props.onStop : props.onApply}
          sx={{ minWidth: 84 }}
        >
          {text(isRunning ? 'stop' : 'apply')}
        </Button>
      )}
      <Button size="small" variant="outlined" disabled={!canRetry} onClick={props.onRetry}>
        {text('retry')}
      </Button>
      <Button size="small" variant="outlined" color="error" onClick={props.onDiscard}>
        {text('discard')}
      </Button>
      {wordCount > 0 && (
        <Typography variant="caption" color="text.secondary">
          {translate('ai.generationControls.wordCount', { count: wordCount, smart_count: wordCount })}
        </Typography>
      )}
      {children}
    </Box>
  );
}
