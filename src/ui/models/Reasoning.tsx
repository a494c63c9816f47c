/*
 * Shows a text behind a button that folds and unfolds it. One local flag drives the icon,
 * aria-expanded and the collapse, and the folded text is removed from the page.
 */
import ExpandLess from '@mui/icons-material/ExpandLess';
import ExpandMore from '@mui/icons-material/ExpandMore';
import { Box, Button, Collapse } from '@mui/material';
import { useState } from 'react';
import { useTexts } from '../i18n/use-texts';

/** The reasoning of a model before its answer. It is folded at first. */
export function Reasoning({ text }: { text: string }) {
  const translate = useTexts();
  const [isOpen, setOpen] = useState(false);
  // Blank text shows nothing, not even the button. The check stands after both hooks, because
  // React needs the same hooks in each render, also when the text arrives later.
  if (!text.trim()) return null;
  return (
    <Box>
      <Button
        size="small"
        color="inherit"
        aria-expanded={isOpen}
        startIcon={isOpen ? <ExpandLess /> : <ExpandMore />}
        onClick={() => setOpen(!isOpen)}
        sx={{ color: 'text.secondary' }}
      >
        {translate('ai.generationControls.thinking')}
      </Button>
      <Collapse in={isOpen} unmountOnExit>
        <Box tabIndex={0} sx={thoughts}>
          {text}
        </Box>
      </Collapse>
    </Box>
  );
}

const thoughts = {
  maxHeight: 240,
  overflowY: 'auto',
  px: 1.5,
  py: 1,
  borderRadius: 1,
  backgroundColor: 'action.hover',
  color: 'text.secondary',
  fontSize: '0.8125rem',
  whiteSpace: 'pre-wrap',
  userSelect: 'text',
} as const;
