import type { Database } from './database';

/**
 * Wraps every outermost transaction in a function, whose own writes belong to that transaction. `onRollback` is called after each one
 * that has failed.
 */
export function aroundTransactions(
  db: Database,
  around: (write: () => unknown) => unknown,
  onRollback: () => void,
): void {
  const runTransaction = db.transaction.bind(db);
  db.transaction = (<Result>(write: Parameters<typeof runTransaction<Result>>[0], config?: object) => {
    try {
      return db.$client.inTransaction
        ? runTransaction(write, config)
        : runTransaction((tx) => around(() => write(tx)) as Result, config);
    } catch (error) {
      onRollback();
      throw error;
    }
  }) as typeof db.transaction;
}
