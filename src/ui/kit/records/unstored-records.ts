/** What the writer has begun and the program does not have yet, perhaps since it has refused it. */
const unstored = new Set<Promise<unknown>>();

export function noteNewRecord(storing: Promise<unknown>) {
  unstored.add(storing);
  const forget = () => void unstored.delete(storing);
  storing.then(forget, forget);
}

/** Of these, what it has refused. */
export const refusedRecords = new Set<string>();

/** What the program does not find may then still come. */
export const areNewRecordsDue = () => unstored.size > 0;

export const newRecordsStored = () => Promise.allSettled(unstored);
