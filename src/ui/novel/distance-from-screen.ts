/** The distance from the screen, in pixels. For an element in a distant part, only that part is measured. */
export function distanceFromScreen(element: Element): number {
  const around = element.parentElement?.closest('.chunk, .act');
  const outside = around ? distanceFromScreen(around) : 0;
  if (outside > window.innerHeight) return outside;
  const { top, bottom } = element.getBoundingClientRect();
  return Math.max(top - window.innerHeight, -bottom, 0);
}
