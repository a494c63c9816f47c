/*
 * Lists the models of one connection, with filters, a checkbox and an action for each. Rows are
 * built anew in each render from the connection and the shared providers object, then filtered for
 * display. Switching, forgetting and configuring go back through providers, so the rows change
 * when that data does. The filter belongs to the parent, while the open traits editor and the
 * pending state of a row are local. Notices about missing models count the unfiltered rows, so a
 * search does not hide them.
 */
import Delete from '@mui/icons-material/DeleteOutline';
import Tune from '@mui/icons-material/Tune';
import {
  Alert,
  Box,
  Checkbox,
  Chip,
  IconButton,
  List,
  ListItem,
  TextField,
  ToggleButton,
  Typography,
} from '@mui/material';
import { useState } from 'react';
import { useLocaleState } from 'react-admin';
import type { ProviderConnection } from '#shared/records/models';
import { useTexts } from '../../i18n/use-texts';
import { focusAfterDeletion } from '../../kit/keys/focus-after-deletion';
import { Tooltip } from '../../kit/look/Tooltip';
import { readableChipSx } from './ConnectionList';
import { formatTimestamp, reasoningCapabilityChipLabel } from './connection-labels';
import { ModelTraitsEditor } from './ModelTraitsEditor';
import {
  buildProviderModelRows,
  filterProviderModels,
  type ModelFilter,
  type ProviderModelRow,
} from './model-rows';
import type { Connections } from './use-connections';

interface ConnectionModelsProps {
  connection: ProviderConnection;
  providers: Connections;
  /** Whether the list may be out of date, because the connection has changed or does not work. */
  isOutdated: boolean;
  /**
   * Kept outside this component, so it can outlast the view of a single connection.
   */
  filter: ModelFilter;
  onFilter: (filter: ModelFilter) => void;
}

/** The models of a connection. The writer selects those that menus offer. */
export function ConnectionModels({
  connection,
  providers,
  isOutdated,
  filter,
  onFilter,
}: ConnectionModelsProps) {
  const text = useTexts('ai.providers.dialog.models');
  const [locale] = useLocaleState();
  // Stores the id and not the row, so the open editor gets the newest row after each change.
  const [editedId, setEditedId] = useState<string | null>(null);
  const rows = buildProviderModelRows(connection, providers);
  const shownRows = filterProviderModels(rows, filter);
  // Looks in the unfiltered rows, so the editor stays open when a search hides its model. If the
  // model leaves the list, nothing is found and the editor closes.
  const edited = rows.find(({ modelId }) => modelId === editedId);
  // Undefined without a cache. The heading then says that nothing was fetched, and the notice
  // about missing models is left out.
  const timestamp = formatTimestamp(locale, connection.modelsCache?.fetchedAt);
  // The signs of an outdated list need at least one row, as an empty list has nothing to distrust.
  // An empty result has two texts: one for filters that match nothing, one for a connection
  // without models.
  return (
    <Box component="section" aria-label={text('heading')}>
      <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: 1, mb: 1 }}>
        <Typography variant="subtitle1" component="h3">
          {text('heading')}
        </Typography>
        <Typography variant="caption" color="text.secondary">
          {timestamp ? text('fetchedAt', { timestamp }) : text('notFetched')}
        </Typography>
        {isOutdated && rows.length > 0 && (
          <Chip
            size="small"
            variant="outlined"
            color="warning"
            label={text('outdated')}
            sx={readableChipSx}
          />
        )}
      </Box>
      {isOutdated && rows.length > 0 && (
        <Alert severity="info" role="status">
          {text('refreshNotice')}
        </Alert>
      )}
      {timestamp && <MissingNotice rows={rows} />}
      {rows.length > 0 && <Filter {...{ filter, onFilter }} shown={shownRows.length} total={rows.length} />}
      {shownRows.length === 0 ? (
        <Typography variant="body2" color="text.secondary" sx={{ py: 2 }}>
          {text(rows.length > 0 ? 'filteredEmptyState' : 'emptyState')}
        </Typography>
      ) : (
        <List dense disablePadding sx={{ maxHeight: 420, overflow: 'auto' }}>
          {shownRows.map((row) => (
            <ModelRow
              key={row.modelId}
              row={row}
              onSwitch={(enabled) => providers.switchModel(connection.id, row.modelId, enabled)}
              onForget={() => providers.forgetModel(connection.id, row.modelId)}
              onConfigure={() => setEditedId(row.modelId)}
            />
          ))}
        </List>
      )}
      {edited && (
        <ModelTraitsEditor
          connectionId={connection.id}
          row={edited}
          providers={providers}
          onClose={() => setEditedId(null)}
        />
      )}
    </Box>
  );
}

