/*
 * Draws the icon buttons that act on one chat. ChatButtons decides from the chat and the rename
 * state which actions appear and which are disabled, then leaves copy and delete to CopyAndDelete.
 * That component knows only a title and callbacks, so it also works without a chat record. Neither
 * keeps state: clicks go to the caller's callbacks or to the chat searcher.
 */
import ContentCopy from '@mui/icons-material/ContentCopyOutlined';
import Delete from '@mui/icons-material/DeleteOutlined';
import Edit from '@mui/icons-material/EditOutlined';
import OpenInNew from '@mui/icons-material/OpenInNew';
import Search from '@mui/icons-material/Search';
import type { ChatConversation } from '#shared/records/chat';
import { useTexts } from '../../i18n/use-texts';
import { useIsTitling } from '../chat-queries';
import { IconAction } from '../IconAction';
import { useChatSearcher } from '../search/ChatSearchProvider';

/**
 * `disabled` is left out because ChatButtons works it out itself. The title and the copy and
 * delete callbacks pass through unchanged.
 */
interface ChatButtonsProps extends Omit<CopyAndDeleteProps, 'disabled'> {
  /** Null for a new chat. */
  chat: ChatConversation | null;
  /** Undefined where the chat cannot be renamed. */
  onRename?: () => void;
  isRenaming?: boolean;
  onOpenWindow?: () => void;
}

/** The buttons for the chat that a window or the sidebar shows. */
export function ChatButtons({ chat, onRename, isRenaming, onOpenWindow, ...others }: ChatButtonsProps) {
  const translate = useTexts();
  const { openSearch } = useChatSearcher();
  const isTitling = useIsTitling(chat?.id ?? null);
  // A chat with a character always has the character's name.
  const canRename = onRename && !isTitling && chat?.kind !== 'character';
  // With a null chat this is true, because the panel's copy, delete and window callbacks assume an
  // existing chat. Renaming stays possible then, since naming a new chat creates it.
  const disabled = !chat || isRenaming;
  return (
    <>
      {canRename && (
        <IconAction
          icon={Edit}
          label={translate('chat.sidebar.renameAria')}
          disabled={isRenaming}
          onClick={onRename}
        />
      )}
      <IconAction icon={Search} label={translate('chat.search.open')} onClick={openSearch} />
      {onOpenWindow && (
        <IconAction
          icon={OpenInNew}
          label={translate('chat.sidebar.openInWindowAria')}
          disabled={disabled}
          onClick={onOpenWindow}
        />
      )}
      <CopyAndDelete {...others} disabled={disabled} />
    </>
  );
}

interface CopyAndDeleteProps {
  /**
   * Goes only into the labels; the tooltips do without it.
   */
  title: string;
  disabled?: boolean;
  onCopy: () => void;
  onDelete: () => void;
}

export function CopyAndDelete({ title, disabled, onCopy, onDelete }: CopyAndDeleteProps) {
  const translate = useTexts();
  return (
    <>
      <IconAction
        icon={ContentCopy}
        label={translate('chat.list.cloneAria', { title })}
        tooltip={translate('chat.list.clone')}
        disabled={disabled}
        onClick={onCopy}
      />
      <IconAction
        icon={Delete}
        label={translate('chat.list.deleteAria', { title })}
        tooltip={translate('chat.list.delete')}
        disabled={disabled}
        onClick={onDelete}
      />
    </>
  );
}
