import { IconButton } from '@mui/material';
import { styled } from '@mui/material/styles';
import { noDrag } from './WindowTitleBar';

export const RoundButton = styled(IconButton)(({ theme }) => ({
  ...noDrag,
  width: 40,
  height: 40,
  color: theme.palette.text.primary,
  border: `1px solid ${theme.palette.divider}`,
}));
