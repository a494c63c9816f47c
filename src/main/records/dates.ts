type Dated = { createdAt: string | null };

/** The date for a new record. It is never earlier than those of the given ones, even if the clock was set back. */
export function dateAfter(...records: (Dated | undefined)[]): string {
  return latest(Date.now(), ...records.map((record) => Date.parse(record?.createdAt ?? '')));
}

/** The date for a change, always later than the last one, since pages show the version with the latest date. */
export function dateOfChange({ updatedAt }: { updatedAt: string }): string {
  return latest(Date.now(), Date.parse(updatedAt) + 1);
}

/** A missing or damaged date is not a number, and does not count. */
const latest = (...times: number[]) => new Date(Math.max(...times.map((time) => time || 0))).toISOString();
