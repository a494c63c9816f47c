/** `randomUUID` exists only in a secure context, which the pages always are. */
export const generateId = (): string => crypto.randomUUID();
