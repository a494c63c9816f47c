import DragIndicator from '@mui/icons-material/DragIndicator';
import { IconButton } from '@mui/material';

/** The part by which the writer moves an item of a `SortableList`; its class is the list's `handle`. */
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
