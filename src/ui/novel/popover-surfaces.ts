const surfaces = [
  '.MuiPopover-root',
  '.MuiPopper-root',
  '.MuiDialog-root',
  '.MuiModal-root',
  '[data-testid="writing-check-popover-surface"]',
  '[data-testid="writing-check-popover"]',
];

/** Whether a press belongs to the element, or to something that floats over the page for a moment. */
export function isInsidePopoverSurface(
  { target }: Event,
  element: Element | null,
  extraSelectors: readonly string[] = [],
): boolean {
  if (!(target instanceof Node)) return false;
  const pressed = target instanceof Element ? target : target.parentElement;
  return Boolean(element?.contains(target) || pressed?.closest([...surfaces, ...extraSelectors].join()));
}
