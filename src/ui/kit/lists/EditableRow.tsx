import Delete from '@mui/icons-material/DeleteOutline';
import { Box, type BoxProps, IconButton, Tooltip } from '@mui/material';
import { useState } from 'react';
import { DeletionDialog } from '../notices/DeletionDialog';
import { DragHandle } from '../sorting/DragHandle';

interface KeptRowProps extends BoxProps {
  name: string;
  /** The class of its handle in the `SortableList` around it. */
  handle: string;
  deletion: {
    /** What the button does, as in "Remove label". */
    action: string;
    question: string;
    /** Why it cannot be done. */
    obstacle?: string;
    run: () => void;
  };
}

/** A row of a list that the writer keeps: its handle, its fields and its end. */
export function KeptRow({ name, handle, deletion, children, ...box }: KeptRowProps) {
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
