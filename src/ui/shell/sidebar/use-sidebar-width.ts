import { type MouseEvent, useEffect, useInsertionEffect, useRef } from 'react';
import { followPointer } from '../../kit/follow-pointer';
import { useNovelEditorLayout } from '../../kit/frame/NovelEditorLayout';
import { useUIState } from '../../kit/frame/UIStateProvider';
import { isMacPlatform } from '../../kit/platform';

const narrowest = 340;
const widest = 600;
const collapsedWidth = () => (isMacPlatform() ? 132 : 100);

/** Sets `--ra-sidebar-width`, which the whole page uses. Returns a function that starts dragging the sidebar's edge. */
export function useSidebarWidth() {
  const { isSidebarOpen, sidebarWidth, setSidebarWidth } = useUIState();
  const { isResizing, setIsResizing } = useNovelEditorLayout();
  const endDrag = useRef(() => {});

  // The width is set before the first layout. Otherwise the page would slide to its place beside the sidebar.
  useInsertionEffect(() => {
    if (!isResizing) showWidth(isSidebarOpen ? sidebarWidth : collapsedWidth());
  }, [isResizing, isSidebarOpen, sidebarWidth]);

  useEffect(() => () => endDrag.current(), []);

  return (event: MouseEvent) => {
    event.preventDefault();
    event.stopPropagation();
    let width = sidebarWidth;
    endDrag.current = followPointer(
      ({ clientX }) => {
        width = Math.min(widest, Math.max(narrowest, Math.round(clientX)));
        showWidth(width);
      },
      () => {
        setSidebarWidth(width);
        setIsResizing(false);
      },
    );
    setIsResizing(true);
  };
}

/** The greatest width of the sidebar. In windows below 1100 pixels, it shrinks faster than the text. */
const widestInWindow = `max(${narrowest}px, 120vw - 700px)`;

function showWidth(width: number) {
  document.documentElement.style.setProperty('--ra-sidebar-width', `min(${width}px, ${widestInWindow})`);
}
