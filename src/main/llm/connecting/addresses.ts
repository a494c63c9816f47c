/** Names of the settings that hold an address. */
export const ADDRESSES = ['endpoint', 'baseUrl', 'url'];

/** The protocol of a server: a WebSocket, or single HTTP requests. */
type Transport = 'ws' | 'http';

const SCHEMES: Record<Transport, Record<string, string>> = {
  ws: { 'http:': 'ws:', 'https:': 'wss:', 'wss:': 'wss:' },
  http: { 'wss:': 'https:', 'https:': 'https:' },
};

/** Converts the address of a local server to the URL for a transport. Throws when the text is no address. */
export function normalizeEndpoint(text: string, transport: Transport): string {
  const address = new URL(/^[a-z][a-z\d+.-]*:\/\//i.test(text) ? text : `ws://${text}`);
  // The URL is put together by hand: assigning `protocol` cannot change between standard and other schemes.
  const scheme = SCHEMES[transport][address.protocol] ?? `${transport}:`;
  // Writers often copy the address for programs that speak the language of OpenAI, which ends with "/v1".
  const path = /^\/v1\/?$/.test(address.pathname) ? '/' : address.pathname;
  return `${scheme}//${address.host}${path}${address.search}`.replace(/\/$/, '');
}

const NAME_AND_PASSWORD = /^([a-z][a-z\d+.-]*:\/\/)?([^/?#]*)@/i;

/** Separates the name and password from an address, so that the rest can be shown and logged. */
export function splitAddress(text: string): { address: string; credentials?: string } {
  const credentials = NAME_AND_PASSWORD.exec(text)?.[2];
  const address = text.replace(NAME_AND_PASSWORD, '$1');
  return { address, ...(credentials && { credentials: decode(credentials) }) };
}

function decode(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    // A percent sign that encodes nothing belongs to the password.
    return text;
  }
}

/** Normalizes an address, so that two spellings of it compare as equal. */
export function comparableAddress(text: string): string {
  try {
    const { protocol, host, pathname, search } = new URL(text);
    return `${protocol}//${host}${pathname.replace(/\/+$/, '')}${search}`;
  } catch {
    // The writer may have entered no valid address yet.
    return text.replace(/\/+$/, '');
  }
}

/** The host of an address. A password may only be sent to the host for which it was entered. */
export function hostOf(text: string | undefined): string {
  return /^(?:[a-z][a-z\d+.-]*:\/\/)?([^/?#]*)/i.exec(text ?? '')?.[1]?.toLowerCase() ?? '';
}
