import type { Database } from './database';

/** Does something around each transaction that stands in no other. What it writes is part of the transaction. */
export function aroundTransactions(db: Database, around: (write: () => unknown) => unknown): void {
  const begin = db.transaction.bind(db);
  db.transaction = (<Result>(write: Parameters<typeof begin<Result>>[0], config?: object) =>
    db.$client.inTransaction
      ? begin(write, config)
      : begin((tx) => around(() => write(tx)) as Result, config)) as typeof db.transaction;
}
