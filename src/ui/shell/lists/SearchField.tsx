/*
 * Renders a search box that keeps no text of its own: the owner passes the value and gets each
 * edit back as a plain string. The label is both placeholder and accessible name, as no visible
 * label is shown.
 */
import Search from '@mui/icons-material/Search';
import { InputAdornment, TextField } from '@mui/material';

interface SearchFieldProps {
  value: string;
  onChange: (text: string) => void;
  label: string;
}

export const SearchField = ({ value, onChange, label }: SearchFieldProps) => (
  <TextField
    type="search"
    size="small"
    margin="none"
    fullWidth
    value={value}
    onChange={(event) => onChange(event.target.value)}
    placeholder={label}
    slotProps={{
      htmlInput: { 'aria-label': label },
      input: {
        startAdornment: (
          <InputAdornment position="start">
            <Search fontSize="small" />
          </InputAdornment>
        ),
      },
    }}
  />
);
