import { providerDefinitions } from '#shared/models/providers';
import type { ProviderConnection, ProviderConnectionPatch, ProviderKey } from '#shared/records/models';
import { choosesModel, type ProviderConnectionField, providerConnectionFields } from './connection-fields';

export interface ConnectionForm {
  name: string;
  enabled: boolean;
  enableStreaming: boolean;
  moderated: boolean;
  /** Values by field. The stored key is never sent to the page: undefined leaves it unchanged. */
  values: Record<string, string | undefined>;
}

/** Fields that are stored in the connection itself, not in its settings. */
const connectionFields = ['host', 'port', 'url'] as const;

export function connectionToForm(connection: ProviderConnection): ConnectionForm {
  const { providerKey, name, enabled, enableStreaming, moderated, settings } = connection;
  const known: Record<string, string | null | undefined> = {
    ...providerDefinitions[providerKey].defaultSettings,
    ...settings,
    ...Object.fromEntries(
      connectionFields.flatMap((key) => (connection[key] ? [[key, connection[key]]] : [])),
    ),
  };
  // A new connection has only the default endpoint, without host and port.
  const address = !known.host && !known.port ? splitEndpoint(known.endpoint) : {};
  const shownValue = ({ key, type }: ProviderConnectionField) =>
    type === 'password' ? undefined : ({ ...known, ...address }[key] ?? '');
  return {
    name,
    enabled,
    enableStreaming,
    moderated,
    values: Object.fromEntries(
      providerConnectionFields[providerKey].map((field) => [field.key, shownValue(field)]),
    ),
  };
}

function splitEndpoint(endpoint?: string | null): { host?: string; port?: string } {
  if (!endpoint || !URL.canParse(endpoint)) return {};
  const { protocol, hostname, port } = new URL(endpoint);
  return { host: `${protocol}//${hostname}`, port };
}

export function formToPatch(connection: ProviderConnection, form: ConnectionForm): ProviderConnectionPatch {
  const { values, ...fields } = form;
  const { host, port, url, ...settings } = values;
  const endpoint = endpointOf(connection.providerKey, form) ?? values.endpoint;
  const enteredSettings = Object.entries({ ...settings, endpoint }).filter(
    ([, value]) => value !== undefined,
  );
  return {
    ...fields,
    host,
    port,
    url,
    settings: { ...connection.settings, ...(Object.fromEntries(enteredSettings) as Record<string, string>) },
  };
}

const hasEndpoint = (providerKey: ProviderKey) => providerKey === 'lmstudio' || providerKey === 'ollama';

function endpointOf(providerKey: ProviderKey, { values }: ConnectionForm): string | null {
  if (!hasEndpoint(providerKey)) return null;
  // The form may be saved while the writer is still typing, before the port has moved to its own field.
  const { host, port = values.port ?? '' } = splitHost(values.host ?? '');
  return normalizeProviderEndpoint(providerKey, host, port);
}

/** Builds the URL for a model server from host and port, with the scheme that the provider uses. Null when invalid. */
export function normalizeProviderEndpoint(
  providerKey: ProviderKey,
  host: string,
  port: string,
): string | null {
  const [, scheme = '', rest = ''] = /^(?:([a-z][a-z\d+.-]*):\/\/)?[/:]*(.*)$/i.exec(host.trim()) ?? [];
  const isSecure = /^(https|wss)$/i.test(scheme);
  const protocol = providerKey === 'lmstudio' ? 'ws' : 'http';
  const text = `${protocol}${isSecure ? 's' : ''}://${rest}`;
  if (!rest || !/^\d{1,5}$/.test(port.trim()) || Number(port) > 65535 || !URL.canParse(text)) return null;
  const address = new URL(text);
  address.port = port.trim();
  address.pathname = '';
  address.search = '';
  address.hash = '';
  return address.href;
}

/** Separates the port from a text such as "localhost:1234". */
export function splitHost(text: string): { host: string; port?: string } {
  const [, host, port] =
    /^((?:[a-z][a-z\d+.-]*:\/\/)?(?:\[[^\]]*\]|[^/:]+)):(\d{1,5})\/?$/i.exec(text.trim()) ?? [];
  return host && port ? { host, port } : { host: text.trim() };
}

/** The required fields that are empty. */
export function missingFields(
  connection: ProviderConnection,
  form: ConnectionForm,
): ProviderConnectionField[] {
  return providerConnectionFields[connection.providerKey].filter(({ key, type, required }) => {
    const isStored = type === 'password' && connection.hasApiKey && form.values[key] === undefined;
    return required && !isStored && !form.values[key]?.trim();
  });
}

export const hasValidAddress = ({ providerKey }: ProviderConnection, form: ConnectionForm) =>
  !hasEndpoint(providerKey) || endpointOf(providerKey, form) !== null;

/** Whether the edited settings may lead to another server than the one whose models are listed. */
export function mayChangeServer(connection: ProviderConnection, form: ConnectionForm): boolean {
  const stored = connectionToForm(connection).values;
  return providerConnectionFields[connection.providerKey].some(
    (field) => !choosesModel(field) && stored[field.key] !== form.values[field.key],
  );
}
