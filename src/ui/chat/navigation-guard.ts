/** Resolves to false when the writer wants to stay. */
type Guard = () => Promise<boolean>;

let guard: Guard | null = null;

/** Registers a check that runs before the sidebar shows another chat. Returns a function that removes it. */
export function registerChatNavigationGuard(next: Guard): () => void {
  guard = next;
  return () => {
    if (guard === next) guard = null;
  };
}

/** Makes an action that shows another chat. It does nothing when the writer wants to stay. */
export const leavingChat =
  <Args extends unknown[]>(act: (...args: Args) => unknown) =>
  async (...args: Args) => {
    if (!guard || (await guard())) await act(...args);
  };
