/*
 * Shows the note that is active in the sidebar on a card beside it, or nothing if there is none.
 */
import { useTexts } from '../i18n/use-texts';
import { useNovelSidebar } from '../kit/frame/NovelSidebarProvider';
import { CardBesideSidebar, leaveCard } from '../novel/CardBesideSidebar';
import { NoteDetail } from './NoteDetail';

export function NoteDialog() {
  const translate = useTexts();
  const { activeNoteId, setActiveNoteId } = useNovelSidebar();
  if (!activeNoteId) return null;
  // `onClose` wraps this in `leaveCard`, which also moves the focus; `onDeleted` takes it as it
  // is.
  const close = () => setActiveNoteId(null);
  return (
    <CardBesideSidebar label={translate('notes.detail.label')} onClose={close}>
      <NoteDetail
        key={activeNoteId}
        activeNoteId={activeNoteId}
        onClose={() => leaveCard(close)}
        onDeleted={close}
      />
    </CardBesideSidebar>
  );
}
