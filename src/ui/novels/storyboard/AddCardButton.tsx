/*
 * Renders a button whose `onClick` also serves `beginByTyping`. Other props are spread last, so
 * they can replace its icon or key handler.
 */
import Add from '@mui/icons-material/Add';
import { Button, type ButtonProps } from '@mui/material';
import { beginByTyping } from '../../kit/keys/begin-by-typing';

interface AddCardButtonProps extends ButtonProps {
  onClick: () => void;
}

export const AddCardButton = ({ onClick, ...button }: AddCardButtonProps) => (
  <Button
    startIcon={<Add />}
    data-adds-card
    onClick={onClick}
    onKeyDown={beginByTyping(onClick)}
    {...button}
  />
);
