/*
 * Shows the scene labels as a list that can be extended, sorted, renamed, recoloured and deleted.
 * useLabels joins the loaded rows with the functions that change them, and each LabelRow reports
 * its edits through these functions. Enter in a name moves the focus to the add button, so the
 * writer can enter several labels in a row by keyboard.
 */
import Add from '@mui/icons-material/Add';
import SortByAlpha from '@mui/icons-material/SortByAlpha';
import { Box, Button, Card, Typography } from '@mui/material';
import { useRef } from 'react';
import { Loading, useLocaleState } from 'react-admin';
import { useTexts } from '../../../i18n/use-texts';
import { bridge } from '../../../kit/bridge';
import { beginByTyping } from '../../../kit/keys/begin-by-typing';
import { useEditableList } from '../../../kit/lists/editable-list';
import { useWholeList } from '../../../kit/records/whole-list';
import { SortableList } from '../../../kit/sorting/SortableList';
import { LabelRow } from './LabelRow';

/**
 * Defined outside the component so that each render passes the same object to useWholeList.
 */
const labelOrder = { sort: { field: 'position', order: 'ASC' } } as const;

/** The editable list of scene labels, which all novels share. */
export function LabelManager() {
  const text = useTexts('novels.settings.labelManager');
  const [locale] = useLocaleState();
  // The rest object holds the functions add, update, remove and reorder. newId identifies the row
  // that is passed isNew.
  const { rows: labels, isPending, error, newId, ...changes } = useLabels();
  const adding = useRef<HTMLButtonElement>(null);
  // These early returns stand after the hooks, because React needs the same hooks in the same
  // order on each render.
  if (isPending) return <Loading />;
  if (error) return <Typography color="error">{text('couldNotLoad')}</Typography>;

  const sort = () => {
    // The collator follows the language of the interface. In German, for example, "Ärger" comes
    // before "Zorn", while a plain string comparison would put it last.
    const { compare } = new Intl.Collator(locale);
    // toSorted returns a new array and leaves the loaded rows as they are. The new order takes the
    // same path as dragging does.
    changes.reorder(labels.toSorted((one, other) => compare(one.label, other.label)));
  };
  const title = text('manageLabels_action_command');
  return (
    <Card
      component="section"
      variant="outlined"
      aria-label={title}
      data-testid="label-manager-card"
      sx={{ p: { xs: 2, sm: 4 } }}
    >
      <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: 1, mb: 2 }}>
        <Typography variant="h6" component="h2" sx={{ flexGrow: 1 }}>
          {title}
        </Typography>
        <Button startIcon={<SortByAlpha />} onClick={sort} disabled={labels.length < 2}>
          {text('sortLabels_action_command')}
        </Button>
        <Button
          ref={adding}
          variant="contained"
          startIcon={<Add />}
          onClick={changes.add}
          onKeyDown={beginByTyping(changes.add)}
        >
          {text('addLabel_action_command')}
        </Button>
      </Box>
      {labels.length === 0 && <Typography color="text.secondary">{text('empty')}</Typography>}
      <SortableList list={labels} setList={changes.reorder} group="labels" handle="label-drag-handle">
        {labels.map((label) => (
          <LabelRow
            key={label.id}
            label={label}
            isNew={label.id === newId}
            onNamed={() => adding.current?.focus()}
            onUpdate={changes.update}
            onDelete={changes.remove}
          />
        ))}
      </SortableList>
    </Card>
  );
}

function useLabels() {
  const text = useTexts('novels.settings.labelManager');
  return useEditableList({
    name: 'labels',
    list: useWholeList('labels', labelOrder),
    text,
    // The attribute comes from LabelRow, which passes data-label-id to its row. Both places must
    // change together.
    nameField: (id) => `[data-label-id="${id}"] input`,
    // A new label starts with the translated text for an untitled label as its actual name, not
    // with an empty one.
    begin: (id, position) => ({ id, label: text('untitledLabel'), position }),
    store: {
      ...bridge.labels,
      // Stands after the spread so that it replaces the bridge's own reorder, which takes an
      // object instead of a plain list of ids.
      reorder: (orderedLabelIds) => bridge.labels.reorder({ orderedLabelIds }),
    },
  });
}
