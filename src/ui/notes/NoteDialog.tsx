import { useTranslate } from 'react-admin';
import { useNovelSidebar } from '../kit/frame/NovelSidebarProvider';
import { CardBesideSidebar, focusList } from '../novel/CardBesideSidebar';
import { NoteDetail } from './NoteDetail';

export function NoteDialog() {
  const translate = useTranslate();
  const { activeNoteId, setActiveNoteId } = useNovelSidebar();
  if (!activeNoteId) return null;
  const close = () => setActiveNoteId(null);
  const leave = () => {
    close();
    focusList();
  };
  return (
    <CardBesideSidebar label={translate('notes.detail.label')} onClose={close}>
      <NoteDetail key={activeNoteId} activeNoteId={activeNoteId} onClose={leave} />
    </CardBesideSidebar>
  );
}
