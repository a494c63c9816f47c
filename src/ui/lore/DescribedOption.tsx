/*
 * Puts the description inside the label of the control, so that a click on either text also works
 * the control.
 */
import { FormControlLabel, Typography } from '@mui/material';
import type { ReactElement } from 'react';

interface DescribedProps {
  /**
   * Needed for a radio button, which its group recognises by this value; a checkbox or switch can
   * do without.
   */
  value?: string;
  control: ReactElement;
  label: string;
  description: string;
}

/** A radio button, checkbox or switch with a description. */
export const DescribedOption = ({ label, description, ...choice }: DescribedProps) => (
  <FormControlLabel
    {...choice}
    sx={{ alignItems: 'flex-start', mb: 1 }}
    label={
      <>
        <Typography component="span" sx={{ display: 'block', pt: 1, fontWeight: 500 }}>
          {label}
        </Typography>
        <Typography component="span" variant="body2" color="text.secondary">
          {description}
        </Typography>
      </>
    }
  />
);
