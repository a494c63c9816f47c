/*
 * Renders the search options as controlled inputs. Nothing is kept here: each control shows a
 * value from the given state and reports only the field it changes, which the owner merges and
 * passes back down. Labels come from translations, partly through the small tables that link
 * stored values to text keys.
 */
import { Box, MenuItem, TextField, ToggleButton, ToggleButtonGroup } from '@mui/material';
import { useTexts } from '../i18n/use-texts';
import { ChoiceButtons } from '../kit/fields/ChoiceButtons';
import type { GlobalSearchUiState } from './search-state';

interface SearchFiltersProps {
  state: GlobalSearchUiState;
  /**
   * Not called when the writer switches off the last kind of record. With only notes selected, a
   * click on notes yields an empty list, the call is skipped, and the button stays pressed, so
   * this control never reports an empty selection.
   */
  onChange: (changes: Partial<GlobalSearchUiState>) => void;
}

/**
 * The keys are the values kept in the search state; the values are the last part of a translation
 * key, so "all_words" is labelled by "mode.allWords".
 */
const modes = { exact_phrase: 'exactPhrase', all_words: 'allWords', any_word: 'anyWord' } as const;
/**
 * Also supplies the menu entries, in this order. A new order needs an entry here and a text under
 * "sort".
 */
const orders = { relevancy: 'relevancy', updated_at: 'updatedAt' } as const;

/** Options for the search: how words match, which records are searched, and the order of the hits. */
export function SearchFilters({ state, onChange }: SearchFiltersProps) {
  const text = useTexts('search.sidebar');
  return (
    <Box
      sx={{
        display: 'flex',
        flexWrap: 'wrap',
        gap: 1,
        // Small buttons need fewer rows in the narrow sidebar.
        '& .MuiToggleButton-root': { px: 1.25, py: 0.5 },
      }}
    >
      <ChoiceButtons
        value={state.mode}
        options={['exact_phrase', 'all_words', 'any_word']}
        labelOf={(mode) => text(`mode.${modes[mode]}`)}
        onChange={(mode) => onChange({ mode })}
      />
      <ToggleButton
        size="small"
        value="caseSensitive"
        selected={state.caseSensitive}
        onChange={() => onChange({ caseSensitive: !state.caseSensitive })}
      >
        {text('caseSensitive_action_behavior')}
      </ToggleButton>
      <ToggleButtonGroup
        size="small"
        value={state.entityTypes}
        onChange={(_, entityTypes) => entityTypes.length && onChange({ entityTypes })}
      >
        {(['lore', 'notes', 'chats'] as const).map((kind) => (
          <ToggleButton key={kind} value={kind}>
            {text(`filters.${kind}`)}
          </ToggleButton>
        ))}
      </ToggleButtonGroup>
      <ChoiceButtons
        value={state.chatBranchScope}
        options={['current', 'all']}
        labelOf={(scope) => text(`chatScope.${scope}`)}
        onChange={(chatBranchScope) => onChange({ chatBranchScope })}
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
