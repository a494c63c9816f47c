export type Ending = () => unknown;

/** What was opened last ends first, also what still opens meanwhile. One that fails keeps nothing else open. */
export async function runEndings(endings: Ending[]) {
  for (let end = endings.pop(); end; end = endings.pop())
    try {
      await end();
    } catch (error) {
      const { logger } = await import('../storage/logging');
      logger.child('MAIN').error('Something could not be ended as it should.', error);
    }
}
