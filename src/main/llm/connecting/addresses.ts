/** The settings that hold one. */
export const ADDRESSES = ['endpoint', 'baseUrl', 'url'];

/** How a server is spoken to: through a socket that stays open, or request by request. */
type Family = 'ws' | 'http';

const SCHEMES: Record<Family, Record<string, string>> = {
  ws: { 'http:': 'ws:', 'https:': 'wss:', 'wss:': 'wss:' },
  http: { 'wss:': 'https:', 'https:': 'https:' },
};

/** The server's address in one of the two ways. Fails on text that is no address. */
export function normalizeEndpoint(text: string, family: Family): string {
  const address = new URL(/^[a-z][a-z\d+.-]*:\/\//i.test(text) ? text : `ws://${text}`);
  // A scheme that browsers know cannot be exchanged by assignment for one that they do not.
  const scheme = SCHEMES[family][address.protocol] ?? `${family}:`;
  const path = /^\/v1\/?$/.test(address.pathname) ? '/' : address.pathname;
  return `${scheme}//${address.host}${path}${address.search}`.replace(/\/$/, '');
}

const NAME_AND_PASSWORD = /^([a-z][a-z\d+.-]*:\/\/)?([^/?#]*)@/i;

/** An address as it may be shown and logged, and the name and password that stood in it. */
export function splitAddress(text: string): { address: string; credentials?: string } {
  const credentials = NAME_AND_PASSWORD.exec(text)?.[2];
  const address = text.replace(NAME_AND_PASSWORD, '$1');
  return { address, ...(credentials && { credentials: decode(credentials) }) };
}

function decode(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** Two spellings of one address are the same text. */
export function comparableAddress(text: string): string {
  try {
    const { protocol, host, pathname, search } = new URL(text);
    return `${protocol}//${host}${pathname.replace(/\/+$/, '')}${search}`;
  } catch {
    return text.replace(/\/+$/, '');
  }
}

/** The server behind an address; a password is for nobody else. */
export function hostOf(text: string | undefined): string {
  return /^(?:[a-z][a-z\d+.-]*:\/\/)?([^/?#]*)/i.exec(text ?? '')?.[1]?.toLowerCase() ?? '';
}
