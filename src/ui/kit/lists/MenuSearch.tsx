import { Box, TextField } from '@mui/material';

interface MenuSearchProps {
  value: string;
  onChange: (value: string) => void;
  label: string;
  /** Takes the first that was found. */
  onEnter: () => void;
}

/** The first line of a menu: who opens it types at once, and goes down to what was found. */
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
