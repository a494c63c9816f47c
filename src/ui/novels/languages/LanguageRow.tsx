import { Autocomplete, createFilterOptions, TextField } from '@mui/material';
import { useMemo, useState } from 'react';
import { useLocaleState } from 'react-admin';
import type { Language } from '#shared/records/languages';
import { useAutosave } from '../../shell/autosave';
import { KeptRow, useFocusOfNewRow } from '../../shell/lists/KeptRow';
import { isoLanguageOptions, type LanguageSuggestion } from './iso-languages';
import { useLanguageTexts } from './texts';

interface LanguageRowProps {
  language: Language;
  isNew: boolean;
  onUpdate: (id: string, name: string) => Promise<unknown>;
  onDelete: (id: string) => Promise<unknown>;
  onNewRowFocused: () => void;
}

export function LanguageRow(props: LanguageRowProps) {
  const { language, onUpdate, onDelete } = props;
  const text = useLanguageTexts();
  const name = language.name || text('untitled');
  const typedName = useAutosave({
    statusKey: `language-${language.id}`,
    stored: language.name,
    delay: 800,
    isSame: (typed, stored) => typed.trim() === '' || typed.trim() === stored,
    save: (typed) => onUpdate(language.id, typed.trim()),
  });
  const remove = async () => {
    await typedName.flush().catch(() => undefined);
    await onDelete(language.id);
  };
  return (
    <KeptRow
      name={name}
      handle="language-drag-handle"
      data-language-id={language.id}
      deletion={{
        action: text('remove', { context: 'action_command' }),
        question: text('deleteConfirmation', { name }),
        obstacle: language.novelCount ? text('deleteInUse', { count: language.novelCount }) : undefined,
        run: remove,
      }}
    >
      <NameField {...props} name={typedName} />
    </KeptRow>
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
  const input = useFocusOfNewRow(isNew, onNewRowFocused);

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
