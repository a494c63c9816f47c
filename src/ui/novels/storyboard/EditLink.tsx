import Edit from '@mui/icons-material/EditOutlined';
import { IconButton } from '@mui/material';
import { useLink } from '../../kit/link';

/** From a card to its text in the manuscript. */
export function EditLink({ to, tooltip, label }: { to: string; tooltip: string; label: string }) {
  return (
    <IconButton {...useLink(to)} size="small" title={tooltip} aria-label={label}>
      <Edit fontSize="small" />
    </IconButton>
  );
}
