import type { ComponentType, ReactNode } from 'react';

/** `children` inside all of the wrappers, the first outermost. */
export function Nested({
  wrappers,
  children,
}: {
  wrappers: ComponentType<{ children: ReactNode }>[];
  children: ReactNode;
}) {
  const [Outermost, ...others] = wrappers;
  if (!Outermost) return children;
  return (
    <Outermost>
      <Nested wrappers={others}>{children}</Nested>
    </Outermost>
  );
}
