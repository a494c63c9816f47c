/** New records of the page that the program has not stored yet. It may have refused them at first. */
const unstored = new Set<Promise<unknown>>();

export function addUnstoredRecord(storing: Promise<unknown>) {
  unstored.add(storing);
  const forget = () => void unstored.delete(storing);
  storing.then(forget, forget);
}

/** The keys of new records that the program has refused and that are sent again. */
export const refusedRecords = new Set<string>();

/** Ask it when the program does not find a record. The record may be new and still on its way. */
export const hasUnstoredRecords = () => unstored.size > 0;

export const unstoredRecordsSettled = () => Promise.allSettled(unstored);
