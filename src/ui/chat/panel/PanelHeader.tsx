/*
 * Draws the top of the sidebar: a row with the new-chat button and the chat list, and a row of
 * actions on the shown chat. While renaming, the title field takes the place of the list and the
 * new-chat button is disabled. Apart from that switch, the state and most actions come from the
 * panel object.
 */
import { Box } from '@mui/material';
import { useReducer } from 'react';
import { useTexts } from '../../i18n/use-texts';
import { shownChatTitle } from '../conversations';
import { lowWindow, withoutLabels } from '../low-window';
import { ChatButtons } from './ChatButtons';
import { ChatTitleField } from './ChatTitleField';
import { ConversationSelect } from './ConversationSelect';
import { NewChatSplitButton } from './NewChatSplitButton';
import type { useChatPanel } from './use-chat-panel';

interface PanelHeaderProps {
  panel: ReturnType<typeof useChatPanel>;
  onChooseCharacter: () => void;
}

/** The selection of the chat, and the actions on it. */
export function PanelHeader({ panel, onChooseCharacter }: PanelHeaderProps) {
  const { shown, isLoading } = panel;
  // A plain toggle, so each call must count. ChatTitleField closes only once, even if it loses the
  // focus again on removal; a second call would open the field anew.
  const [isRenaming, toggleRenaming] = useReducer((isOn: boolean) => !isOn, false);
  const untitled = useTexts()('chat.sidebar.newStandard');
  // Empty for a new chat, so the title field starts with the untitled text instead. Leaving that
  // text untouched saves nothing and thus creates no chat.
  const title = shown ? shownChatTitle(shown) : '';
  // Renaming is withheld during loading: no chat is shown yet, so a new title would create one.
  return (
    <>
      <Box sx={{ display: 'flex', alignItems: 'end', gap: 1, [lowWindow]: withoutLabels }}>
        <NewChatSplitButton
          disabled={isRenaming}
          onCreateStandard={panel.beginNew}
          onCreateCharacter={onChooseCharacter}
        />
        {isRenaming ? (
          <ChatTitleField title={title || untitled} onRename={panel.rename} onClose={toggleRenaming} />
        ) : (
          <ConversationSelect
            conversations={panel.conversations}
            selectedId={shown?.id ?? null}
            emptyLabel={isLoading ? '' : untitled}
            onSelect={panel.choose}
          />
        )}
      </Box>
      <Box sx={{ display: 'flex', justifyContent: 'flex-end' }}>
        <ChatButtons
          chat={shown}
          title={title}
          onRename={isLoading ? undefined : toggleRenaming}
          isRenaming={isRenaming}
          onOpenWindow={panel.openWindow}
          onCopy={panel.clone}
          onDelete={panel.remove}
        />
      </Box>
    </>
  );
}
