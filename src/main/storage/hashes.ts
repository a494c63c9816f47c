import { createHash } from 'node:crypto';

/** A hash by which a changed text is recognized. */
export function hashText(text: string | Buffer): string {
  return createHash('sha256').update(text).digest('hex');
}
