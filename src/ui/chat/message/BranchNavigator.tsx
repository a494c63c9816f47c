/*
 * Turns a branch slot into a back button, a counter and a forward button. The position is derived
 * from the slot on each render and not kept here; a click only reports the slot and a step of -1
 * or 1 to the handler from the thread context.
 */
import ChevronLeft from '@mui/icons-material/ChevronLeft';
import ChevronRight from '@mui/icons-material/ChevronRight';
import { Box, IconButton, Typography } from '@mui/material';
import { useContext } from 'react';
import type { ChatBranchSlot } from '#shared/records/chat';
import { useTexts } from '../../i18n/use-texts';
import { Tooltip } from '../../kit/look/Tooltip';
import { ThreadActionsContext } from '../thread/message-actions';

/** Switches between alternative continuations of a chat. */
export function BranchNavigator({ slot }: { slot: ChatBranchSlot }) {
  const translate = useTexts();
  // The assertion skips a check for null, so this component has to be rendered below a provider of
  // ThreadActionsContext.
  const { onStepBranch } = useContext(ThreadActionsContext)!;
  const { slotId, anchorMessageId, variantBranchIds, selectedVariantBranchId } = slot;
  // If the selected branch is not among the variants, this is -1. Both steps are then impossible,
  // and the counter shows 1 instead of 0. For the last of three variants it is 2: only the step
  // back is possible, and the counter gets 3 and 3.
  const index = variantBranchIds.indexOf(selectedVariantBranchId);
  const total = variantBranchIds.length;
  const steps = [
    { step: -1, name: 'previousBranch', Icon: ChevronLeft, isPossible: index > 0 },
    { step: 1, name: 'nextBranch', Icon: ChevronRight, isPossible: index >= 0 && index < total - 1 },
  ] as const;
  const [back, next] = steps.map(({ step, name, Icon, isPossible }) => {
    const label = translate(`chat.thread.${name}`);
    return (
      <Tooltip key={name} title={label}>
        <span>
          <IconButton
            size="small"
            aria-label={label}
            data-step={step}
            // Disabled, the button would lose the focus of a writer who uses the keyboard.
            aria-disabled={!isPossible}
            onClick={() => isPossible && onStepBranch(slot, step)}
            sx={isPossible ? undefined : { opacity: 0.4, cursor: 'default' }}
          >
            <Icon fontSize="small" />
          </IconButton>
        </span>
      </Tooltip>
    );
  });
  return (
    <Box
      data-testid="chat-branch-nav"
      data-chat-branch-slot-id={slotId}
      data-chat-branch-anchor-id={anchorMessageId}
      sx={{ display: 'flex', alignItems: 'center' }}
    >
      {back}
      <Typography variant="caption" color="text.secondary" aria-live="polite">
        {translate('chat.thread.branchCounter', { current: Math.max(index, 0) + 1, total })}
      </Typography>
      {next}
    </Box>
  );
}
