/*
 * Edits one connection and saves the changes after a short delay. The stored record becomes a
 * form, the fields and switches change that form, and useAutosave sends the difference as a patch.
 * Testing, removing and failure messages go through the shared providers object, while the form
 * stays local to the editor. A test first checks the form as edited and hands over flush, so that
 * unsaved changes can be stored before the server is contacted. The header shows the stored
 * record, the fields show the edited form.
 */
import { Alert, Box, Button, FormControlLabel, Stack, Switch, Typography } from '@mui/material';
import { useEffect, useMemo } from 'react';
import { useLocaleState, useNotify } from 'react-admin';
import { llmProviders } from '#shared/channels/models';
import { providerDefinitions } from '#shared/models/providers';
import type { ProviderConnection } from '#shared/records/models';
import { isSameValue } from '#shared/same-value';
import { useTexts } from '../../i18n/use-texts';
import { bridge } from '../../kit/bridge';
import { ignoreSecondClick } from '../../kit/keys/clicks';
import { useWebLink } from '../../kit/link';
import { Tooltip } from '../../kit/look/Tooltip';
import { useAutosave } from '../../kit/saving/autosave';
import { requestOf } from '../../kit/saving/unsent-requests';
import { ConnectionFields } from './ConnectionFields';
import { StatusChip } from './ConnectionList';
import { ConnectionModels } from './ConnectionModels';
import {
  type ConnectionForm,
  connectionToForm,
  formToPatch,
  hasValidAddress,
  mayChangeServer,
  missingFields,
} from './connection-form';
import { formatTimestamp, providerSummary } from './connection-labels';
import type { ModelFilter } from './model-rows';
import type { Connections } from './use-connections';

interface ConnectionEditorProps {
  connection: ProviderConnection;
  /** Whether the writer has just added the connection. The first field gets the focus then. */
  isNew: boolean;
  providers: Connections;
  /** Receives a function that saves the connection. */
  save: { current?: () => Promise<unknown> };
  filter: ModelFilter;
  onFilter: (filter: ModelFilter) => void;
}

/** The settings of one connection, which are saved automatically, and the list of its models. */
export function ConnectionEditor({
  connection,
  isNew,
  providers,
  save,
  filter,
  onFilter,
}: ConnectionEditorProps) {
  const { id } = connection;
  const translate = useTexts();
  const text = useTexts('ai.providers.dialog');
  const notify = useNotify();
  // Rebuilt when the connection object changes, not on each keystroke, so autosave compares edits
  // with a steady object.
  const stored = useMemo(() => connectionToForm(connection), [connection]);
  // The status key contains the id, which keeps the saving status of one connection apart from
  // that of another.
  const form = useAutosave({
    statusKey: `llm-provider-${id}`,
    stored,
    isSame: isSameValue,
    delay: 400,
    // The patch is computed from the stored connection and the edited form, so this function needs
    // the connection of the current render.
    save: (edited) => bridge.llmProviders.update(id, formToPatch(connection, edited)),
    // Describes the same update as save does. A change to the arguments of one has to be made in
    // the other, too, or the two would store different things.
    asRequest: (edited) => requestOf(llmProviders.update, id, formToPatch(connection, edited)),
    onFailure: (message) => notify(`${text('notifications.saveError')} ${message}`, { type: 'error' }),
  });

  const { flush } = form;
  // Hands flush to the parent through the shared object. This happens in an effect, so the parent
  // gets a function from a finished render, and it is replaced whenever flush changes.
  useEffect(() => {
    save.current = flush;
  }, [save, flush]);

  // Checks the form before asking the server: first for missing fields, then for a valid address.
  // Either problem is shown as a failure of this connection and ends the test early.
  const test = async (edited: ConnectionForm) => {
    // The labels are translated here and joined by commas, so two missing fields give one message
    // that names both.
    const missing = missingFields(connection, edited).map(({ label }) => translate(label));
    if (missing.length > 0) {
      const failure = `${text('errors.missingFields')} ${missing.join(', ')}`;
      return providers.showFailure(id, failure, text('notifications.testMissingFields_action_instruction'));
    }
    if (!hasValidAddress(connection, edited)) return providers.showFailure(id, text('errors.address'));
    // Passes flush along instead of awaiting it here, which leaves the order of saving and testing
    // to providers.test.
    await providers.test(id, flush);
  };
  /** Switches the connection on and tests it, so that the writer sees at once whether it works. */
  const switchOn = (edited: ConnectionForm) => {
    // form.value still belongs to the current render after form.change, so the new form is passed
    // to test directly.
    const enabled = { ...edited, enabled: true };
    form.change(enabled);
    return test(enabled);
  };
  const remove = async () => {
    // The next connection is shown at once, with its own button under the pointer.
    ignoreSecondClick();
    // Edits that still wait for the delay are dropped before the removal. Otherwise a late save
    // could address a connection that is gone.
    form.discard();
    await providers.remove(id);
  };
  const failure = providers.failureOf(id);
  // The last test succeeded, but the connection is switched off. The switch is read from the form
  // and not from the stored record, so the hint disappears at once when the writer switches on,
  // before anything is saved.
  const isIdle = providers.statusOf(connection) === 'connected' && !form.value.enabled;
  // The model list counts as outdated if it was never fetched, if the edits may lead to another
  // server, or if the connection is in error. One of these is enough.
  return (
    <Stack sx={{ gap: 3 }}>
      <Header
        connection={connection}
        providers={providers}
        onTest={() => test(form.value)}
        onDelete={remove}
      />
      {failure && (
        <Alert
          severity="error"
          closeText={translate('ra.action.close')}
          onClose={() => providers.dismissFailure(id)}
        >
          {failure}
        </Alert>
      )}
      {isIdle && (
        <Alert
          severity="info"
          role="status"
          action={
            <Button color="inherit" size="small" onClick={() => switchOn(form.value)}>
              {text('fields.enableConnection_action_instruction')}
            </Button>
          }
        >
          {text('connection.switchedOff')}
        </Alert>
      )}
      <ConnectionFields
        connection={connection}
        isNew={isNew}
        form={form.value}
        onChange={form.change}
        onSetting={() => providers.forgetFailure(id)}
      />
      <Switches form={form.value} onChange={form.change} onSwitchOn={switchOn} />
      <ConnectionModels
        connection={connection}
        providers={providers}
        isOutdated={
          !connection.modelsCache ||
          mayChangeServer(connection, form.value) ||
          providers.statusOf(connection) === 'error'
        }
        filter={filter}
        onFilter={onFilter}
      />
    </Stack>
  );
}