/**
 * Tells the writer about listed models that the server no longer has. Models that are still
 * selected matter more, so they decide the severity and the count.
 */
function MissingNotice({ rows }: { rows: ProviderModelRow[] }) {
  const text = useTexts('ai.providers.dialog.models');
  const missingRows = rows.filter(({ isMissing }) => isMissing);
  // With three missing models of which one is enabled, the warning counts 1. With none enabled,
  // the milder notice counts all 3.
  const enabled = missingRows.filter(({ isEnabled }) => isEnabled).length;
  if (missingRows.length === 0) return null;
  return enabled > 0 ? (
    <Alert severity="warning" role="status">
      {text('missingEnabledNotice', { smart_count: enabled })}
    </Alert>
  ) : (
    <Alert severity="info" role="status">
      {text('missingNotice', { smart_count: missingRows.length })}
    </Alert>
  );
}

interface FilterProps extends Pick<ConnectionModelsProps, 'filter' | 'onFilter'> {
  /**
   * The number of rows after filtering, against the total below. The two are equal while no filter
   * applies.
   */
  shown: number;
  total: number;
}

/**
 * Holds no state: each change passes a whole new filter up, with the other criteria copied. The
 * names 'reasoning' and 'tools' form both the property, such as toolsOnly, and the translation
 * key, such as toolsFilter, so they have to match both.
 */
function Filter({ filter, onFilter, shown, total }: FilterProps) {
  const text = useTexts('ai.providers.dialog.models');
  return (
    <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: 1, my: 1.5 }}>
      <TextField
        size="small"
        value={filter.searchText}
        onChange={({ target }) => onFilter({ ...filter, searchText: target.value })}
        placeholder={text('searchPlaceholder_action_behavior')}
        slotProps={{ htmlInput: { 'aria-label': text('searchLabel_action_command') } }}
        sx={{ flex: '1 1 200px' }}
      />
      {(['reasoning', 'tools'] as const).map((name) => (
        <ToggleButton
          key={name}
          size="small"
          value={name}
          selected={filter[`${name}Only`]}
          onChange={() => onFilter({ ...filter, [`${name}Only`]: !filter[`${name}Only`] })}
        >
          {text(`${name}Filter`)}
        </ToggleButton>
      ))}
      <Typography variant="caption" color="text.secondary" role="status">
        {text('showingCount', { shown, total })}
      </Typography>
    </Box>
  );
}

interface ModelRowProps {
  row: ProviderModelRow;
  /**
   * The promise has to last until the change is done, because the row ignores clicks until then.
   */
  onSwitch: (enabled: boolean) => Promise<void>;
  onForget: () => Promise<void>;
  /**
   * Returns nothing to wait for, as it just opens the editor.
   */
  onConfigure: () => void;
}

/**
 * A missing model can be removed, an available one can be configured, so a row shows one of the
 * two buttons. The id appears below the name if the two differ.
 */
