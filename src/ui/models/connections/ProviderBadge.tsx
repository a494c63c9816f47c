import { Box } from '@mui/material';
import { providerDefinitions } from '#shared/models/providers';
import type { ProviderKey } from '#shared/records/models';
import { initialsOf } from './connection-labels';

export const ProviderBadge = ({ providerKey }: { providerKey: ProviderKey }) => (
  <Box aria-hidden sx={badge}>
    {initialsOf(providerDefinitions[providerKey].displayName)}
  </Box>
);

const badge = {
  display: 'grid',
  placeItems: 'center',
  flexShrink: 0,
  width: 36,
  height: 36,
  borderRadius: 1,
  fontSize: '0.8rem',
  fontWeight: 700,
  color: 'text.primary',
  backgroundColor: 'action.selected',
} as const;
