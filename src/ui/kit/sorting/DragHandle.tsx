import DragIndicator from '@mui/icons-material/DragIndicator';
import { IconButton } from '@mui/material';

/** The handle for moving an item of a `SortableList`. Its class must be the list's `handle`. */
export function DragHandle({ className, label }: { className: string; label: string }) {
  return (
    <IconButton
      className={className}
      aria-label={label}
      size="small"
      sx={{
        cursor: 'grab',
        touchAction: 'none',
        color: 'text.secondary',
        '&:active': { cursor: 'grabbing' },
      }}
    >
      <DragIndicator fontSize="small" />
    </IconButton>
  );
}