interface HeaderProps {
  connection: ProviderConnection;
  providers: Connections;
  /**
   * The parent binds the edited form, so a test also covers changes that the header itself does
   * not show.
   */
  onTest: () => void;
  onDelete: () => void;
}

/**
 * Reads the stored connection, so a new name appears in the heading once the record has changed,
 * not while the writer types. An empty name falls back to that of the service.
 */
function Header({ connection, providers, onTest, onDelete }: HeaderProps) {
  const translate = useTexts();
  const [locale] = useLocaleState();
  const { providerKey, name, lastTestedAt } = connection;
  const { displayName, helpUrl } = providerDefinitions[providerKey];
  const status = providers.statusOf(connection);
  // Changes the label and look of the test button and makes its click handler do nothing, since
  // aria-disabled alone does not stop clicks.
  const isTesting = status === 'testing';
  const text = useTexts('ai.providers.dialog');
  // Without a usable time the caption shows a general text instead of the last check.
  const timestamp = formatTimestamp(locale, lastTestedAt);
  return (
    <Box>
      <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: 1, mb: 2 }}>
        <StatusChip status={status} />
        <Typography variant="caption" color="text.secondary">
          {timestamp ? text('connection.lastChecked', { timestamp }) : text('models.emptyState')}
        </Typography>
        <Box sx={{ display: 'flex', gap: 1, ml: 'auto' }}>
          <Tooltip title={text('connection.testTooltip_settings_action_command')}>
            <span>
              <Button
                variant="contained"
                // Disabled, the button would lose the focus of a writer who uses the keyboard.
                aria-disabled={isTesting}
                onClick={() => isTesting || onTest()}
                sx={isTesting ? { opacity: 0.6, cursor: 'default' } : undefined}
              >
                {isTesting ? text('actions.testing_settings') : text('actions.test_settings_action_command')}
              </Button>
            </span>
          </Tooltip>
          <Tooltip
            title={translate('ai.providers.dialog.connection.deleteTooltip', {
              context: 'settings_action_command',
            })}
          >
            <Button variant="outlined" onClick={onDelete}>
              {text('actions.delete_settings_action_command')}
            </Button>
          </Tooltip>
          {helpUrl && <GuideButton address={helpUrl} />}
        </Box>
      </Box>
      <Typography variant="h6" component="h2">
        {name || displayName}
      </Typography>
      <Typography variant="body2" color="text.secondary">
        {providerSummary(translate, providerKey)}
      </Typography>
    </Box>
  );
}

/**
 * Separate from the header, so that the useWebLink hook runs just for services that have a guide.
 */
function GuideButton({ address }: { address: string }) {
  const text = useTexts('ai.providers.dialog.connection');
  // The title is taken out of the link properties. Left in, the browser would show its own tooltip
  // next to the one below.
  const { title: _, ...link } = useWebLink(address);
  return (
    <Tooltip title={text('guideTooltip_settings_action_command')}>
      <Button {...link}>{text('guideButton_settings_title')}</Button>
    </Tooltip>
  );
}

interface SwitchesProps {
  form: ConnectionForm;
  onChange: (form: ConnectionForm) => void;
  onSwitchOn: (form: ConnectionForm) => void;
}

/**
 * Pairs a field of the form with the name in its translation key, which differ for 'enabled'. The
 * literal types from as const let form[field] be read as a boolean.
 */
const switches = [
  { field: 'enabled', name: 'enableConnection' },
  { field: 'enableStreaming', name: 'enableStreaming' },
  { field: 'moderated', name: 'moderated' },
] as const;

function Switches({ form, onChange, onSwitchOn }: SwitchesProps) {
  const text = useTexts('ai.providers.dialog');
  // Switching the connection on takes a path of its own, because that also starts a test.
  // onSwitchOn gets the form with enabled still false and sets it itself. Switching off, and both
  // other switches, just invert their field.
  const toggle = (field: (typeof switches)[number]['field']) =>
    field === 'enabled' && !form.enabled ? onSwitchOn(form) : onChange({ ...form, [field]: !form[field] });
  return (
    <Box>
      {switches.map(({ field, name }) => (
        <FormControlLabel
          key={field}
          control={<Switch checked={form[field]} onChange={() => toggle(field)} />}
          label={text(`fields.${name}_action_instruction`)}
          sx={{ display: 'flex' }}
        />
      ))}
    </Box>
  );
}
