/*
 * Draws one row of an editable list, with a drag handle, the caller's content and a delete button.
 * A click on the button deletes nothing yet: it sets `isAsking`, which mounts a dialog that gets
 * `run` as its `onDelete`. Closing the dialog resets that state and unmounts it.
 */
import Delete from '@mui/icons-material/DeleteOutline';
import { Box, type BoxProps, IconButton } from '@mui/material';
import { useState } from 'react';
import { Tooltip } from '../look/Tooltip';
import { DeletionDialog } from '../notices/DeletionDialog';
import { DragHandle } from '../sorting/DragHandle';

interface EditableRowProps extends BoxProps {
  name: string;
  /** The class of its handle in the `SortableList` around it. */
  handle: string;
  /**
   * An `obstacle` disables the button and takes the place of `action` in the tooltip.
   */
  deletion: {
    action: string;
    question: string;
    /** The reason why the row cannot be deleted, if any. */
    obstacle?: string;
    run: () => void;
  };
}

/**
 * `box` is spread before `sx`, so a caller can replace the role and the label but not the styles.
 */
export function EditableRow({ name, handle, deletion, children, ...box }: EditableRowProps) {
  const [isAsking, setAsking] = useState(false);
  const { action, question, obstacle, run } = deletion;
  return (
    <Box
      role="group"
      aria-label={name}
      {...box}
      sx={{ display: 'flex', alignItems: 'center', gap: 1, py: 0.5, backgroundColor: 'background.paper' }}
    >
      <DragHandle className={handle} label={name} />
      {children}
      <Tooltip title={obstacle ?? action}>
        <span>
          <IconButton
            aria-label={`${action} ${name}`}
            disabled={Boolean(obstacle)}
            onClick={() => setAsking(true)}
          >
            <Delete fontSize="small" />
          </IconButton>
        </span>
      </Tooltip>
      {isAsking && (
        <DeletionDialog question={question} action={action} onDelete={run} onClose={() => setAsking(false)} />
      )}
    </Box>
  );
}
