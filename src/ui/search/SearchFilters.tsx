import { Box, MenuItem, TextField, ToggleButton, ToggleButtonGroup } from '@mui/material';
import { useTranslate } from 'react-admin';
import type { GlobalSearchUiState } from './search-state';

interface SearchFiltersProps {
  state: GlobalSearchUiState;
  onChange: (changes: Partial<GlobalSearchUiState>) => void;
}

const modes = { exact_phrase: 'exactPhrase', all_words: 'allWords', any_word: 'anyWord' } as const;
const kinds = ['lore', 'notes', 'chats'] as const;
const branches = ['current', 'all'] as const;
const orders = { relevancy: 'relevancy', updated_at: 'updatedAt' } as const;

/** Options for the search: how words match, which records are searched, and the order of the hits. */
export function SearchFilters({ state, onChange }: SearchFiltersProps) {
  const translate = useTranslate();
  const text = (name: string, options?: object) => translate(`search.sidebar.${name}`, options);
  return (
    <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 1 }}>
      <Choice
        value={state.mode}
        options={Object.entries(modes).map(([value, name]) => ({ value, label: text(`mode.${name}`) }))}
        onChange={(mode) => mode && onChange({ mode })}
      />
      <ToggleButton
        size="small"
        value="caseSensitive"
        selected={state.caseSensitive}
        onChange={() => onChange({ caseSensitive: !state.caseSensitive })}
        sx={buttonSx}
      >
        {text('caseSensitive', { context: 'action_behavior' })}
      </ToggleButton>
      <Choice
        value={state.entityTypes}
        options={kinds.map((value) => ({ value, label: text(`filters.${value}`) }))}
        onChange={(entityTypes) => entityTypes?.length && onChange({ entityTypes })}
      />
      <Choice
        value={state.chatBranchScope}
        options={branches.map((value) => ({ value, label: text(`chatScope.${value}`) }))}
        onChange={(chatBranchScope) => chatBranchScope && onChange({ chatBranchScope })}
      />
      <TextField
        select
        size="small"
        margin="none"
        sx={{ flex: '1 0 140px' }}
        value={state.sort}
        onChange={({ target }) => onChange({ sort: target.value as GlobalSearchUiState['sort'] })}
        slotProps={{ select: { SelectDisplayProps: { 'aria-label': text('sortAria') } } }}
      >
        {Object.entries(orders).map(([value, name]) => (
          <MenuItem key={value} value={value}>
            {text(`sort.${name}`)}
          </MenuItem>
        ))}
      </TextField>
    </Box>
  );
}

interface ChoiceProps<Value> {
  /** A list allows several options to be selected. */
  value: Value;
  options: { value: string; label: string }[];
  onChange: (value: Value | null) => void;
}

const Choice = <Value,>({ value, options, onChange }: ChoiceProps<Value>) => (
  <ToggleButtonGroup
    size="small"
    exclusive={!Array.isArray(value)}
    value={value}
    onChange={(_, chosen: Value | null) => onChange(chosen)}
  >
    {options.map((option) => (
      <ToggleButton key={option.value} value={option.value} sx={buttonSx}>
        {option.label}
      </ToggleButton>
    ))}
  </ToggleButtonGroup>
);

const buttonSx = { textTransform: 'none', px: 1.25, py: 0.5 };
