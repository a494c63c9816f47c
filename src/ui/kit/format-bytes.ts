/**
 * Turns a byte count into a short text, in steps of 1024.
 */
const units = ['B', 'KB', 'MB', 'GB'];

export function formatBytes(bytes: number | null | undefined): string {
  if (!bytes) return '0 B';
  // The cap keeps the index inside `units`: 2 ** 41 bytes give step 4, lowered to 3, so 2048 GB.
  const unit = Math.min(Math.floor(Math.log(bytes) / Math.log(1024)), units.length - 1);
  const count = bytes / 1024 ** unit;
  return `${count.toFixed(count >= 10 ? 0 : 1)} ${units[unit]}`;
}
