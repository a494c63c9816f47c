import { IconButton, type IconButtonProps } from '@mui/material';
import { noDrag } from './WindowTitleBar';

/** A round button with an icon for the bars. Its tooltip shows its name. */
export const RoundButton = ({ label, ...button }: IconButtonProps & { label: string }) => (
  <IconButton
    aria-label={label}
    {...button}
    sx={{ ...noDrag, width: 40, height: 40, color: 'text.primary', border: 1, borderColor: 'divider' }}
  />
);
