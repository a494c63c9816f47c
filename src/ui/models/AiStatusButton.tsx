/*
 * Draws a pill-shaped button that sums up the jobs and the providers' statuses in one state. That
 * state picks the look of the dot and the label, and when jobs are blocked it adds their number.
 * In a narrow bar the label is hidden, but `aria-label` still carries it.
 */
import { Box, ButtonBase } from '@mui/material';
import { keyframes, type Theme } from '@mui/material/styles';
import { useTexts } from '../i18n/use-texts';
import { inWideBar, noDrag } from '../kit/bars/WindowTitleBar';
import { useSavingStatus } from '../kit/saving/SavingStatusProvider';
import { type IndicatedJob, type IndicatorState, indicatorLabel, indicatorState } from './ai-status';
import { useProviderStatuses } from './provider-statuses';

/** The status of the AI as a coloured dot, with words if there is room. */
export function AiStatusButton({ jobs, onClick }: { jobs: IndicatedJob[]; onClick: () => void }) {
  const translate = useTexts();
  const { globalStatus } = useSavingStatus();
  const { providers, error } = useProviderStatuses();
  const state = indicatorState(jobs, providers ?? []);
  const label = indicatorLabel(translate, state);
  // Until the statuses have loaded or failed, the state would rest on an empty list, so nothing is
  // drawn. A running job is shown even then.
  if (!providers && !error && state.name !== 'busy') return null;
  return (
    <ButtonBase
      aria-label={label}
      data-testid="app-state-indicator"
      data-saving-status={globalStatus}
      onClick={onClick}
      sx={pill}
    >
      <Box sx={{ ...dot, ...dotLooks[state.name] }} />
      <Box component="span" sx={textStyle}>
        {label}
      </Box>
      {state.name === 'blocked' && <Box sx={badge}>{state.blockedJobs.length}</Box>}
    </ButtonBase>
  );
}

/**
 * Without its label the pill becomes a circle: the dot's 8 pixels, 20 of padding and 2 of border
 * make 30, which `minWidth` raises to 32, the same as the height.
 */
const pill = {
  ...noDrag,
  gap: 1,
  height: 32,
  minWidth: 32,
  maxWidth: '100%',
  px: '10px',
  borderRadius: 16,
  border: 1,
  borderColor: 'divider',
  fontFamily: 'fontFamily',
  fontSize: 12,
  fontWeight: 600,
  color: 'text.primary',
  '&:hover': { borderColor: 'text.secondary', backgroundColor: 'action.hover' },
} as const;

const textStyle = {
  display: 'none',
  overflow: 'hidden',
  textOverflow: 'ellipsis',
  whiteSpace: 'nowrap',
  [inWideBar]: { display: 'block' },
} as const;

const pulse = keyframes({
  '0%, 100%': { opacity: 1, transform: 'scale(1)' },
  '50%': { opacity: 0.35, transform: 'scale(0.84)' },
});

/**
 * A long label would otherwise squeeze the dot into an oval.
 */
const dot = { width: 8, height: 8, flexShrink: 0, borderRadius: '50%' } as const;

export const workingDot = {
  ...dot,
  backgroundColor: 'info.main',
  // MUI replaces a palette name only where it is the whole value, so a colour inside a shadow has
  // to be read from the theme.
  boxShadow: (theme: Theme) => `0 0 8px ${theme.palette.info.main}`,
  animation: `${pulse} 1.2s ease-in-out infinite`,
} as const;

const dotLooks: Record<IndicatorState['name'], object> = {
  busy: workingDot,
  // A narrow bar has room only for the number of blocked jobs.
  blocked: { display: 'none', [inWideBar]: { display: 'block' }, backgroundColor: 'error.main' },
  idle: { backgroundColor: 'success.main' },
  unavailable: { backgroundColor: 'grey.500' },
};

const badge = {
  display: 'grid',
  placeItems: 'center',
  minWidth: 18,
  height: 18,
  px: 0.5,
  borderRadius: 9,
  fontSize: 11,
  fontWeight: 700,
  color: 'error.contrastText',
  backgroundColor: 'error.main',
} as const;
