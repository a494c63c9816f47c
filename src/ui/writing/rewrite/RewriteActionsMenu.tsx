import AutoFixHigh from '@mui/icons-material/AutoFixHigh';
import { Box, Tooltip } from '@mui/material';
import { useTranslate } from 'react-admin';
import { isModelAt } from '../../editor/model-at-work';
import { Picker } from '../../editor/Picker';
import type { SelectionToolProps } from '../../editor/places';
import { announce, type RewriteRequest } from '../../shell/window-events';
import { runAt } from '../runs';
import { isBeat, isHiddenFromAi, rangeTouchesNode } from './passages';
import { useRewritePrompts } from './rewrite-prompts';
import { rewriteKey } from './rewrite-run';

const modes: { mode: RewriteRequest['mode']; name: string; context: string }[] = [
  { mode: 'make_longer', name: 'makeLonger', context: 'action_command' },
  { mode: 'make_shorter', name: 'makeShorter', context: 'action_command' },
  { mode: 'custom', name: 'customInstruction', context: 'title' },
  { mode: 'prompt', name: 'selectPrompt', context: 'action_behavior' },
];

/** Has the selected text written anew; says why when that cannot be. */
export function RewriteActionsMenu({ editor, target }: SelectionToolProps) {
  const translate = useTranslate();
  const { prompts } = useRewritePrompts();
  if (!target) return null;
  const { state } = editor;
  const { from, to } = state.selection;
  const touches = (test: Parameters<typeof rangeTouchesNode>[2]) =>
    rangeTouchesNode(state.doc, { from, to }, test);
  const whyNot = !state.doc.textBetween(from, to).trim()
    ? 'disabledNoSelection'
    : touches(isHiddenFromAi)
      ? 'disabledHiddenSectionSelection'
      : touches(isBeat)
        ? 'disabledBeatSelection'
        : prompts?.length === 0
          ? 'disabledNoPrompt'
          : isModelAt(state, { from, to }) || runAt(rewriteKey(target))
            ? 'disabledAtWork'
            : null;
  const text = (name: string, context = '') => translate(`novels.manuscript.rewrite.${name}`, { context });
  const label = text('actions.rewriteSelection', 'action_command');
  return (
    <Tooltip title={whyNot ? text(whyNot) : label} disableInteractive>
      <Box component="span" sx={{ '&& .Mui-disabled': { border: 'none' } }}>
        <Picker
          editor={editor}
          value="rewrite"
          label={label}
          caption={<AutoFixHigh fontSize="small" />}
          isSelected={false}
          disabled={whyNot !== null}
          rows={modes.map(({ mode, name, context }) => ({
            id: mode,
            label: text(`actions.${name}`, context),
            apply(chain) {
              const request: RewriteRequest = { target, scope: 'selection', mode, selection: { from, to } };
              // The editor takes the focus first.
              queueMicrotask(() => announce('tamberlyn:textEnhancementRequested', request));
              return chain;
            },
          }))}
        />
      </Box>
    </Tooltip>
  );
}
