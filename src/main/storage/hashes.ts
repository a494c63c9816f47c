import { createHash } from 'node:crypto';

/** Tells whether a text is still the one that something was made from. */
export function hashText(text: string | Buffer): string {
  return createHash('sha256').update(text).digest('hex');
}
