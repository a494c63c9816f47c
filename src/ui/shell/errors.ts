/** Anything can be thrown; this is it as an error. */
export function toError(reason: unknown): Error {
  if (reason instanceof Error) return reason;
  if (typeof reason === 'string') return new Error(reason);
  try {
    return new Error(JSON.stringify(reason) ?? String(reason));
  } catch {
    return new Error(String(reason));
  }
}

/** What the writer is told: the program's own sentence, without the line that carried it. */
export function messageOf(reason: unknown): string {
  return toError(reason).message.replace(/^Error invoking remote method '[^']*': (?:\w*Error: )?/, '');
}
