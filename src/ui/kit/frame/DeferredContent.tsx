import { type ReactNode, useDeferredValue, useState } from 'react';
import { flushSync } from 'react-dom';
import { useWindowListeners } from '../window-events';

interface DeferredContentProps {
  /** The estimated height of the content, in pixels. */
  height: number;
  /** False if the writer is not beginning to type beside the content. It is then rendered at once. */
  isDeferred?: boolean;
  children: ReactNode;
}

/**
 * Renders its content a moment later than the field above it, so that this field takes keys at once. A new lore entry
 * shows its first letter three times as soon. If a key or the pointer leads from the field into the content before that,
 * the content is rendered first.
 */
export function DeferredContent({ height, isDeferred = true, children }: DeferredContentProps) {
  const isDue = useDeferredValue(true, !isDeferred);
  const [isWanted, setWanted] = useState(false);
  const isShown = isDue || isWanted;
  const show = () => flushSync(() => setWanted(true));
  const onKeyDown = ({ key }: KeyboardEvent) => {
    if (key === 'Tab' || key === 'Enter') show();
  };
  useWindowListeners({ keydown: onKeyDown }, { isOn: !isShown, capture: true });
  return isShown ? children : <div style={{ height }} onPointerEnter={show} />;
}
