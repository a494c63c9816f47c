export type Ending = () => unknown;

/** What was opened last ends first, also what still opens meanwhile. */
export async function runEndings(endings: Ending[]) {
  for (let end = endings.pop(); end; end = endings.pop()) await end();
}
