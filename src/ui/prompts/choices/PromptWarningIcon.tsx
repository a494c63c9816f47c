/*
 * Shows an icon with a tooltip beside a prompt, or nothing when no warning applies. The writer's
 * mode from the shared UI state and both props go into `resolvePromptWarning`, and its result
 * picks the text as well as the colour.
 */
import WarningAmber from '@mui/icons-material/WarningAmber';
import { Box } from '@mui/material';
import { useTexts } from '../../i18n/use-texts';
import { useUIState } from '../../kit/frame/UIStateProvider';
import { Tooltip } from '../../kit/look/Tooltip';
import { type PromptWarning, resolvePromptWarning } from './prompt-warning';

/**
 * The `Record` type demands a text for each kind, so a new `PromptWarning` does not compile until
 * it is added here.
 */
const texts: Record<PromptWarning, string> = {
  moderated_nsfw: 'prompts.selector.moderatedProviderNsfwWarning',
  moderated: 'prompts.selector.moderatedProviderWarning',
  nsfw: 'prompts.selector.nsfwPromptWarning',
};

interface PromptWarningIconProps {
  moderatedProviderLabel?: string | null;
  isPromptNsfw: boolean;
}

/** Warns about explicit prompts and about providers that moderate content, if the writer wants these warnings. */
export function PromptWarningIcon({ moderatedProviderLabel, isPromptNsfw }: PromptWarningIconProps) {
  const translate = useTexts();
  const { promptWarnings } = useUIState();
  const warning = resolvePromptWarning(promptWarnings, { moderatedProviderLabel, isPromptNsfw });
  if (!warning) return null;
  const text = translate(texts[warning], { provider: moderatedProviderLabel?.trim() });
  // Only `moderated` gets the milder colour; the two kinds that involve an explicit prompt are
  // red. `tabIndex` makes the span reachable by keyboard.
  return (
    <Tooltip title={text}>
      <Box component="span" role="img" tabIndex={0} sx={{ display: 'inline-flex' }}>
        <WarningAmber fontSize="small" color={warning === 'moderated' ? 'warning' : 'error'} />
      </Box>
    </Tooltip>
  );
}
