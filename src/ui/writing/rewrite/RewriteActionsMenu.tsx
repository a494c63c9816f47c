/*
 * Offers the ways to rewrite a selection and announces the chosen one as a window event, without
 * changing the document itself. Before that, `reasonAgainstRewrite` looks for an obstacle, whose
 * text both disables the menu and becomes its tooltip. The selection is not part of the request,
 * so it has to survive until the event is handled.
 */
import AutoFixHigh from '@mui/icons-material/AutoFixHigh';
import { Box } from '@mui/material';
import type { Editor } from '@tiptap/core';
import type { Prompt } from '#shared/records/prompts';
import { Picker } from '../../editor/Picker';
import { isModelAt } from '../../editor/pending-text-plugin';
import type { SelectionToolProps } from '../../editor/SelectionBubbleMenu';
import { rangeTouchesNode } from '../../editor/transactions';
import { useTexts } from '../../i18n/use-texts';
import { announce, type RewriteRequest, type RewriteTarget } from '../../kit/window-events';
import { usePrompts } from '../../prompts/use-prompts';
import { isBusy } from '../runs';
import { isBeat, isHiddenFromAi } from './passages';
import { rewriteKey } from './rewrite-run';

/**
 * `mode` goes into the request and `name` completes a text key under `actions.`.
 */
const modes: { mode: RewriteRequest['mode']; name: string }[] = [
  { mode: 'make_longer', name: 'makeLonger_action_command' },
  { mode: 'make_shorter', name: 'makeShorter_action_command' },
  { mode: 'custom', name: 'customInstruction_title' },
  { mode: 'prompt', name: 'selectPrompt_action_behavior' },
];

/** The key of the text that says why the selection cannot be rewritten; null when it can. */
function reasonAgainstRewrite(editor: Editor, target: RewriteTarget, prompts: readonly Prompt[] | undefined) {
  const { state } = editor;
  const { from, to } = state.selection;
  const selectionTouches = (test: Parameters<typeof rangeTouchesNode>[2]) =>
    rangeTouchesNode(state.doc, { from, to }, test);
  // A selection of mere whitespace counts as none. The checks for hidden sections and beats need
  // text, so a bare caret inside a beat is told to select something instead.
  const hasText = state.doc.textBetween(from, to).trim() !== '';
  if (hasText && selectionTouches(isHiddenFromAi)) return 'disabledHiddenSectionSelection';
  if (hasText && selectionTouches(isBeat)) return 'disabledBeatSelection';
  // While `prompts` is undefined, this does not apply; only a list known to be empty blocks the
  // menu.
  if (prompts?.length === 0) return 'disabledNoPrompt';
  if (!hasText) return 'disabledNoSelection';
  // Either is enough: a model at work in this range, or a run under the key of this target.
  return isModelAt(state, { from, to }) || isBusy(rewriteKey(target)) ? 'disabledAtWork' : null;
}

/** The menu for rewriting the selected text. If that is impossible, its tooltip says why. */
export function RewriteActionsMenu({ editor, target, keptFromAi }: SelectionToolProps) {
  const translate = useTexts();
  const text = useTexts('novels.manuscript.rewrite');
  // Hooks have to run before the early return below, so that their order is the same on every
  // render.
  const prompts = usePrompts('text_enhancement');
  // A text that belongs to no record cannot be rewritten.
  if (editor && !target) return null;
  const whyNot = editor && target && reasonAgainstRewrite(editor, target, prompts);
  // A reason passed in as `keptFromAi` goes before the ones found here. Without an editor, the
  // hint says that no field is active.
  const hint = editor
    ? (keptFromAi ?? (whyNot && text(whyNot)))
    : translate('lore.sharedToolbar.noActiveField');
  const label = text('actions.rewriteSelection_action_command');
  return (
    <Box component="span" sx={{ '&& .Mui-disabled': { border: 'none' } }}>
      <Picker
        editor={editor}
        value="rewrite"
        label={label}
        caption={<AutoFixHigh fontSize="small" />}
        isSelected={false}
        disabled={Boolean(hint)}
        hint={hint ?? undefined}
        rows={modes.map(({ mode, name }) => ({
          id: mode,
          label: text(`actions.${name}`),
          // The picker expects a chain back, so it is returned without a step of its own.
          apply(chain) {
            if (!editor || !target) return chain;
            const request: RewriteRequest = { target, scope: 'selection', mode };
            // The rewriting begins before the next letter, which would replace the selected text.
            queueMicrotask(() => announce('tamberlyn:textEnhancementRequested', request));
            return chain;
          },
        }))}
      />
    </Box>
  );
}
