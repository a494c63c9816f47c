import { Autocomplete, createFilterOptions, TextField } from '@mui/material';
import { useMemo, useRef, useState } from 'react';
import { useLocaleState } from 'react-admin';
import { languages } from '#shared/channels/labels';
import type { Language } from '#shared/records/languages';
import { useTexts } from '../../i18n/use-texts';
import { EditableRow } from '../../kit/lists/EditableRow';
import { useAutosave } from '../../kit/saving/autosave';
import { requestOf } from '../../kit/saving/unsent-requests';
import { isoLanguageOptions, type LanguageSuggestion } from './iso-languages';

interface LanguageRowProps {
  language: Language;
  isNew: boolean;
  /** The other languages, whose names cannot be used again. */
  others: readonly Language[];
  onUpdate: (id: string, name: string) => Promise<unknown>;
  onDelete: (id: string) => Promise<unknown>;
  /** Called when the writer cancels a new row, which is then removed. */
  onNewRowCancelled: () => void;
}

const plain = (name: string) => name.trim().toLocaleLowerCase();

/** A language in the list. Its name can be typed or chosen from suggestions, and must differ from the others. */
export function LanguageRow(props: LanguageRowProps) {
  const { language, others, onUpdate, onDelete } = props;
  const text = useTexts('system.settings.languages');
  const name = language.name || text('untitled');
  const isTaken = (newName: string) => others.some((other) => plain(other.name) === plain(newName));
  const isValidName = (newName: string) => newName.trim() !== '' && !isTaken(newName);
  const typedName = useAutosave({
    statusKey: `language-${language.id}`,
    stored: language.name,
    delay: 800,
    // An invalid name counts as unchanged, so that it is not saved.
    isSame: (newName, stored) => !isValidName(newName) || newName.trim() === stored,
    save: (newName) => onUpdate(language.id, newName.trim()),
    asRequest: (newName) =>
      isValidName(newName) ? requestOf(languages.update, language.id, { name: newName.trim() }) : undefined,
  });
  const remove = () => {
    typedName.saveNow();
    return onDelete(language.id);
  };
  return (
    <EditableRow
      name={name}
      handle="language-drag-handle"
      data-language-id={language.id}
      deletion={{
        action: text('remove_action_command'),
        question: text('deleteConfirmation', { name }),
        obstacle: language.novelCount ? text('deleteInUse', { count: language.novelCount }) : undefined,
        run: remove,
      }}
    >
      <NameField
        {...props}
        name={typedName}
        isValidName={isValidName}
        onCancel={() => {
          typedName.discard();
          void onDelete(language.id);
          props.onNewRowCancelled();
        }}
      />
    </EditableRow>
  );
}

const filterByName = createFilterOptions<LanguageSuggestion>({ trim: true, stringify: ({ name }) => name });

type NameFieldProps = Pick<LanguageRowProps, 'isNew'> & {
  name: ReturnType<typeof useAutosave<string>>;
  /** Whether a name is valid for this language. */
  isValidName: (name: string) => boolean;
  onCancel: () => void;
};

function NameField({ name, isNew, isValidName, onCancel }: NameFieldProps) {
  const text = useTexts('system.settings.languages');
  const [locale] = useLocaleState();
  const suggestions = useMemo(() => isoLanguageOptions(locale), [locale]);
  /** Whether the writer is still naming a new row. Escape removes the row then. */
  const isFirstVisit = useRef(isNew);
  const nameBefore = useRef(name.value);
  const [isOpen, setOpen] = useState(false);

  /** Saves a name. One that is taken removes a new row, and returns any other to its name before the visit. */
  const choose = (newName: string) => {
    const isValid = isValidName(newName);
    if (!isValid && isFirstVisit.current) return onCancel();
    isFirstVisit.current = false;
    if (isValid) nameBefore.current = newName.trim();
    name.change(nameBefore.current);
    name.saveNow();
  };
  return (
    <Autocomplete<LanguageSuggestion, false, true, true>
      freeSolo
      disableClearable
      openOnFocus
      // Saving the typed letters must not take the mark from a suggestion, as the library does otherwise.
      disableCloseOnSelect
      slotProps={{ listbox: { onClick: () => setOpen(false) } }}
      open={isOpen}
      onOpen={() => setOpen(true)}
      onClose={() => setOpen(false)}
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
        const matching = filterByName(options, state);
        // The default name of a new row matches no suggestion.
        return matching.length > 0 ? matching : options;
      }}
      onKeyDown={(event) => {
        if (event.nativeEvent.isComposing) return;
        if (event.key === 'Enter') {
          const isOnSuggestion = isOpen && (event.target as Element).hasAttribute('aria-activedescendant');
          // `onChange` brings a suggestion.
          if (!isOnSuggestion) choose(name.value);
          setOpen(false);
        }
        if (event.key !== 'Escape') return;
        event.stopPropagation();
        // While the suggestions are open, Escape only closes them.
        if (isOpen) return;
        if (isFirstVisit.current) onCancel();
        else choose(nameBefore.current);
      }}
      onFocus={({ target }) => {
        if (isFirstVisit.current) (target as HTMLInputElement).select();
        nameBefore.current = name.value;
      }}
      onBlur={() => {
        isFirstVisit.current = false;
        // A part of what was typed may have been saved.
        if (!isValidName(name.value)) choose(nameBefore.current);
      }}
      renderInput={(params) => (
        <TextField
          {...params}
          error={name.value.trim() !== '' && !isValidName(name.value)}
          margin="none"
          placeholder={text('namePlaceholder')}
        />
      )}
    />
  );
}
