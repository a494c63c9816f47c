/*
 * A small search field with an icon that keeps no text itself: the caller passes `value` and gets
 * each edit through `onChange`.
 */
import Search from '@mui/icons-material/Search';
import { InputAdornment, TextField, type TextFieldProps } from '@mui/material';

interface SearchFieldProps extends Pick<TextFieldProps, 'autoFocus' | 'inputRef' | 'placeholder'> {
  value: string;
  onChange: (text: string) => void;
  label: string;
}

/**
 * A placeholder in `field` replaces the label as the hint, but the label stays the accessible
 * name.
 */
export const SearchField = ({ value, onChange, label, ...field }: SearchFieldProps) => (
  <TextField
    type="search"
    size="small"
    margin="none"
    fullWidth
    value={value}
    onChange={(event) => onChange(event.target.value)}
    placeholder={label}
    {...field}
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
