/*
 * Shows the AI connections in a dialog and saves the open one before it closes. `Connections`
 * hands the `save` ref down to `ConnectionEditor`, and `close` calls the function it finds there.
 * In `Connections`, the list decides what the other pane shows: the form for a new connection, the
 * editor of the selected one, or the empty state.
 */
import { Alert, Box, CircularProgress, Dialog } from '@mui/material';
import { useEffect, useRef, useState } from 'react';
import { useNotify } from 'react-admin';
import { useTexts } from '../i18n/use-texts';
import { messageOf } from '../kit/errors';
import { AddProvider } from './connections/AddProvider';
import { ConnectionEditor } from './connections/ConnectionEditor';
import { ConnectionList } from './connections/ConnectionList';
import { EmptyState } from './connections/EmptyState';
import { noFilter } from './connections/model-rows';
import { testNewConnections, useConnections } from './connections/use-connections';
import { DialogHeading } from './DialogHeading';

interface LlmProvidersDialogProps {
  open: boolean;
  onClose: () => void;
}

/** The settings for connections to AI services, and for the models that the writer can choose. */
export function LlmProvidersDialog({ open, onClose }: LlmProvidersDialogProps) {
  const translate = useTexts();
  const notify = useNotify();
  // A ref, so that filling it does not render the dialog again. While it is undefined, closing
  // saves nothing.
  const save = useRef<() => Promise<unknown>>(undefined);
  const [isClosing, setClosing] = useState(false);
  const title = translate('ai.providers.dialog.title_settings_title');

  const close = async () => {
    // Escape and a click beside the dialog also lead here, even while the button is disabled.
    if (isClosing) return;
    setClosing(true);
    try {
      // If this fails, `onClose` is skipped: the dialog stays open with the edits, and the writer
      // sees the error.
      await save.current?.();
      onClose();
      // Not awaited, so the tests do not hold up the closing.
      void testNewConnections();
    } catch (error) {
      console.error('Failed to save AI connection changes before closing', error);
      const failure = translate('ai.providers.dialog.notifications.saveError');
      notify(`${failure} ${messageOf(error)}`, { type: 'error' });
    }
    // Reached after a failure too, or else the dialog could not be closed at a second try.
    setClosing(false);
  };
  return (
    <Dialog
      open={open}
      onClose={close}
      maxWidth="lg"
      fullWidth
      aria-label={title}
      slotProps={{ paper: { sx: { height: '85vh' } } }}
    >
      <DialogHeading title={title} isClosing={isClosing} onClose={close} />
      <Connections save={save} />
    </Dialog>
  );
}

/** `save` receives a function that saves the connection that is being edited. */
function Connections({ save }: { save: { current?: () => Promise<unknown> } }) {
  const translate = useTexts();
  const providers = useConnections();
  const { connections, isModelLoading, modelError, refreshModels } = providers;
  const [selectedId, setSelectedId] = useState<string | null>(null);
  const [isAdding, setAdding] = useState(false);
  const [newId, setNewId] = useState<string | null>(null);
  // Kept here because the editor is created anew for each connection, by its `key`; the filter
  // outlasts that.
  const [filter, setFilter] = useState(noFilter);
  useEffect(() => void refreshModels(), [refreshModels]);

  // Falls back to the first connection at the start and after the selected one is deleted. With an
  // empty list it is undefined, which leads to `EmptyState`. Storing the id while rendering causes
  // one more render, in which both ids are equal.
  const selected = connections.find(({ id }) => id === selectedId) ?? connections[0];
  // The selected id is kept, so that the same connection stays selected when the writer changes the order.
  if (selected && selected.id !== selectedId) setSelectedId(selected.id);
  // Choosing a connection also leaves the form for adding one, and ends the special treatment of a
  // new one.
  const select = (id: string) => {
    setSelectedId(id);
    setAdding(false);
    setNewId(null);
  };
  const openNewConnection = (id: string) => {
    select(id);
    // Has to follow `select`, which clears the new id.
    setNewId(id);
  };
  if (isModelLoading) {
    return (
      <Box sx={{ m: 'auto' }}>
        <CircularProgress />
      </Box>
    );
  }
  return (
    <Box sx={{ display: 'flex', flexDirection: { xs: 'column', md: 'row' }, minHeight: 0, flexGrow: 1 }}>
      <ConnectionList
        providers={providers}
        selectedId={isAdding ? undefined : selected?.id}
        onSelect={select}
        onAdd={() => setAdding(true)}
      />
      <Box sx={{ flex: 1, minWidth: 0, overflow: 'auto', p: 3 }}>
        {modelError && (
          <Alert severity="error" sx={{ mb: 2 }}>
            {translate('ai.providers.dialog.errors.loadConnections')}
          </Alert>
        )}
        {isAdding ? (
          <AddProvider providers={providers} onAdded={openNewConnection} onBack={() => setAdding(false)} />
        ) : selected ? (
          <ConnectionEditor
            key={selected.id}
            connection={selected}
            isNew={selected.id === newId}
            providers={providers}
            save={save}
            filter={filter}
            onFilter={setFilter}
          />
        ) : (
          <EmptyState onAdd={() => setAdding(true)} />
        )}
      </Box>
    </Box>
  );
}
