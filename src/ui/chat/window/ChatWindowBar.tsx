/*
 * Draws the title bar of a window with a single chat: the merge button on the left, the heading in
 * the middle, the window controls on the right. The chat and its actions come from the one object
 * that the page gets from useChatWindow and passes down, so the bar keeps just one state of its
 * own, whether the title is being edited. While it is, the title field takes the place of the
 * heading. The conversation can be null, and the title, the merge button and renaming each allow
 * for that.
 */
import CallMerge from '@mui/icons-material/CallMerge';
import { Box, Button, Typography } from '@mui/material';
import { useReducer } from 'react';
import { useTexts } from '../../i18n/use-texts';
import { WindowControlButtons } from '../../kit/bars/WindowControlButtons';
import { WindowTitleBar } from '../../kit/bars/WindowTitleBar';
import { Tooltip } from '../../kit/look/Tooltip';
import { isMacPlatform } from '../../kit/platform';
import { useNovelEditor } from '../../novel/NovelEditorProvider';
import { shownChatTitle } from '../conversations';
import { withoutLabels } from '../low-window';
import { ChatButtons } from '../panel/ChatButtons';
import { ChatTitleField } from '../panel/ChatTitleField';
import type { useChatWindow } from './use-chat-window';

/**
 * Derived from the hook, so that the bar follows a change of what the hook returns without a
 * second declaration. The import is of the type alone and loads nothing at run time.
 */
type ChatWindow = ReturnType<typeof useChatWindow>;

/** The title bar of a window that shows a single chat. */
export function ChatWindowBar({ chatWindow }: { chatWindow: ChatWindow }) {
  const { conversation } = chatWindow;
  // The reducer ignores what it is called with and flips the flag, so one function both opens the
  // field and closes it. It has to be called once per change, since a second call would undo the
  // first.
  const [isRenaming, toggleRenaming] = useReducer((isOn: boolean) => !isOn, false);
  return (
    <WindowTitleBar
      centerDragRegion
      left={<MergeButton chatWindow={chatWindow} />}
      center={
        isRenaming && conversation ? (
          <Box data-window-chrome-skip sx={{ ...remainingWidth, maxWidth: 320, ...withoutLabels }}>
            <ChatTitleField
              title={shownChatTitle(conversation)}
              onRename={chatWindow.rename}
              onClose={toggleRenaming}
            />
          </Box>
        ) : (
          <Heading chatWindow={chatWindow} onRename={toggleRenaming} />
        )
      }
      right={<WindowControlButtons />}
    />
  );
}

/** Takes what the buttons leave free. The width of a long title would push it over the button before it. */
const remainingWidth = { width: 0, flexGrow: 1 } as const;

/**
 * Merging needs a novel, because the main window ignores a request without one and opens the
 * manuscript of that novel. The span around the button still gets the pointer when the button is
 * disabled, so the tooltip can appear.
 */
function MergeButton({ chatWindow: { conversation, merge } }: { chatWindow: ChatWindow }) {
  const translate = useTexts();
  // A chat that is not there differs from a chat without a novel. Both disable the button, but
  // only the second explains it: a null conversation gives false and an empty tooltip.
  const hasNoNovel = conversation !== null && !conversation.novelId;
  return (
    <Tooltip title={hasNoNovel ? translate('chat.window.mergeDisabledNoNovel') : ''}>
      {/* On a Mac, the system's window buttons are to the left of this one. */}
      <Box component="span" sx={{ pl: isMacPlatform() ? '74px' : 0 }}>
        <Button
          variant="outlined"
          aria-label={translate('chat.window.mergeAria')}
          disabled={!conversation?.novelId}
          onClick={merge}
          sx={{ whiteSpace: 'nowrap' }}
        >
          <CallMerge fontSize="small" />
          <Box component="span" sx={{ ml: 1, display: { xs: 'none', md: 'inline' } }}>
            {translate('chat.window.merge')}
          </Box>
        </Button>
      </Box>
    </Tooltip>
  );
}

interface HeadingProps {
  chatWindow: ChatWindow;
  /**
   * Opens the title field. Heading passes it on only when there is a conversation to rename.
   */
  onRename: () => void;
}

/** The title of the chat and its buttons. The buttons keep their place, whatever the length of the title. */
function Heading({ chatWindow, onRename }: HeadingProps) {
  const { conversation, clone, remove } = chatWindow;
  const translate = useTexts();
  // An empty title gets the fallback just as a missing conversation does, because || skips both.
  const title = (conversation && shownChatTitle(conversation)) || translate('chat.window.titleFallback');
  return (
    <Box sx={{ ...remainingWidth, display: 'flex', alignItems: 'center' }}>
      <Box sx={{ flex: '1 1 0', minWidth: 0, mr: 1, textAlign: 'center' }}>
        <Typography variant="subtitle1" component="h1" noWrap>
          {title}
        </Typography>
        <NovelOfChat novelId={conversation?.novelId} />
      </Box>
      <ChatButtons
        chat={conversation}
        title={title}
        onRename={conversation ? onRename : undefined}
        onCopy={clone}
        onDelete={remove}
      />
    </Box>
  );
}

/**
 * Without a conversation the id is undefined, and the label for a chat without a novel is shown.
 */
function NovelOfChat({ novelId }: { novelId: string | null | undefined }) {
  const translate = useTexts();
  const { novelStructure } = useNovelEditor();
  // A title of spaces trims to an empty string and gets the fallback, as does a structure that is
  // not there yet.
  const name = novelStructure?.title.trim() || translate('chat.window.novelFallback');
  return (
    <Typography variant="caption" component="p" color="text.secondary" noWrap>
      {novelId ? translate('chat.window.novelLabel', { name }) : translate('chat.list.noNovelLabel')}
    </Typography>
  );
}
