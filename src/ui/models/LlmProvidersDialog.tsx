import Close from '@mui/icons-material/Close';
import { Alert, Box, CircularProgress, Dialog, DialogTitle, IconButton } from '@mui/material';
import { useEffect, useState } from 'react';
import { useNotify, useTranslate } from 'react-admin';
import { useSavingRegister } from '../kit/saving/SavingStatusProvider';
import { AddProvider } from './connections/AddProvider';
import { ConnectionEditor } from './connections/ConnectionEditor';
import { ConnectionList } from './connections/ConnectionList';
import { EmptyState } from './connections/EmptyState';
import { noFilter } from './connections/model-rows';
import { testNewConnections, useConnections } from './connections/use-connections';

interface LlmProvidersDialogProps {
  open: boolean;
  onClose: () => void;
}

/** The settings for connections to AI services, and for the models that the writer can choose. */
export function LlmProvidersDialog({ open, onClose }: LlmProvidersDialogProps) {
  const translate = useTranslate();
  const notify = useNotify();
  const { ensureSaved } = useSavingRegister();
  const [isClosing, setClosing] = useState(false);
  const title = translate('ai.providers.dialog.title', { context: 'settings_title' });

  const close = async () => {
    if (isClosing) return;
    setClosing(true);
    try {
      await ensureSaved();
      onClose();
      void testNewConnections();
    } catch (error) {
      console.error('Failed to save AI connection changes before closing', error);
      notify('ai.providers.dialog.notifications.saveError', { type: 'error' });
    }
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
      <Box sx={{ display: 'flex', alignItems: 'center', pr: 2, borderBottom: 1, borderColor: 'divider' }}>
        <DialogTitle sx={{ flexGrow: 1 }}>{title}</DialogTitle>
        <IconButton
          aria-label={translate('ai.providers.dialog.closeAria', { context: 'action_command' })}
          disabled={isClosing}
          onClick={close}
        >
          <Close />
        </IconButton>
      </Box>
      <Connections />
    </Dialog>
  );
}

function Connections() {
  const translate = useTranslate();
  const all = useConnections();
  const { connections, isModelLoading, modelError, refreshModels } = all;
  const [selectedId, setSelectedId] = useState<string | null>(null);
  const [isAdding, setAdding] = useState(false);
  const [newId, setNewId] = useState<string | null>(null);
  const [filter, setFilter] = useState(noFilter);
  useEffect(() => void refreshModels(), [refreshModels]);

  const selected = connections.find(({ id }) => id === selectedId) ?? connections[0];
  // The selected id is kept, so that the same connection stays selected when the writer changes the order.
  if (selected && selected.id !== selectedId) setSelectedId(selected.id);
  const select = (id: string) => {
    setSelectedId(id);
    setAdding(false);
    setNewId(null);
  };
  const begin = (id: string) => {
    select(id);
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
        all={all}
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
          <AddProvider all={all} onAdded={begin} onBack={() => setAdding(false)} />
        ) : selected ? (
          <ConnectionEditor
            key={selected.id}
            connection={selected}
            isNew={selected.id === newId}
            all={all}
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
