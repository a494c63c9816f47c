import { type ReactNode, useMemo, useState } from 'react';
import { createRequiredContext } from '../required-context';

interface NovelEditorLayoutState {
  /** Whether the writer is dragging the edge of the sidebar. */
  isResizing: boolean;
  setIsResizing: (isResizing: boolean) => void;
  /** The width of the sidebar while its edge is dragged. Otherwise `sidebarWidth` of the UI state applies. */
  realtimeSidebarWidth: number;
  setRealtimeSidebarWidth: (width: number) => void;
}

export const [NovelEditorLayoutContext, useNovelEditorLayout] = createRequiredContext<NovelEditorLayoutState>(
  'useNovelEditorLayout must be used within a NovelEditorLayout',
);

export function NovelEditorLayout({ children }: { children: ReactNode }) {
  const [isResizing, setIsResizing] = useState(false);
  const [realtimeSidebarWidth, setRealtimeSidebarWidth] = useState(0);
  const value = useMemo(
    () => ({ isResizing, setIsResizing, realtimeSidebarWidth, setRealtimeSidebarWidth }),
    [isResizing, realtimeSidebarWidth],
  );
  return <NovelEditorLayoutContext.Provider value={value}>{children}</NovelEditorLayoutContext.Provider>;
}
