/*
 * Draws the drawer beside an open novel, either in full with a strip of tabs and one visible
 * panel, or collapsed to a column of buttons. Which panel is shown is state of `useSidebarTabs`,
 * held above both forms, so it survives collapsing. Whether the sidebar is open comes from the
 * shared UI state, and its width from a CSS variable that `useSidebarWidth` keeps up to date.
 * Tabs, panels and collapsed buttons are drawn from the same `tabs` array, whose order also links
 * each tab to its panel by index.
 */
import ChevronLeft from '@mui/icons-material/ChevronLeft';
import { Box, Button, Divider, Drawer, IconButton, Tab, Tabs, type Theme } from '@mui/material';
import { useRef } from 'react';
import { useTexts } from '../../i18n/use-texts';
import { useNovelEditorLayout } from '../../kit/frame/NovelEditorLayout';
import { useNovelSidebar } from '../../kit/frame/NovelSidebarProvider';
import { useUIState } from '../../kit/frame/UIStateProvider';
import { focusAfterDeletion } from '../../kit/keys/focus-after-deletion';
import { useOpenNovelId } from '../../kit/open-novel-id';
import { isMacPlatform } from '../../kit/platform';
import { useOpenNovel } from '../../novel/NovelEditorProvider';
import { sidebarPanels } from '../areas';
import { NovelQuickSwitcher } from '../bars/NovelQuickSwitcher';
import { BackToNovels } from './BackToNovels';
import { SidebarResizeHandle } from './SidebarResizeHandle';
import { SidebarTabPanel } from './SidebarTabPanel';
import { type SidebarTab, tabs } from './tabs';
import { OpenChatListener, useSidebarTabs } from './use-sidebar-tabs';
import { useSidebarWidth } from './use-sidebar-width';
import { useTabLabelMode } from './use-tab-label-mode';

/**
 * A variable on the root element, not a number in state: during a drag the new width reaches the
 * drawer without rendering React for every movement of the pointer.
 */
const width = 'var(--ra-sidebar-width)';

/** The sidebar of an open novel, with its lore, notes, chats and search. */
export function NovelSidebar() {
  const { isSidebarOpen } = useUIState();
  const { isResizing } = useNovelEditorLayout();
  // Needed while collapsed too, because this hook also sets the width variable: 100 pixels, or 132
  // on a Mac. A drag keeps the width between 340 and 600 and stores it when it ends.
  const startDrag = useSidebarWidth();
  // `open` goes to the listener for chats and `choose` to the buttons. The difference is that
  // `choose` also moves the focus into the message field of the chat.
  const { open, ...sidebarTabs } = useSidebarTabs();
  // While the edge is dragged there is no transition, as the drawer would otherwise trail behind
  // the pointer. Opening and collapsing are animated.
  const animated = (theme: Theme) =>
    isResizing
      ? 'none'
      : theme.transitions.create('width', {
          easing: theme.transitions.easing.sharp,
          duration: theme.transitions.duration.leavingScreen,
        });
  return (
    <Drawer
      variant="permanent"
      component="aside"
      // A click here is not one elsewhere on the page, which would close an open notice.
      onClick={(event) => event.stopPropagation()}
      // The browser keeps the scroll position relative to a visible element. The sidebar does not scroll with the text.
      sx={{ width, flexShrink: 0, transition: animated, overflowAnchor: 'none' }}
      slotProps={{ paper: { sx: { width, overflowX: 'hidden', transition: animated } } }}
    >
      <OpenChatListener open={open} />
      <Header />
      <Divider />
      {isSidebarOpen ? <OpenTabs {...sidebarTabs} /> : <CollapsedTabs choose={sidebarTabs.choose} />}
      {isSidebarOpen && <SidebarResizeHandle onMouseDown={startDrag} />}
    </Drawer>
  );
}

function Header() {
  const text = useTexts('system.novelSidebar');
  const { isSidebarOpen, setIsSidebarOpen } = useUIState();
  // May be missing. The switcher then gets neither id nor title, while a novel with an empty title
  // gets a translated substitute.
  const novel = useOpenNovel();
  const fold = text(`${isSidebarOpen ? 'collapse' : 'expand'}_action_command`);
  // On a Mac, `pl` replaces the left half of `px`. With the default spacing, the collapsed width
  // of 132 leaves about 46 pixels for the fold button: 132 − 74 − 12.
  return (
    <Box
      sx={{
        display: 'flex',
        flexShrink: 0,
        alignItems: 'center',
        gap: 1,
        px: 1.5,
        pl: isMacPlatform() ? '74px' : undefined,
        minHeight: { xs: 56, sm: 70 },
      }}
    >
      {isSidebarOpen && (
        <>
          <BackToNovels />
          <Box sx={{ flexGrow: 1, minWidth: 0 }}>
            <NovelQuickSwitcher
              fullWidth
              currentNovelId={novel?.id}
              currentNovelTitle={novel ? novel.title || text('novel') : undefined}
            />
          </Box>
        </>
      )}
      <IconButton
        aria-label={fold}
        aria-expanded={isSidebarOpen}
        onClick={() => setIsSidebarOpen(!isSidebarOpen)}
        sx={{ ml: 'auto', '& svg': { transform: isSidebarOpen ? undefined : 'rotate(180deg)' } }}
      >
        <ChevronLeft />
      </IconButton>
    </Box>
  );
}

type SidebarTabs = Omit<ReturnType<typeof useSidebarTabs>, 'open'>;

/**
 * Mounted anew whenever the sidebar opens, so the label mode starts at `full` and is measured
 * again before the first paint.
 */
