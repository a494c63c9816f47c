type Guard = () => Promise<boolean>;

let guard: Guard | null = null;

/** Registers a check that runs before the sidebar shows another chat. Returns a function that removes it. */
export function registerChatNavigationGuard(next: Guard): () => void {
  guard = next;
  return () => {
    if (guard === next) guard = null;
  };
}

/** Resolves to false when the writer wants to stay. */
const confirmChatNavigation = async (): Promise<boolean> => !guard || guard();

/** Makes an action that shows another chat. It does nothing when the writer wants to stay. */
export const leavingChat =
  <Args extends unknown[]>(act: (...args: Args) => unknown) =>
  async (...args: Args) => {
    if (await confirmChatNavigation()) await act(...args);
  };
