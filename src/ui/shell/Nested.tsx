import type { ComponentType, ReactNode } from 'react';

/** Renders `children` inside all wrappers. The first wrapper is the outermost. */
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
