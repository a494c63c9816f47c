import { Box, TextField } from '@mui/material';

interface MenuSearchProps {
  value: string;
  onChange: (value: string) => void;
  label: string;
  onEnter: () => void;
}

/** The search field in the first row of a menu. It has the focus when the menu opens. */
export const MenuSearch = ({ value, onChange, label, onEnter }: MenuSearchProps) => (
  <Box
    component="li"
    role="none"
    sx={{ px: 1.5, py: 0.5 }}
    onKeyDown={(event) => {
      // The menu would take letters and arrows for its own.
      if (event.key !== 'Escape' && event.key !== 'ArrowDown') event.stopPropagation();
      if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
      event.preventDefault();
      if (value.trim()) onEnter();
    }}
  >
    <TextField
      autoFocus
      hiddenLabel
      margin="none"
      value={value}
      placeholder={label}
      slotProps={{ htmlInput: { 'aria-label': label } }}
      onChange={(event) => onChange(event.target.value)}
    />
  </Box>
);
