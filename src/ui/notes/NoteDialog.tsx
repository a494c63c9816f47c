import { useTexts } from '../i18n/use-texts';
import { useNovelSidebar } from '../kit/frame/NovelSidebarProvider';
import { CardBesideSidebar, returnFromCard } from '../novel/CardBesideSidebar';
import { NoteDetail } from './NoteDetail';

export function NoteDialog() {
  const translate = useTexts();
  const { activeNoteId, setActiveNoteId } = useNovelSidebar();
  if (!activeNoteId) return null;
  const close = () => setActiveNoteId(null);
  const returnToList = () => {
    close();
    // The focused button disappears with the card.
    returnFromCard();
  };
  return (
    <CardBesideSidebar label={translate('notes.detail.label')} onClose={close}>
      <NoteDetail key={activeNoteId} activeNoteId={activeNoteId} onClose={returnToList} onDeleted={close} />
    </CardBesideSidebar>
  );
}
