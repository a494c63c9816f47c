import Edit from '@mui/icons-material/EditOutlined';
import { IconButton } from '@mui/material';
import { returnToWriting } from '../../kit/keys/focus-new-field';
import { useLink } from '../../kit/link';

/** The button that opens the text of a card in the manuscript. */
export function EditLink({ to, tooltip, label }: { to: string; tooltip: string; label: string }) {
  const { role, onClick } = useLink(to, { state: { isChosen: true } });
  const open = () => {
    returnToWriting();
    onClick();
  };
  return (
    <IconButton role={role} onClick={open} size="small" title={tooltip} aria-label={label}>
      <Edit fontSize="small" />
    </IconButton>
  );
}
