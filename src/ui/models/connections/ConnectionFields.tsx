/*
 * Shows the name of a connection and the fields that its service defines. ConnectionFields filters
 * out hidden fields and lets Field choose between a text input and a select. Changes travel up as
 * functions that take the current form and return a new one. Values other than the name also call
 * onSetting, which the parent uses to forget an old failure. The form keeps an untouched key apart
 * from a removed one: the first is undefined, the second an empty string.
 */
import Clear from '@mui/icons-material/Clear';
import { Box, IconButton, InputAdornment, TextField } from '@mui/material';
import { useRef } from 'react';
import type { ProviderConnection } from '#shared/records/models';
import { useTexts } from '../../i18n/use-texts';
import { LabeledField } from '../../kit/fields/LabeledField';
import { useTextWithDefault } from '../../kit/fields/text-with-default';
import { Tooltip } from '../../kit/look/Tooltip';
import { choosesModel, type ProviderConnectionField, providerConnectionFields } from './connection-fields';
import { type ConnectionForm, splitHost } from './connection-form';
import { formatModelOptionLabel } from './connection-labels';

interface ConnectionFieldsProps {
  connection: ProviderConnection;
  isNew: boolean;
  form: ConnectionForm;
  /**
   * Takes a function and not a finished form, so two changes before the next render build on each
   * other. Leaving a field can cause this, as the text and the split address may both change.
   */
  onChange: (change: (form: ConnectionForm) => ConnectionForm) => void;
  /** Called after a change of any field except the name. */
  onSetting: () => void;
}

export function ConnectionFields({ connection, isNew, form, onChange, onSetting }: ConnectionFieldsProps) {
  const translate = useTexts();
  // Merges into the current values, so fields that are not mentioned keep theirs.
  const setValues = (values: ConnectionForm['values']) => {
    onChange((current) => ({ ...current, values: { ...current.values, ...values } }));
    onSetting();
  };
  // Bypasses setValues on purpose of the contract above: renaming does not affect whether the
  // server works, so a shown failure stays.
  const name = useTextWithDefault(form.name, (name) => onChange((current) => ({ ...current, name })));
  return (
    <Box sx={fields}>
      <LabeledField
        source="connection-name"
        staticLabel={translate('ai.providers.dialog.fields.connectionName')}
        sx={wide}
      >
        <TextField {...name} id="connection-name" size="small" autoFocus={isNew} />
      </LabeledField>
      {providerConnectionFields[connection.providerKey]
        .filter(({ hidden }) => !hidden)
        .map((field) => (
          <LabeledField
            key={field.key}
            source={`connection-${field.key}`}
            staticLabel={translate(field.label) + (field.required ? ' *' : '')}
            helperDescription={field.helperText && translate(field.helperText)}
            sx={field.key === 'host' || field.key === 'port' ? undefined : wide}
          >
            <Field
              field={field}
              connection={connection}
              value={form.values[field.key]}
              onChange={(value) => setValues({ [field.key]: value })}
              onLeave={() => {
                // The writer may have pasted an address with a port.
                const { host, port } = splitHost(form.values.host ?? '');
                // Splitting waits until the writer leaves the field, so a port can be typed to its
                // end first. 'box:1234' then becomes host 'box' and port '1234' in one change.
                // Without a port in the text, the port field keeps its value.
                if (field.key === 'host' && port) setValues({ host, port });
              }}
            />
          </LabeledField>
        ))}
    </Box>
  );
}

/**
 * On wider screens host and port share a row at a ratio of two to one. On the smallest, the grid
 * has one column.
 */
const fields = {
  display: 'grid',
  gap: 2,
  alignItems: 'end',
  gridTemplateColumns: { xs: '1fr', sm: '2fr 1fr' },
} as const;
/**
 * Spans from the first grid line to the last, for the name and the fields other than host and
 * port.
 */
const wide = { gridColumn: '1 / -1' };

interface FieldProps {
  field: ProviderConnectionField;
  connection: ProviderConnection;
  /**
   * Undefined means that the form holds no value for the field, which differs from an empty string
   * for a password.
   */
  value: string | undefined;
  onChange: (value: string) => void;
  onLeave: () => void;
}

