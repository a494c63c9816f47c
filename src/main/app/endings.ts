export type Ending = () => unknown;

/** What was opened last ends first. */
export async function runEndings(endings: Ending[]) {
  for (const end of endings.splice(0).reverse()) await end();
}
