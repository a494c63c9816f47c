/** "38.1" or "38,1", as the writer's language has it. */
export const oneDecimal = (value: number, locale: string) =>
  value.toLocaleString(locale, { minimumFractionDigits: 1, maximumFractionDigits: 1 });
