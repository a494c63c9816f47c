import Psychology from '@mui/icons-material/PsychologyOutlined';
import { Button, Popover, ToggleButton, ToggleButtonGroup, Tooltip } from '@mui/material';
import { useState } from 'react';
import { useTranslate } from 'react-admin';
import { chooseReasoningEffort } from '#shared/models/reasoning';
import type { ReasoningCapability, ReasoningEffort } from '#shared/records/models';
import { reasoningEffortLabel } from './reasoning-labels';

interface ReasoningButtonProps {
  reasoningControl: ReasoningCapability;
  reasoningEffort: ReasoningEffort;
  onReasoningEffortChange: (effort: ReasoningEffort) => void;
  disabled: boolean;
}

export function ReasoningButton(props: ReasoningButtonProps) {
  const { reasoningControl, reasoningEffort, onReasoningEffortChange, disabled } = props;
  const translate = useTranslate();
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  if (disabled && anchor) setAnchor(null);
  const effort = chooseReasoningEffort(reasoningControl, reasoningEffort);
  const title = [
    translate('prompts.tweakerDialog.reasoning'),
    ...(effort ? [reasoningEffortLabel(translate, effort)] : []),
  ].join(': ');
  return (
    <>
      <Tooltip title={title}>
        <Button
          disabled={disabled}
          aria-label={title}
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
        <ToggleButtonGroup
          exclusive
          size="small"
          value={effort}
          aria-label={translate('prompts.tweakerDialog.reasoning')}
          onChange={(_, chosen: ReasoningEffort | null) => {
            setAnchor(null);
            if (chosen) onReasoningEffortChange(chosen);
          }}
          sx={{ m: 1 }}
        >
          {reasoningControl.allowedOptions.map((option) => (
            <ToggleButton key={option} value={option} sx={{ textTransform: 'none' }}>
              {reasoningEffortLabel(translate, option)}
            </ToggleButton>
          ))}
        </ToggleButtonGroup>
      </Popover>
    </>
  );
}
