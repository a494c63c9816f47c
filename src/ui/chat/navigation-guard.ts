type Guard = () => Promise<boolean>;

let guard: Guard | null = null;

/** Asked before something takes the place of what the chat shows. Returns what takes the guard away again. */
export function registerChatNavigationGuard(next: Guard): () => void {
  guard = next;
  return () => {
    if (guard === next) guard = null;
  };
}

/** False when the writer wants to stay. */
export const confirmChatNavigation = async (): Promise<boolean> => !guard || guard();
