import type { Database } from './database';

/** Wraps every outermost transaction in a function, whose own writes belong to that transaction. */
export function aroundTransactions(db: Database, around: (write: () => unknown) => unknown): void {
  const runTransaction = db.transaction.bind(db);
  db.transaction = (<Result>(write: Parameters<typeof runTransaction<Result>>[0], config?: object) =>
    db.$client.inTransaction
      ? runTransaction(write, config)
      : runTransaction((tx) => around(() => write(tx)) as Result, config)) as typeof db.transaction;
}
