import { type MouseEvent, useCallback, useEffect, useLayoutEffect, useRef } from 'react';
import { useNovelEditorLayout } from '../NovelEditorLayout';
import { isMacPlatform } from '../platform';
import { useUIState } from '../UIStateProvider';

const narrowest = 340;
const widest = 600;
const collapsedWidth = () => (isMacPlatform() ? 132 : 100);

/** Returns what starts a drag of the sidebar's edge. Everything beside the sidebar follows `--ra-sidebar-width`. */
export function useSidebarWidth() {
  const { isSidebarOpen, sidebarWidth, setSidebarWidth } = useUIState();
  const { isResizing, setIsResizing, setRealtimeSidebarWidth } = useNovelEditorLayout();
  const width = useRef(sidebarWidth);

  useLayoutEffect(() => {
    if (!isResizing) showWidth(isSidebarOpen ? sidebarWidth : collapsedWidth());
  }, [isResizing, isSidebarOpen, sidebarWidth]);

  useEffect(() => {
    if (!isResizing) return;
    const follow = ({ clientX }: globalThis.MouseEvent) => {
      width.current = Math.min(widest, Math.max(narrowest, Math.round(clientX)));
      showWidth(width.current);
      setRealtimeSidebarWidth(width.current);
    };
    const release = () => {
      setSidebarWidth(width.current);
      setIsResizing(false);
    };
    document.addEventListener('mousemove', follow);
    document.addEventListener('mouseup', release, { once: true });
    return () => {
      document.removeEventListener('mousemove', follow);
      document.removeEventListener('mouseup', release);
    };
  }, [isResizing, setIsResizing, setRealtimeSidebarWidth, setSidebarWidth]);

  return useCallback(
    (event: MouseEvent) => {
      event.preventDefault();
      event.stopPropagation();
      width.current = sidebarWidth;
      setRealtimeSidebarWidth(sidebarWidth);
      setIsResizing(true);
    },
    [sidebarWidth, setIsResizing, setRealtimeSidebarWidth],
  );
}

function showWidth(width: number) {
  document.documentElement.style.setProperty('--ra-sidebar-width', `${width}px`);
}
