/** The date of what is made now. The newest of its kind has the latest date, also after the clock was set back. */
export function dateAfter(newest: { createdAt: string | null } | undefined): string {
  const now = new Date().toISOString();
  return newest?.createdAt && newest.createdAt > now ? newest.createdAt : now;
}
