import { Box, Button, Typography } from '@mui/material';
import type { MouseEvent, ReactNode } from 'react';
import { useTexts } from '../i18n/use-texts';
import { useFocusFallback } from './focus-fallback';

interface GenerationControlsProps {
  isRunning: boolean;
  canApply?: boolean;
  canRetry?: boolean;
  wordCount: number;
  onStop: () => void;
  onApply: () => void;
  onRetry: () => void;
  onDiscard: () => void;
  /** Moves the focus when the pressed button disappears. */
  onLeave: () => void;
  children?: ReactNode;
}

/** The buttons for a text that a model is writing or has written. */
export function GenerationControls(props: GenerationControlsProps) {
  const { isRunning, canApply = true, canRetry = true, wordCount, onLeave, children } = props;
  const translate = useTexts();
  const text = useTexts('ai.generationControls');
  const thenLeave = (act: () => void) => (event: MouseEvent<HTMLElement>) => {
    const hadFocus = event.currentTarget.contains(document.activeElement);
    act();
    if (hadFocus) onLeave();
  };
  const focus = useFocusFallback(isRunning);
  return (
    <Box {...focus} sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: 1 }}>
      {isRunning ? (
        <Button size="small" variant="outlined" color="warning" onClick={props.onStop} sx={firstButton}>
          {text('stop')}
        </Button>
      ) : (
        canApply && (
          <Button
            size="small"
            variant="contained"
            color="success"
            onClick={thenLeave(props.onApply)}
            sx={firstButton}
          >
            {text('apply')}
          </Button>
        )
      )}
      <Button size="small" variant="outlined" disabled={!canRetry} onClick={props.onRetry}>
        {text('retry')}
      </Button>
      <Button size="small" variant="outlined" color="error" onClick={thenLeave(props.onDiscard)}>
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

/** The stop and apply buttons replace each other. Their equal width keeps the other buttons in place. */
const firstButton = { minWidth: 84 };
