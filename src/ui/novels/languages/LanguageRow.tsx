import Delete from '@mui/icons-material/DeleteOutline';
import { Autocomplete, Box, createFilterOptions, IconButton, TextField, Tooltip } from '@mui/material';
import { useEffect, useMemo, useRef, useState } from 'react';
import { useLocaleState } from 'react-admin';
import type { Language } from '#shared/records/languages';
import { useAutosave } from '../../shell/autosave';
import { DeletionDialog } from '../../shell/DeletionDialog';
import { DragHandle } from '../../shell/sorting/DragHandle';
import { isoLanguageOptions, type LanguageSuggestion } from './iso-languages';
import { useLanguageTexts } from './texts';

interface LanguageRowProps {
  language: Language;
  isNew: boolean;
  isDeleteDisabled: boolean;
  deleteTooltip: string;
  onUpdate: (id: string, name: string) => Promise<unknown>;
  onDelete: (id: string) => Promise<unknown>;
  onNewRowFocused: () => void;
}

/** One language: its handle, its name and its end. */
export function LanguageRow(props: LanguageRowProps) {
  const { language, isDeleteDisabled, deleteTooltip, onUpdate, onDelete } = props;
  const text = useLanguageTexts();
  const name = language.name || text('untitled');
  const typedName = useAutosave({
    statusKey: `language-${language.id}`,
    stored: language.name,
    delay: 800,
    isSame: (typed, stored) => typed.trim() === '' || typed.trim() === stored,
    save: (typed) => onUpdate(language.id, typed.trim()),
  });
  const [isAsking, setAsking] = useState(false);
  const remove = async () => {
    await typedName.flush().catch(() => undefined);
    await onDelete(language.id);
  };
  return (
    <Box
      role="group"
      aria-label={name}
      data-language-id={language.id}
      sx={{ display: 'flex', alignItems: 'center', gap: 1, py: 0.5, backgroundColor: 'background.paper' }}
    >
      <DragHandle className="language-drag-handle" label={name} />
      <NameField {...props} name={typedName} />
      <Tooltip title={deleteTooltip}>
        <span>
          <IconButton
            aria-label={`${text('remove', { context: 'action_command' })} ${name}`}
            disabled={isDeleteDisabled}
            onClick={() => setAsking(true)}
          >
            <Delete fontSize="small" />
          </IconButton>
        </span>
      </Tooltip>
      {isAsking && (
        <DeletionDialog
          question={text('deleteConfirmation', { name })}
          action={text('remove', { context: 'action_command' })}
          onDelete={remove}
          onClose={() => setAsking(false)}
        />
      )}
    </Box>
  );
}

const filterByName = createFilterOptions<LanguageSuggestion>({ stringify: ({ name }) => name });

type NameFieldProps = Pick<LanguageRowProps, 'isNew' | 'onNewRowFocused'> & {
  name: ReturnType<typeof useAutosave<string>>;
};

function NameField({ name, isNew, onNewRowFocused }: NameFieldProps) {
  const text = useLanguageTexts();
  const [locale] = useLocaleState();
  const suggestions = useMemo(() => isoLanguageOptions(locale), [locale]);
  const [wasAdded] = useState(isNew);
  const input = useRef<HTMLInputElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new row takes the focus once
  useEffect(() => {
    if (!isNew) return;
    input.current?.scrollIntoView({ behavior: 'smooth', block: 'center' });
    input.current?.focus({ preventScroll: true });
    input.current?.select();
    onNewRowFocused();
  }, []);

  const choose = (chosen: string) => {
    if (chosen.trim() === '') return name.discard();
    name.change(chosen.trim());
    name.flush().catch(() => undefined);
  };
  return (
    <Autocomplete<LanguageSuggestion, false, true, true>
      freeSolo
      disableClearable
      openOnFocus
      clearOnEscape
      fullWidth
      size="small"
      options={suggestions}
      getOptionKey={(option) => (typeof option === 'string' ? option : option.id)}
      getOptionLabel={(option) => (typeof option === 'string' ? option : option.name)}
      value={suggestions.find((option) => option.name === name.value) ?? name.value}
      inputValue={name.value}
      onInputChange={(_, text, reason) => {
        if (reason === 'input' || reason === 'clear') name.change(text);
      }}
      onChange={(_, choice, reason) => {
        if (reason !== 'clear') choose(typeof choice === 'string' ? choice : choice.name);
      }}
      filterOptions={(options, state) => {
        const typed = state.inputValue.trim();
        if (wasAdded && (typed === '' || typed === text('untitled'))) return options;
        const found = filterByName(options, state);
        return found.length > 0 ? found : options;
      }}
      onBlur={() => {
        if (name.value.trim() === '') name.discard();
      }}
      renderInput={(params) => (
        <TextField {...params} margin="none" inputRef={input} placeholder={text('namePlaceholder')} />
      )}
    />
  );
}
