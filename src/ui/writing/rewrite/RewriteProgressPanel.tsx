import { Paper, Typography } from '@mui/material';
import { useTranslate } from 'react-admin';
import { keepFocus } from '../../kit/bars/keep-focus';
import { messageOf } from '../../kit/errors';
import { GenerationControls } from '../GenerationControls';
import { Reasoning } from '../Reasoning';
import { useRun } from '../runs';
import { modeTexts } from './rewrite-prompts';
import type { RewritePass, Rewriting } from './use-rewriting';

interface RewriteProgressPanelProps extends Pick<Rewriting, 'onStop' | 'onApply' | 'onDiscard' | 'onRetry'> {
  runKey: string;
  pass: RewritePass;
  onLeave: () => void;
}

/** Below a text that is rewritten: how far it is, and what can be done with it. */
export function RewriteProgressPanel({ runKey, pass, ...actions }: RewriteProgressPanelProps) {
  const translate = useTranslate();
  const state = useRun(runKey);
  if (!state) return null;
  const { mode, scope, segmentIndex, segmentCount } = pass;
  const text = (name: string, values = {}) => translate(`novels.manuscript.rewrite.${name}`, values);
  const isAtWork = state.phase !== 'over' && state.phase !== 'failed';
  return (
    <Paper
      variant="outlined"
      data-testid="scene-rewrite-panel"
      onMouseDown={keepFocus}
      sx={{ display: 'grid', gap: 1, p: 1.5, mt: 1, position: 'sticky', bottom: 12, zIndex: 2 }}
    >
      <Typography variant="body2" component="div" sx={{ fontWeight: 700 }}>
        {text('panel.title', {
          context: 'title',
          mode: text(`panel.modes.${modeTexts[mode]}`),
          scope: text(`scope.${scope}`),
        })}
        {segmentCount > 1 && (
          <Typography variant="caption" color="text.secondary" sx={{ float: 'right' }}>
            {text('panel.segmentProgress', {
              context: 'title',
              current: segmentIndex + 1,
              total: segmentCount,
            })}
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
        isAtWork={isAtWork}
        canApply={state.phase === 'over'}
        canRetry={!isAtWork}
        wordCount={state.words}
      >
        {state.phase === 'failed' && (
          <Typography variant="caption" color="error">
            {text('panel.failed')}
          </Typography>
        )}
      </GenerationControls>
      <Reasoning text={state.reasoning} />
    </Paper>
  );
}
