/*
 * Shows the languages as rows that can be added, renamed, deleted, dragged and sorted by name.
 * `useLanguages` loads the whole list and joins it to the bridge, and the component hands the
 * resulting functions on to the buttons, the sortable list and the rows. Dragging and the sort
 * button both end in `reorder`, which takes the complete list in its new order.
 */
import Add from '@mui/icons-material/Add';
import { Box, Button, Card, Typography } from '@mui/material';
import { useRef } from 'react';
import { useLocaleState } from 'react-admin';
import { useTexts } from '../../i18n/use-texts';
import { bridge } from '../../kit/bridge';
import { useEditableList } from '../../kit/lists/editable-list';
import { LoadingIndicator } from '../../kit/lists/LoadingIndicator';
import { useWholeList } from '../../kit/records/whole-list';
import { SortableList } from '../../kit/sorting/SortableList';
import { languageOrder } from '../language-choices';
import { LanguageRow } from './LanguageRow';

/** The editable list of languages for novels. */
export function LanguagesManager() {
  const text = useTexts('system.settings.languages');
  const [locale] = useLocaleState();
  const { rows: languages, isPending, error, newId, ...changes } = useLanguages();
  // Gets the focus when a new row is cancelled, because the input that had it goes away with the
  // row.
  const addButton = useRef<HTMLButtonElement>(null);
  if (isPending) return <LoadingIndicator />;
  if (error) return <Typography color="error">{text('loadError')}</Typography>;

  const sort = () => {
    const { compare } = new Intl.Collator(locale);
    // `toSorted` returns a copy, so the array from the hook is not changed in place before
    // `reorder` gets the new order.
    changes.reorder(languages.toSorted((one, other) => compare(one.name, other.name)));
  };
  return (
    <Card component="section" variant="outlined" aria-label={text('title')} sx={{ p: 2 }}>
      <Box sx={{ display: 'flex', justifyContent: 'flex-end', gap: 1, mb: 2 }}>
        <Button onClick={sort}>{text('sort_action_command')}</Button>
        <Button ref={addButton} variant="contained" startIcon={<Add />} onClick={changes.add}>
          {text('add_action_command')}
        </Button>
      </Box>
      {languages.length === 0 ? (
        <Typography color="text.secondary">{text('empty')}</Typography>
      ) : (
        <SortableList
          list={languages}
          setList={changes.reorder}
          group="languages"
          handle="language-drag-handle"
        >
          {languages.map((language) => (
            <LanguageRow
              key={language.id}
              language={language}
              isNew={language.id === newId}
              others={languages.filter(({ id }) => id !== language.id)}
              onUpdate={(id, name) => changes.update(id, { name })}
              onDelete={changes.remove}
              onNewRowCancelled={() => addButton.current?.focus()}
            />
          ))}
        </SortableList>
      )}
    </Card>
  );
}

function useLanguages() {
  const text = useTexts('system.settings.languages');
  const list = useWholeList('languages', languageOrder);
  const newName = () => {
    const untitled = text('untitled');
    const isFree = (name: string) => !list.data?.some((language) => language.name === name);
    let name = untitled;
    // If the untitled name and the one with 2 are taken, the loop ends with 3. A new row needs a
    // name of its own, because `LanguageRow` treats one that another language has as invalid.
    for (let number = 2; !isFree(name); number += 1) name = `${untitled} ${number}`;
    return name;
  };
  return useEditableList({
    name: 'languages',
    list,
    text,
    // Relies on the `data-language-id` that `LanguageRow` sets on its row. The two have to change
    // together.
    nameField: (id) => `[data-language-id="${id}"] input`,
    begin: (id, position) => ({ id, name: newName(), position }),
    store: {
      ...bridge.languages,
      // Has to stand after the spread to replace the bridge's own `reorder`, which expects the ids
      // wrapped in an object.
      reorder: (orderedLanguageIds) => bridge.languages.reorder({ orderedLanguageIds }),
    },
  });
}
