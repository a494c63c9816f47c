import Add from '@mui/icons-material/Add';
import { Button, type ButtonProps } from '@mui/material';
import { useContext } from 'react';
import { beginByTyping } from '../../kit/begin-by-typing';
import { IsCreatingContext } from './storyboard-context';

interface AddCardButtonProps extends ButtonProps {
  onClick: () => void;
}

/** One card at a time. */
export function AddCardButton({ onClick, ...button }: AddCardButtonProps) {
  const isCreating = useContext(IsCreatingContext);
  return (
    <Button
      startIcon={<Add />}
      disabled={isCreating}
      data-adds-card
      onClick={onClick}
      onKeyDown={beginByTyping(onClick)}
      {...button}
    />
  );
}
