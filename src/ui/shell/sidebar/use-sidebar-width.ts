import { type MouseEvent, useEffect, useInsertionEffect, useRef } from 'react';
import { useNovelEditorLayout } from '../../kit/frame/NovelEditorLayout';
import { useUIState } from '../../kit/frame/UIStateProvider';
import { isMacPlatform } from '../../kit/platform';

const narrowest = 340;
const widest = 600;
const collapsedWidth = () => (isMacPlatform() ? 132 : 100);

/** Returns what starts a drag of the sidebar's edge. Everything beside the sidebar follows `--ra-sidebar-width`. */
export function useSidebarWidth() {
  const { isSidebarOpen, sidebarWidth, setSidebarWidth } = useUIState();
  const { isResizing, setIsResizing, setRealtimeSidebarWidth } = useNovelEditorLayout();
  const endDrag = useRef(() => {});

  // Before anything is measured: what first stands beside the sidebar must not slide there.
  useInsertionEffect(() => {
    if (!isResizing) showWidth(isSidebarOpen ? sidebarWidth : collapsedWidth());
  }, [isResizing, isSidebarOpen, sidebarWidth]);

  useEffect(() => () => endDrag.current(), []);

  return (event: MouseEvent) => {
    event.preventDefault();
    event.stopPropagation();
    let width = sidebarWidth;
    const follow = ({ clientX }: globalThis.MouseEvent) => {
      width = Math.min(widest, Math.max(narrowest, Math.round(clientX)));
      showWidth(width);
      setRealtimeSidebarWidth(width);
    };
    const release = () => {
      endDrag.current();
      setSidebarWidth(width);
      setIsResizing(false);
    };
    // At once: a quick hand has let go before the page is drawn again.
    document.addEventListener('mousemove', follow);
    document.addEventListener('mouseup', release);
    endDrag.current = () => {
      document.removeEventListener('mousemove', follow);
      document.removeEventListener('mouseup', release);
    };
    setRealtimeSidebarWidth(width);
    setIsResizing(true);
  };
}

/** From 1100 pixels on the writer's width holds; a narrower window takes more from the sidebar than from the text. */
const widestInWindow = `max(${narrowest}px, 120vw - 700px)`;

function showWidth(width: number) {
  document.documentElement.style.setProperty('--ra-sidebar-width', `min(${width}px, ${widestInWindow})`);
}
