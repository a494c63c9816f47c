const SLICE_MS = 12;
let sliceEnd = 0;

/** Lets the browser handle input in the middle of long work. Call it after each piece of the work. */
export async function yieldToInput(): Promise<void> {
  if (performance.now() < sliceEnd) return;
  await new Promise((resolve) => setTimeout(resolve));
  sliceEnd = performance.now() + SLICE_MS;
}
