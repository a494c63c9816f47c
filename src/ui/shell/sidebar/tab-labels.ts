/** The label modes of the tabs, from the widest to the narrowest. The first one that fits is used. */
const labelModes = ['full', 'chatIcon', 'compact', 'icons'] as const;
export type LabelMode = (typeof labelModes)[number];

/** The sizes in the strip of tabs, in pixels, as `NovelSidebar` draws it. */
export const strip = {
  padding: 16,
  gap: 4,
  icon: 20,
  labelPadding: 18,
  iconGap: 6,
  iconOnly: 44,
  /** Room that stays free, because labels may be wider than measured. */
  safety: 24,
  /** The overflow that rounding can cause. */
  tolerance: 1,
};

/** The labels of the tabs in one mode; a tab without one shows its icon alone. */
type Labels = (string | null)[];
type Measure = (label: string) => number;

function sidebarTabStripWidth(labels: Labels, measure: Measure): number {
  const tabs = labels.map((label) =>
    label === null ? strip.iconOnly : strip.icon + strip.labelPadding + strip.iconGap + measure(label),
  );
  const gaps = strip.gap * Math.max(0, labels.length - 1);
  return strip.padding + gaps + tabs.reduce((sum, width) => sum + width, 0) + strip.safety;
}

export function chooseSidebarTabLabelMode(
  available: number,
  labelsOf: (mode: LabelMode) => Labels,
  measure: Measure,
): LabelMode {
  return labelModes.find((mode) => sidebarTabStripWidth(labelsOf(mode), measure) <= available) ?? 'icons';
}

export function nextSidebarTabLabelMode(mode: LabelMode): LabelMode {
  return labelModes[labelModes.indexOf(mode) + 1] ?? 'icons';
}

let drawing: CanvasRenderingContext2D | null | undefined;

/** Returns a function that measures text in the font of an element. */
export function measureLike(element: Element): Measure {
  drawing ??= document.createElement('canvas').getContext('2d');
  if (!drawing) return (label) => label.length * 8;
  const { fontWeight, fontSize, fontFamily } = getComputedStyle(element);
  drawing.font = `${fontWeight} ${fontSize} ${fontFamily}`;
  return (label) => Math.ceil(drawing!.measureText(label).width);
}