/**
 * Text and Choice call different hooks, so they are separate components and the decision is made
 * between them.
 */
function Field(props: FieldProps) {
  if (props.field.type === 'select') return <Choice {...props} />;
  return <Text {...props} />;
}

function Text({ field, connection, value, onChange, onLeave }: FieldProps) {
  const translate = useTexts();
  const text = useTextWithDefault(value ?? '', onChange);
  // A key exists, but the form does not contain it. The field is then empty with dots as
  // placeholder and a button to remove the key. Typing or removing sets the value, which ends this
  // state.
  const isStored = field.type === 'password' && connection.hasApiKey && value === undefined;
  const input = useRef<HTMLInputElement>(null);
  const removeKey = () => {
    // The pressed button disappears. The writer may type another key now.
    input.current?.focus();
    // An empty string marks the key as removed. Undefined would mean that the stored one is
    // untouched, and the dots would stay.
    onChange('');
  };
  // The onBlur below replaces the one from the spread properties, so it has to call that one
  // itself. It does so before onLeave.
  return (
    <TextField
      {...text}
      onBlur={() => {
        text.onBlur();
        onLeave();
      }}
      inputRef={input}
      id={`connection-${field.key}`}
      size="small"
      type={field.type}
      autoComplete={field.type === 'password' ? 'new-password' : 'off'}
      placeholder={isStored ? '••••••••••••' : field.hint ? translate(field.hint) : field.placeholder}
      slotProps={{
        htmlInput: { 'aria-required': field.required },
        input: { endAdornment: isStored && <RemoveKey onClick={removeKey} /> },
      }}
    />
  );
}

/**
 * Sits inside the input and is rendered just while a stored key is untouched.
 */
function RemoveKey({ onClick }: { onClick: () => void }) {
  const text = useTexts()('ai.providers.form.removeKey');
  return (
    <InputAdornment position="end">
      <Tooltip title={text}>
        <IconButton size="small" onClick={onClick}>
          <Clear fontSize="small" />
        </IconButton>
      </Tooltip>
    </InputAdornment>
  );
}

/**
 * A missing value becomes '', which selects the option for no default model if the list has one.
 */
function Choice({ field, connection, value = '', onChange }: FieldProps) {
  const translate = useTexts();
  // Model fields take their options from the cached list, others from their definition with
  // translated labels. The select is disabled when nothing results, for example for a required
  // model without a cache and without a chosen value.
  const options = choosesModel(field)
    ? modelSelectOptions(translate, field, connection, value)
    : (field.options ?? []).map((option) => ({ ...option, label: translate(option.label) }));
  return (
    <TextField
      select
      id={`connection-${field.key}`}
      size="small"
      value={value}
      disabled={options.length === 0}
      onChange={({ target }) => onChange(target.value)}
      slotProps={{ select: { native: true }, htmlInput: { 'aria-label': translate(field.label) } }}
    >
      {options.map((option) => (
        <option key={option.value} value={option.value}>
          {option.label}
        </option>
      ))}
    </TextField>
  );
}

/** The models of the server. A chosen model that the server no longer has is listed first. */
function modelSelectOptions(
  translate: (key: string, values?: object) => string,
  { required }: ProviderConnectionField,
  { modelsCache }: ProviderConnection,
  value: string,
) {
  // Before the first fetch there is no cache, and the list of models is empty.
  const models = (modelsCache?.chat ?? []).map((model) => ({
    value: model.id,
    label: formatModelOptionLabel(model),
  }));
  const modelId = value.trim();
  // An empty choice does not count as missing. With 'a' chosen, 'b' and 'c' on the server and an
  // optional field, the options are no default, 'a' with the missing label, 'b', 'c'.
  const isMissing = modelId && !models.some((model) => model.value === modelId);
  const missingLabel = translate('ai.providers.dialog.models.missingOptionLabel', { modelId });
  return [
    ...(required ? [] : [{ value: '', label: translate('ai.providers.dialog.models.noDefault') }]),
    ...(isMissing ? [{ value: modelId, label: missingLabel }] : []),
    ...models,
  ];
}
