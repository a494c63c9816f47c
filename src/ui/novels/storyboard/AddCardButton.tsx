import Add from '@mui/icons-material/Add';
import { Button, type ButtonProps } from '@mui/material';
import { useContext } from 'react';
import { IsCreatingContext } from './storyboard-context';

/** One card at a time. */
export function AddCardButton(props: ButtonProps) {
  const isCreating = useContext(IsCreatingContext);
  return <Button startIcon={<Add />} disabled={isCreating} {...props} />;
}
