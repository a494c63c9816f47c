const surfaces = [
  '.MuiPopover-root',
  '.MuiPopper-root',
  '.MuiDialog-root',
  '.MuiModal-root',
  '.MuiSnackbar-root',
  '[data-notice]',
  '[data-testid="writing-check-popover-surface"]',
];

/** Whether an event happened inside an element, or in a menu, dialog, notice or tooltip above the page. */
export function isInsidePopoverSurface(
  { target }: Event,
  element: Element | null,
  extraSelectors: readonly string[] = [],
): boolean {
  if (!(target instanceof Node)) return false;
  const pressed = target instanceof Element ? target : target.parentElement;
  return Boolean(element?.contains(target) || pressed?.closest([...surfaces, ...extraSelectors].join()));
}
