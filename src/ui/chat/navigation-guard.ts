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
export const confirmChatNavigation = async (): Promise<boolean> => !guard || guard();
