import type { ReactNode } from 'react';

/** At the end of a card's header: how much it holds, and in the same place its tools while the writer is there. */
export const CardEnd = ({ count, children }: { count: ReactNode; children: ReactNode }) => (
  <div className="card-end">
    <span className="card-count">{count}</span>
    <div className="card-tools">{children}</div>
  </div>
);
