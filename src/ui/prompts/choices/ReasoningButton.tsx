/*
 * Shows an icon button that opens a popover for choosing the reasoning effort. The caller keeps
 * the effort; here it is matched with the capability of the model, and the outcome appears in the
 * tooltip and as the selected option. The only local state is the anchor of the popover.
 */
import Psychology from '@mui/icons-material/PsychologyOutlined';
import { Button, Popover } from '@mui/material';
import { useState } from 'react';
import { chooseReasoningEffort } from '#shared/models/reasoning';
import type { ReasoningCapability, ReasoningEffort } from '#shared/records/models';
import { useTexts } from '../../i18n/use-texts';
import { ChoiceButtons } from '../../kit/fields/ChoiceButtons';
import { Tooltip } from '../../kit/look/Tooltip';
import { reasoningEffortLabel } from './reasoning-labels';

interface ReasoningButtonProps {
  reasoningControl: ReasoningCapability;
  reasoningEffort: ReasoningEffort;
  onReasoningEffortChange: (effort: ReasoningEffort) => void;
  disabled: boolean;
}

export function ReasoningButton(props: ReasoningButtonProps) {
  const { reasoningControl, reasoningEffort, onReasoningEffortChange, disabled } = props;
  const translate = useTexts();
  // Null means that the popover is closed. The reset during rendering has to check for an anchor
  // first: the check fails on the next pass, while an unconditional call would make React render
  // again without end.
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  // Another chat may be opened while the options are shown. Its own options are still loading then.
  if (disabled && anchor) setAnchor(null);
  // Derived anew on each render and not reported back, so the caller's `reasoningEffort` changes
  // only when the writer picks an option.
  const effort = chooseReasoningEffort(reasoningControl, reasoningEffort);
  // Without an effort the list holds just the first text, so no colon is left hanging at the end.
  const title = [
    translate('prompts.tweakerDialog.reasoning'),
    ...(effort ? [reasoningEffortLabel(translate, effort)] : []),
  ].join(': ');
  return (
    <>
      <Tooltip title={title}>
        <Button
          disabled={disabled}
          aria-haspopup="dialog"
          aria-expanded={Boolean(anchor)}
          onClick={(event) => setAnchor(event.currentTarget)}
          sx={{ height: 'auto', px: 1 }}
        >
          <Psychology fontSize="small" />
        </Button>
      </Tooltip>
      <Popover
        open={Boolean(anchor)}
        anchorEl={anchor}
        onClose={() => setAnchor(null)}
        anchorOrigin={{ vertical: 'bottom', horizontal: 'right' }}
        transformOrigin={{ vertical: 'top', horizontal: 'right' }}
      >
        <ChoiceButtons
          options={reasoningControl.allowedOptions}
          labelOf={(option) => reasoningEffortLabel(translate, option)}
          value={effort}
          onChange={onReasoningEffortChange}
          onClick={() => setAnchor(null)}
          aria-label={translate('prompts.tweakerDialog.reasoning')}
          sx={{ m: 1 }}
        />
      </Popover>
    </>
  );
}
