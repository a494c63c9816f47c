import ContentCopy from '@mui/icons-material/ContentCopyOutlined';
import Delete from '@mui/icons-material/DeleteOutlined';
import Edit from '@mui/icons-material/EditOutlined';
import OpenInNew from '@mui/icons-material/OpenInNew';
import Search from '@mui/icons-material/Search';
import { Box } from '@mui/material';
import { useTranslate } from 'react-admin';
import { useIsTitling } from '../chat-queries';
import { shownChatTitle } from '../conversations';
import { useChatSearch } from '../search/ChatSearchProvider';
import { ChatTitleField, useRenaming } from './ChatTitleField';
import { ConversationSelect } from './ConversationSelect';
import { IconAction } from './IconAction';
import { NewChatSplitButton } from './NewChatSplitButton';
import type { useChatPanel } from './use-chat-panel';

interface PanelHeaderProps {
  panel: ReturnType<typeof useChatPanel>;
  onChooseCharacter: () => void;
}

/** The selection of the chat, and the actions on it. */
export function PanelHeader({ panel, onChooseCharacter }: PanelHeaderProps) {
  const { shown, conversations, detachedIds } = panel;
  const translate = useTranslate();
  const { search } = useChatSearch();
  const { isRenaming, ...renaming } = useRenaming();
  const isTitling = useIsTitling(shown?.id ?? null);
  const untitled = translate('chat.sidebar.newStandard');
  const title = shown ? shownChatTitle(shown) : '';
  const idle = !shown || isRenaming;
  return (
    <>
      <Box sx={{ display: 'flex', gap: 1 }}>
        <NewChatSplitButton
          disabled={isRenaming}
          onCreateStandard={panel.beginNew}
          onCreateCharacter={onChooseCharacter}
        />
        {isRenaming ? (
          <ChatTitleField title={title || untitled} onRename={panel.rename} onClose={renaming.close} />
        ) : (
          <ConversationSelect
            conversations={conversations}
            selectedId={shown?.id ?? null}
            detachedIds={detachedIds}
            emptyLabel={panel.isLoading ? '' : untitled}
            onSelect={(id) => void panel.choose(id)}
          />
        )}
      </Box>
      <Box sx={{ display: 'flex', justifyContent: 'flex-end' }}>
        {!panel.isLoading && !isRenaming && !isTitling && shown?.kind !== 'character' && (
          <IconAction {...renaming.button} tooltip={translate('chat.sidebar.renameAria')}>
            <Edit fontSize="small" />
          </IconAction>
        )}
        <IconAction tooltip={translate('chat.search.open')} onClick={search.openSearch}>
          <Search fontSize="small" />
        </IconAction>
        <IconAction
          tooltip={translate('chat.sidebar.openInWindowAria')}
          disabled={idle}
          onClick={() => shown && panel.openWindow(shown)}
        >
          <OpenInNew fontSize="small" />
        </IconAction>
        <IconAction
          tooltip={translate('chat.list.clone')}
          label={translate('chat.list.cloneAria', { title })}
          disabled={idle}
          onClick={() => shown && panel.clone(shown)}
        >
          <ContentCopy fontSize="small" />
        </IconAction>
        <IconAction
          tooltip={translate('chat.list.delete')}
          label={translate('chat.list.deleteAria', { title })}
          disabled={idle}
          onClick={() => shown && panel.remove(shown)}
        >
          <Delete fontSize="small" />
        </IconAction>
      </Box>
    </>
  );
}
