export type CleanupTask = () => unknown;

/** Runs the tasks in reverse order, including those that are added meanwhile. A task that fails is logged. */
export async function runCleanup(cleanupTasks: CleanupTask[]) {
  for (let end = cleanupTasks.pop(); end; end = cleanupTasks.pop())
    try {
      await end();
    } catch (error) {
      const { logger } = await import('../storage/logging');
      logger.child('MAIN').error('Something could not be ended as it should.', error);
    }
}
