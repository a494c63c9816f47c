/** The date for a new record. It is never earlier than that of the newest one, even if the clock was set back. */
export function dateAfter(newest: { createdAt: string | null } | undefined): string {
  const now = new Date().toISOString();
  return newest?.createdAt && newest.createdAt > now ? newest.createdAt : now;
}

/** The date for a change, always later than the last one, since pages show the version with the latest date. */
export function dateOfChange({ updatedAt }: { updatedAt: string }): string {
  return new Date(Math.max(Date.now(), Date.parse(updatedAt) + 1)).toISOString();
}
