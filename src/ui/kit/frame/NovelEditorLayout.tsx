/*
 * Shares one flag about a running resize between the components below the layout. The state lives
 * in the layout, so it starts as false with each mount.
 */
import { type ReactNode, useMemo, useState } from 'react';
import { createRequiredContext } from '../required-context';

interface NovelEditorLayoutState {
  /** Whether the writer is dragging the edge of the sidebar. */
  isResizing: boolean;
  setIsResizing: (isResizing: boolean) => void;
}

export const [NovelEditorLayoutContext, useNovelEditorLayout] = createRequiredContext<NovelEditorLayoutState>(
  'useNovelEditorLayout must be used within a NovelEditorLayout',
);

export function NovelEditorLayout({ children }: { children: ReactNode }) {
  const [isResizing, setIsResizing] = useState(false);
  // The same object is kept until the flag changes, so a new render of the layout alone does not
  // render the context's readers again.
  const value = useMemo(() => ({ isResizing, setIsResizing }), [isResizing]);
  return <NovelEditorLayoutContext.Provider value={value}>{children}</NovelEditorLayoutContext.Provider>;
}
