/*
 * Shows the connections as a sortable list with a button to add another. ConnectionList gives the
 * array and the reorder function of the shared providers object to SortableList, and renders a row
 * for each connection with its current status. The rows keep no state: selection comes from the
 * parent and clicks go back to it. The status chip and its style are exported, because other views
 * of connections use them, too.
 */
import Add from '@mui/icons-material/Add';
import { Box, Button, Chip, ListItemButton, Typography } from '@mui/material';
import { providerDefinitions } from '#shared/models/providers';
import type { ProviderConnection } from '#shared/records/models';
import { useTexts } from '../../i18n/use-texts';
import { Tooltip } from '../../kit/look/Tooltip';
import { DragHandle } from '../../kit/sorting/DragHandle';
import { SortableList } from '../../kit/sorting/SortableList';
import { providerStatusChips, providerStatusLabel, type ShownStatus } from './connection-labels';
import { ProviderBadge } from './ProviderBadge';
import type { Connections } from './use-connections';

interface ConnectionListProps {
  providers: Connections;
  /**
   * Without an id no row is marked as selected.
   */
  selectedId?: string;
  onSelect: (id: string) => void;
  /**
   * Leads to the choice of a service in the parent. The list itself creates nothing.
   */
  onAdd: () => void;
}

/**
 * The class name links the two sides of dragging: SortableList gets it as the handle, and
 * DragHandle carries it in each row. If they differed, the handle would not be recognised.
 */
const handle = 'connection-drag-handle';

/** The list of connections. The first one is the default for requests without a chosen model. */
export function ConnectionList({ providers, selectedId, onSelect, onAdd }: ConnectionListProps) {
  const text = useTexts('ai.providers.dialog');
  // The rows come from the same array that SortableList receives, and their keys are the ids.
  // Positions in the list and on the screen therefore agree, and a row keeps its identity when it
  // moves.
  return (
    <Box sx={column}>
      <Box sx={{ display: 'flex', alignItems: 'center', justifyContent: 'space-between', mb: 1 }}>
        <Typography variant="subtitle1" component="h2">
          {text('sidebar.title_settings_title')}
        </Typography>
        <Tooltip title={text('sidebar.createTooltip_settings_action_command')}>
          <Button size="small" variant="outlined" startIcon={<Add />} onClick={onAdd}>
            {text('actions.add_settings_action_command')}
          </Button>
        </Tooltip>
      </Box>
      <SortableList
        list={providers.connections}
        setList={providers.reorder}
        group="connections"
        handle={handle}
      >
        {providers.connections.map((connection) => (
          <ConnectionRow
            key={connection.id}
            connection={connection}
            status={providers.statusOf(connection)}
            isSelected={connection.id === selectedId}
            onSelect={() => onSelect(connection.id)}
          />
        ))}
      </SortableList>
    </Box>
  );
}

const column = {
  flexShrink: 0,
  width: { md: 320 },
  maxHeight: { xs: '35%', md: 'none' },
  overflow: 'auto',
  p: 2,
  borderRight: { md: 1 },
  borderBottom: { xs: 1, md: 0 },
  // The border widths above reset the border colour, so it is set for the same screen sizes.
  borderColor: { xs: 'divider', md: 'divider' },
} as const;

interface ConnectionRowProps {
  connection: ProviderConnection;
  /**
   * Computed by the parent with statusOf, so it can differ from the status in the stored record,
   * for example during a test.
   */
  status: ShownStatus;
  isSelected: boolean;
  onSelect: () => void;
}

/**
 * The drag handle lies beside the button and not in it, so that dragging and selecting remain
 * separate controls.
 */
function ConnectionRow({ connection, status, isSelected, onSelect }: ConnectionRowProps) {
  const translate = useTexts();
  const { providerKey, enabled } = connection;
  // A connection without a name appears under that of its service. The drag handle uses the same
  // text as its label.
  const name = connection.name || providerDefinitions[providerKey].displayName;
  // The carried row gets a solid background, so that rows beneath do not show through. A minWidth
  // of 0 lets long names be cut off instead of widening the row. aria-current is left out for
  // unselected rows, where false would be written as an attribute.
  return (
    <Box
      sx={{
        display: 'flex',
        alignItems: 'center',
        '&.carried-item': { backgroundColor: 'background.paper' },
      }}
    >
      <DragHandle className={handle} label={name} />
      <ListItemButton
        selected={isSelected}
        aria-current={isSelected || undefined}
        onClick={onSelect}
        sx={{ gap: 1.5, px: 1, borderRadius: 1, minWidth: 0 }}
      >
        <ProviderBadge providerKey={providerKey} />
        <Box sx={{ minWidth: 0 }}>
          <Typography variant="body2" noWrap sx={{ fontWeight: 500 }}>
            {name}
          </Typography>
          <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 0.5, mt: 0.5 }}>
            <StatusChip status={status} />
            {enabled && (
              <Chip
                size="small"
                variant="outlined"
                label={translate('ai.providers.dialog.connection.enabledBadge')}
              />
            )}
          </Box>
        </Box>
      </ListItemButton>
    </Box>
  );
}

/** Neutral text in a coloured outline. Coloured text would be too pale to read. */
export const readableChipSx = { '& .MuiChip-label': { color: 'text.primary' } } as const;

/**
 * Colour and label both depend on the status, so a new status needs an entry for each. The text
 * carries the meaning, the colour just supports it.
 */
export function StatusChip({ status }: { status: ShownStatus }) {
  const translate = useTexts();
  return (
    <Chip
      size="small"
      variant="outlined"
      color={providerStatusChips[status]}
      label={providerStatusLabel(translate, status)}
      sx={readableChipSx}
    />
  );
}
