const slice = 12;
let sliceEnd = 0;

/** For long work on the page: after each piece it waits here, and the writer's keys get their turn in between. */
export async function breathe(): Promise<void> {
  if (performance.now() < sliceEnd) return;
  await new Promise((resolve) => setTimeout(resolve));
  sliceEnd = performance.now() + slice;
}
