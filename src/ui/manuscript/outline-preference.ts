import { useNotify } from 'react-admin';
import { messageOf } from '../kit/errors';
import { useOpenNovelId } from '../kit/open-novel-id';
import { useNovelPreferences } from '../kit/records/novel-preferences';

/** Whether the open novel shows its outline, which is stored with the novel. */
export function useOutlineSidebar() {
  const notify = useNotify();
  const { preferences, isLoading, save } = useNovelPreferences(useOpenNovelId());
  return {
    isLoading,
    isOutlineSidebarOpen: preferences?.outlineSidebarOpen ?? true,
    setIsOutlineSidebarOpen: (outlineSidebarOpen: boolean) =>
      // Without a notice, the outline would close or open again for no visible reason.
      save({ outlineSidebarOpen }).catch((error) => notify(messageOf(error), { type: 'warning' })),
  };
}
