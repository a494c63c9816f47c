/*
 * Shows the entry whose id is in the sidebar state as a card, and renders nothing without an id.
 */
import { useTexts } from '../i18n/use-texts';
import { useNovelSidebar } from '../kit/frame/NovelSidebarProvider';
import { CardBesideSidebar, leaveCard } from '../novel/CardBesideSidebar';
import { LoreEntryDetail } from './LoreEntryDetail';

/** The chosen entry in a card beside the sidebar. */
export function LoreEntryDialog() {
  const translate = useTexts();
  const { activeLoreEntryId, setActiveLoreEntryId } = useNovelSidebar();
  if (!activeLoreEntryId) return null;
  // Clearing the id removes the card. A close requested from within the entry passes through
  // `leaveCard` first, while a deletion by another author calls this directly.
  const close = () => setActiveLoreEntryId(null);
  return (
    <CardBesideSidebar
      label={translate('lore.entryDetail.label')}
      onClose={close}
      safeButtons="button:not([role=link])"
    >
      <LoreEntryDetail activeEntryId={activeLoreEntryId} onClose={() => leaveCard(close)} onDeleted={close} />
    </CardBesideSidebar>
  );
}
