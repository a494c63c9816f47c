import Edit from '@mui/icons-material/EditOutlined';
import { IconButton } from '@mui/material';
import { returnToWriting } from '../../kit/keys/focus-new-field';
import { useLink } from '../../kit/link';

/** The button that opens the text of a card in the manuscript. */
export function EditLink({ to, tooltip, label }: { to: string; tooltip: string; label: string }) {
  const link = useLink(to, { state: { isChosen: true }, before: returnToWriting });
  return (
    <IconButton {...link} size="small" title={tooltip} aria-label={label}>
      <Edit fontSize="small" />
    </IconButton>
  );
}
