import { type ReactNode, useDeferredValue, useState } from 'react';
import { flushSync } from 'react-dom';
import { useWindowListeners } from '../window-events';

interface DeferredContentProps {
  /** The estimated height of the content, in pixels. */
  height: number;
  children: ReactNode;
}

/**
 * Renders its content a moment later than the field above it, so that this field takes keys at once. If a key leads from
 * there into the content before that, the content is rendered first.
 */
export function DeferredContent({ height, children }: DeferredContentProps) {
  const isDue = useDeferredValue(true, false);
  const [isWanted, setWanted] = useState(false);
  const isShown = isDue || isWanted;
  const onKeyDown = ({ key }: KeyboardEvent) => {
    if (key === 'Tab' || key === 'Enter') flushSync(() => setWanted(true));
  };
  useWindowListeners({ keydown: onKeyDown }, { isOn: !isShown, capture: true });
  return isShown ? children : <div style={{ height }} />;
}
