import { useOpenNovelId } from '../kit/open-novel-id';
import { useNovelPreferences } from '../kit/records/novel-preferences';

/** Whether the open novel shows its outline, which is stored with the novel. */
export function useOutlineSidebar() {
  const { preferences, isLoading, save } = useNovelPreferences(useOpenNovelId());
  return {
    isLoading,
    isOutlineSidebarOpen: preferences?.outlineSidebarOpen ?? true,
    setIsOutlineSidebarOpen: (outlineSidebarOpen: boolean) =>
      save({ outlineSidebarOpen }).catch((error) =>
        console.warn('Failed to persist outline sidebar preference', error),
      ),
  };
}