function OpenTabs({ panel, choose, searchFocusKey }: SidebarTabs) {
  // The hook reads this element in its layout effects without a check for null, and looks for a
  // tab and the MUI scroller inside it. The strip must therefore be rendered on every path.
  const strip = useRef<HTMLDivElement>(null);
  const mode = useTabLabelMode(strip);
  const translate = useTexts();
  return (
    <>
      <Tabs
        ref={strip}
        value={panel}
        sx={{
          flexShrink: 0,
          height: 56,
          px: 1,
          border: 0,
          '& .MuiTabs-list': { height: 56, gap: '4px' },
        }}
      >
        {tabs.map(({ panel: value, icon: Icon, name, labels }, index) => {
          // Undefined where the mode has no label for the tab. In `chatIcon`, lore and notes keep
          // their text and the chat shrinks to its icon; search has no label in any mode.
          const label = labels[mode];
          return (
            <Tab
              key={value}
              value={value}
              id={`sidebar-tab-${index}`}
              aria-controls={`sidebar-tabpanel-${index}`}
              aria-label={translate(name)}
              icon={<Icon sx={{ fontSize: 20 }} />}
              iconPosition="start"
              label={label && translate(label)}
              // The tab that is open already returns the focus to its field.
              onClick={() => choose(value)}
              sx={label ? labelledTab : iconTab}
            />
          );
        })}
      </Tabs>
      <Divider />
      <Panels panel={panel} searchFocusKey={searchFocusKey} />
    </>
  );
}

/**
 * These sizes are repeated as numbers in `strip` in `tab-labels.ts`, which calculates whether the
 * labels fit. Change both together, or the wrong mode is chosen.
 */
const tabSize = { height: 56, minHeight: 56, flexShrink: 0 };
const iconTab = { ...tabSize, minWidth: 44, width: 44, p: 0, '& .MuiTab-icon': { m: 0 } };
/**
 * Around its text such a tab takes 44 pixels: 20 for the icon, 2 × 9 of padding and 6 between icon
 * and text. A text of 72 pixels makes a tab of 116.
 */
const labelledTab = {
  ...tabSize,
  minWidth: 0,
  px: '9px',
  whiteSpace: 'nowrap',
  textOverflow: 'ellipsis',
  '& .MuiTab-icon': { mr: '6px' },
};

/**
 * `searchFocusKey` grows each time the search is opened, so the search panel sees a new value even
 * when it was already showing.
 */
function Panels({ panel, searchFocusKey }: { panel: SidebarTab['panel']; searchFocusKey: number }) {
  const sidebar = useNovelSidebar();
  const { activeLoreEntryId, setActiveLoreEntryId, activeNoteId, setActiveNoteId } = sidebar;
  const novelId = useOpenNovelId();
  const { lore: Lore, notes: Notes, chat: Chat, search: Search } = sidebarPanels;

  /** Opens an entry or a note. Selecting the open one again closes it. */
  const selectIn = (openId: string | null, open: (id: string | null) => void) => (id: string) =>
    open(id === openId ? null : id);

  // All four elements are created, but `SidebarTabPanel` renders just the selected one, so a panel
  // loses its local state when another is chosen. The mapped type demands an entry for each panel.
  // Unlike entries and notes, a chat gets the plain setter: selecting the open one does not close
  // it.
  const contents: { [Panel in SidebarTab['panel']]: React.ReactNode } = {
    lore: (
      <Lore
        activeEntryId={activeLoreEntryId}
        onSelectEntry={selectIn(activeLoreEntryId, setActiveLoreEntryId)}
      />
    ),
    notes: <Notes activeNoteId={activeNoteId} onSelectNote={selectIn(activeNoteId, setActiveNoteId)} />,
    chat: (
      <Chat
        activeConversationId={sidebar.activeChatConversationId}
        onSelectConversation={sidebar.setActiveChatConversationId}
      />
    ),
    search: <Search novelId={novelId} focusKey={searchFocusKey} />,
  };
  // The position in `tabs`, for example 2 for the chat. `OpenTabs` numbers its ids by the same
  // array, which is how `sidebar-tab-2` and `sidebar-tabpanel-2` refer to each other.
  const selected = tabs.findIndex((tab) => tab.panel === panel);
  return (
    <Box
      sx={{
        display: 'flex',
        flexDirection: 'column',
        flexGrow: 1,
        minHeight: 0,
        overflowY: 'auto',
        // The reserved gutter keeps the buttons still when a list gets a scrollbar. A chat has a scrollbar of its own.
        scrollbarGutter: panel === 'chat' ? 'auto' : 'stable',
      }}
    >
      {tabs.map((tab, index) => (
        <SidebarTabPanel key={tab.panel} value={selected} index={index}>
          {contents[tab.panel]}
        </SidebarTabPanel>
      ))}
    </Box>
  );
}

function CollapsedTabs({ choose }: Pick<SidebarTabs, 'choose'>) {
  const translate = useTexts();
  return (
    <Box sx={{ display: 'flex', flexDirection: 'column', gap: 0.5, p: 1 }}>
      {tabs.map(({ panel, icon: Icon, title, openAction }) => (
        <Button
          key={panel}
          fullWidth
          size="small"
          aria-label={translate(openAction)}
          onClick={() => {
            // The open sidebar has other buttons. By keyboard, the writer goes on there.
            focusAfterDeletion();
            // This also opens the sidebar, which removes the button that was just clicked.
            choose(panel);
          }}
          sx={{ flexDirection: 'column', height: 'auto', py: 1, fontSize: '0.7rem', color: 'text.secondary' }}
        >
          <Icon sx={{ fontSize: 20 }} />
          {translate(title)}
        </Button>
      ))}
    </Box>
  );
}
