/*
 * A button toggles a panel whose text is put into the page only while it is open. The panel
 * element itself stays, hidden, so that `aria-controls` keeps naming an existing element.
 */
import ExpandMore from '@mui/icons-material/ExpandMore';
import { Box, ButtonBase } from '@mui/material';
import { useId, useState } from 'react';
import { useTranslate } from 'react-admin';

/** The reasoning of a model. It is folded at first. */
export function Reasoning({ text }: { text: string }) {
  const translate = useTranslate();
  const [isOpen, setOpen] = useState(false);
  // Differs per instance, so the panels of several messages do not share an id.
  const panel = useId();
  return (
    <Box sx={{ mb: 0.75 }}>
      <ButtonBase
        aria-expanded={isOpen}
        aria-controls={panel}
        onClick={() => setOpen(!isOpen)}
        sx={{ typography: 'caption', color: 'text.secondary', borderRadius: 1 }}
      >
        {translate('ai.generationControls.thinking')}
        <ExpandMore sx={{ fontSize: 16, transform: isOpen ? 'rotate(180deg)' : undefined }} />
      </ButtonBase>
      <Box id={panel} hidden={!isOpen} sx={isOpen ? thoughts : undefined}>
        {isOpen && text}
      </Box>
    </Box>
  );
}

/**
 * `pre-wrap` keeps the line breaks of the plain text, and `anywhere` breaks long words that would
 * overflow.
 */
const thoughts = {
  maxHeight: 240,
  mt: 0.5,
  pl: 1.5,
  overflowY: 'auto',
  borderLeft: 2,
  borderColor: 'divider',
  typography: 'body2',
  color: 'text.secondary',
  whiteSpace: 'pre-wrap',
  overflowWrap: 'anywhere',
  userSelect: 'text',
};
