import type { ReactNode } from 'react';

/** The end of a card's header. It shows a count, which the tools replace under the pointer or focus. */
export const CardEnd = ({ count, children }: { count: ReactNode; children: ReactNode }) => (
  <div className="card-end">
    <span className="card-count">{count}</span>
    <div className="card-tools">{children}</div>
  </div>
);
