/** The date of what is made now. The newest of its kind has the latest date, also after the clock was set back. */
export function dateAfter(newest: { createdAt: string | null } | undefined): string {
  const now = new Date().toISOString();
  return newest?.createdAt && newest.createdAt > now ? newest.createdAt : now;
}

/** The date of a change. Pages show what has the latest date, so it is later than the last, whatever the clock says. */
export function dateOfChange({ updatedAt }: { updatedAt: string }): string {
  return new Date(Math.max(Date.now(), Date.parse(updatedAt) + 1)).toISOString();
}
