/** Matches the id of an option, which is random. */
const OPTION_ID = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/;

/**
 * The value of an input without options that the writer has deleted since they were chosen. Otherwise their ids would
 * count as typed text.
 */
export function withoutDeletedOptions(value: unknown, options: readonly { id?: unknown }[]): unknown {
  const isDeleted = (chosen: unknown) =>
    typeof chosen === 'string' && OPTION_ID.test(chosen) && !options.some((option) => option?.id === chosen);
  if (Array.isArray(value)) return value.filter((chosen) => !isDeleted(chosen));
  return isDeleted(value) ? null : value;
}
