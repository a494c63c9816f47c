/** Pages are always a secure context, where the browser makes UUIDs. */
export const generateId = (): string => crypto.randomUUID();
