import { type RefObject, useLayoutEffect, useRef, useState } from 'react';
import { useTexts } from '../../i18n/use-texts';
import {
  chooseSidebarTabLabelMode,
  type LabelMode,
  measureLike,
  nextSidebarTabLabelMode,
  strip,
} from './tab-labels';
import { tabs } from './tabs';

/** The label mode of the tabs for the current width of the strip. */
export function useTabLabelMode(stripRef: RefObject<HTMLElement | null>): LabelMode {
  const translate = useTexts();
  const [mode, setMode] = useState<LabelMode>('full');
  const latest = useRef(mode);
  latest.current = mode;

  useLayoutEffect(() => {
    const element = stripRef.current!;
    const labelsOf = (tried: LabelMode) =>
      tabs.map(({ labels }) => {
        const label = labels[tried];
        return label ? translate(label) : null;
      });
    const adapt = () => {
      const measure = measureLike(element.querySelector('[role="tab"]')!);
      const next = chooseSidebarTabLabelMode(element.clientWidth, labelsOf, measure);
      // React would render again for the same mode, and the page would appear later.
      if (next !== latest.current) setMode(next);
    };
    adapt();
    const observer = new ResizeObserver(adapt);
    observer.observe(element);
    return () => observer.disconnect();
  }, [stripRef, translate]);

  // The labels may be wider than measured. The mode is then reduced until nothing is cut off.
  // biome-ignore lint/correctness/useExhaustiveDependencies: every change of the mode is checked again
  useLayoutEffect(() => {
    const scroller = stripRef.current!.querySelector('.MuiTabs-scroller')!;
    if (scroller.scrollWidth - scroller.clientWidth > strip.tolerance) setMode(nextSidebarTabLabelMode);
  }, [stripRef, mode]);

  return mode;
}
