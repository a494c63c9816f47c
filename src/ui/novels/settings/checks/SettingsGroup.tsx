import ExpandMore from '@mui/icons-material/ExpandMore';
import { Accordion, AccordionDetails, AccordionSummary, Box, Paper, Stack, Typography } from '@mui/material';
import { type ReactNode, useEffect, useState } from 'react';

interface SettingsGroupProps {
  title: string;
  help?: string;
  /** Whether the group is folded at first, and again whenever this changes. Without a value, it cannot be folded. */
  isFolded?: boolean;
  /** True when a link has opened a setting of this group. */
  isSought?: boolean;
  children: ReactNode;
}

/** A group of settings with a frame. */
export function SettingsGroup({ title, help, isFolded, isSought, children }: SettingsGroupProps) {
  const [isOpen, setOpen] = useState(!isFolded);
  useEffect(() => setOpen(!isFolded), [isFolded]);
  useEffect(() => {
    if (isSought) setOpen(true);
  }, [isSought]);
  const heading = (
    <Typography variant="subtitle1" component="h3">
      {title}
    </Typography>
  );
  const content = (
    <>
      {help && (
        <Typography variant="body2" color="text.secondary" sx={{ mb: 1.5 }}>
          {help}
        </Typography>
      )}
      <Stack spacing={2}>{children}</Stack>
    </>
  );
  if (isFolded === undefined)
    return (
      <Paper variant="outlined" sx={{ borderRadius: 2, px: 2, pt: 1.5, pb: 2 }}>
        <Box sx={{ mb: help ? 1 : 2.5 }}>{heading}</Box>
        {content}
      </Paper>
    );
  return (
    <Accordion
      variant="outlined"
      disableGutters
      expanded={isOpen}
      onChange={(_, next) => setOpen(next)}
      // Without the transition, the linked setting is at its final place at once.
      slotProps={isSought ? { transition: { timeout: 0 } } : undefined}
      sx={{ borderRadius: 2, '&::before': { display: 'none' } }}
    >
      <AccordionSummary expandIcon={<ExpandMore />}>{heading}</AccordionSummary>
      <AccordionDetails>{content}</AccordionDetails>
    </Accordion>
  );
}
