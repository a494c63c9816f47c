import type { SvgIconComponent } from '@mui/icons-material';
import AutoStories from '@mui/icons-material/AutoStoriesOutlined';
import Forum from '@mui/icons-material/ForumOutlined';
import Search from '@mui/icons-material/Search';
import Article from '@mui/icons-material/StickyNote2Outlined';
import type { sidebarPanels } from '../areas';
import type { LabelMode } from './tab-labels';

export interface SidebarTab {
  panel: keyof typeof sidebarPanels;
  icon: SvgIconComponent;
  /** The name of the tab for screen readers. */
  name: string;
  /** The text of the button on the collapsed sidebar. */
  title: string;
  /** The name of that button for screen readers. */
  openAction: string;
  /** The key of the label in each mode. Without a label, the tab shows only its icon. */
  labels: { [Mode in LabelMode]?: string };
}

const key = (name: string) => `system.novelSidebar.${name}`;

export const tabs: [SidebarTab, ...SidebarTab[]] = [
  {
    panel: 'lore',
    icon: AutoStories,
    name: key('loreEntries'),
    title: key('lore'),
    openAction: key('openLoreTab_action_command'),
    labels: { full: key('lore'), chatIcon: key('lore'), compact: key('loreShort') },
  },
  {
    panel: 'notes',
    icon: Article,
    name: key('notes'),
    title: key('notes'),
    openAction: key('openNotesTab_action_command'),
    labels: { full: key('notes'), chatIcon: key('notes'), compact: key('notesShort') },
  },
  {
    panel: 'chat',
    icon: Forum,
    name: key('chat'),
    title: key('chat'),
    openAction: key('openChatTab_action_command'),
    labels: { full: key('chat') },
  },
  {
    panel: 'search',
    icon: Search,
    name: 'search.sidebar.tab_title',
    title: 'search.sidebar.tab_title',
    openAction: key('openSearchTab_action_command'),
    labels: {},
  },
];