function ModelRow({ row, onSwitch, onForget, onConfigure }: ModelRowProps) {
  const text = useTexts('ai.providers.dialog.models');
  const translate = useTexts();
  const { modelId, displayName, isMissing, isEnabled } = row;
  // Belongs to one row, so the others remain usable while this one waits.
  const [isPending, setPending] = useState(false);
  /** Ignores further clicks until the action is done. Disabled, the control would lose the focus. */
  const ignoreWhilePending = (act: () => Promise<void>) => async () => {
    // An ignored click leaves no trace, because the checkbox is controlled and keeps showing
    // isEnabled.
    if (isPending) return;
    setPending(true);
    await act();
    setPending(false);
  };
  // Shares the pending state with the checkbox, so a model cannot be switched and removed at the
  // same time from its row.
  const forget = ignoreWhilePending(onForget);
  const configure = translate('ai.providers.dialog.modelTraits.actions.configure');
  const removeLabel = text('removeMissingAction_action_command');
  return (
    <ListItem disableGutters sx={{ gap: 1, borderBottom: 1, borderColor: 'divider' }}>
      <Checkbox
        checked={isEnabled}
        onChange={ignoreWhilePending(() => onSwitch(!isEnabled))}
        slotProps={{
          input: { 'aria-label': text('selectionLabel', { model: displayName }), 'aria-busy': isPending },
        }}
      />
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Typography variant="body2">{displayName}</Typography>
        {isMissing && (
          <Typography variant="caption" component="div" color="warning.main">
            {text('missingBadge')}
          </Typography>
        )}
        {modelId !== displayName && <Detail text={modelId} />}
        <ContextLengths {...row} />
      </Box>
      <ModelChips row={row} />
      {isMissing ? (
        <Tooltip title={removeLabel}>
          <IconButton
            size="small"
            onClick={({ currentTarget }) => {
              // Has to come before forget, while the button and its row are still in the page.
              // Afterwards there may be no element left from which to find the next focus.
              focusAfterDeletion(currentTarget);
              forget();
            }}
          >
            <Delete fontSize="small" />
          </IconButton>
        </Tooltip>
      ) : (
        <Tooltip title={configure}>
          <IconButton size="small" onClick={onConfigure}>
            <Tune fontSize="small" />
          </IconButton>
        </Tooltip>
      )}
    </ListItem>
  );
}

/**
 * Long ids often have no spaces, so they may break at any character instead of widening the list.
 */
const Detail = ({ text }: { text: string }) => (
  <Typography variant="caption" component="div" color="text.secondary" sx={{ overflowWrap: 'anywhere' }}>
    {text}
  </Typography>
);

/**
 * Either length may be unknown. Known ones are joined by a dot in the fixed order of the object
 * below, runtime before maximum.
 */
function ContextLengths({ runtimeContextLength, maxContextLength }: ProviderModelRow) {
  const text = useTexts('ai.providers.dialog.models');
  const [locale] = useLocaleState();
  // The property names double as translation keys.
  const lengths = { contextLengthRuntime: runtimeContextLength, contextLengthMax: maxContextLength };
  // Just undefined is skipped, a length of 0 would be shown. A runtime length of 8192 without a
  // maximum gives one text, with '8,192' as formatted count in English. smart_count stays a plain
  // number, since it chooses the plural form.
  const knownLengths = Object.entries(lengths).flatMap(([name, count]) =>
    count === undefined
      ? []
      : text(name, { smart_count: count, formattedCount: new Intl.NumberFormat(locale).format(count) }),
  );
  // Without known lengths the result is false, for which React renders nothing.
  return knownLengths.length > 0 && <Detail text={knownLengths.join(' • ')} />;
}

/**
 * Capabilities may be absent altogether. The optional access then yields undefined, and the chips
 * that depend on them are left out.
 */
function ModelChips({ row: { capabilities, hasOverride } }: { row: ProviderModelRow }) {
  const text = useTexts('ai.providers.dialog.models');
  const translate = useTexts();
  // Conditions that fail leave false or undefined in the array, and the filter keeps just the
  // strings. With tools but no vision and no override, the tools chip remains, plus one for
  // reasoning if that has a label. The labels also serve as React keys, so they have to differ
  // from each other.
  const labels = [
    capabilities?.tools && text('capabilities.tools'),
    capabilities?.vision && text('capabilities.vision'),
    reasoningCapabilityChipLabel(translate, capabilities?.reasoning),
    hasOverride && text('overrideBadge'),
  ].filter((label) => typeof label === 'string');
  return (
    <Box sx={{ display: 'flex', flexWrap: 'wrap', justifyContent: 'flex-end', gap: 0.5, maxWidth: '45%' }}>
      {labels.map((label) => (
        <Chip key={label} size="small" variant="outlined" label={label} />
      ))}
    </Box>
  );
}
