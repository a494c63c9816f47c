import type { SxProps, Theme } from '@mui/material/styles';

export const listCardSx = (isActive: boolean): SxProps<Theme> => ({
  display: 'block',
  width: 1,
  p: 1.5,
  textAlign: 'left',
  border: 1,
  borderColor: isActive ? 'primary.light' : 'divider',
  borderRadius: 1,
  backgroundColor: isActive ? 'action.selected' : undefined,
  '&:hover': { backgroundColor: 'action.hover' },
  // Grey text would be hard to read on the background of the active card in the dark theme.
  '&[aria-current] .MuiTypography-root': { color: 'text.primary' },
});
