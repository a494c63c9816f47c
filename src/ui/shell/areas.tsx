import type { ComponentType } from 'react';
import { matchPath } from 'react-router';
import { part } from '../kit/frame/lazy-parts';
import { PreferencesChangeRefresher, PromptChangeRefresher } from '../kit/records/refreshers';
import { NovelList } from '../novels/list/NovelList';
import { CheckSettingsDialog } from '../novels/settings/checks/CheckSettingsDialog';
import { novelSettingsTabs } from '../novels/settings/tabs';

/** The screens, panels, dialogs and providers that each area of the program adds to the frame. */

interface Screen {
  path: string;
  screen: ComponentType;
  /** The screens inside this one, at paths relative to it. The first is the default. */
  tabs?: { path: string; screen: ComponentType }[];
  /** Shown alone, without bars and sidebar. */
  isBare?: boolean;
}

/** The pages of the resource `novels`. Their list is the first screen, so its code is loaded with the frame. */
export const novelPages: { list: ComponentType; create?: ComponentType; show: ComponentType } = {
  list: NovelList,
  create: part(() => import('../novels/form/NovelCreate'), 'NovelCreate'),
  show: part(() => import('./NovelRecordPage'), 'NovelRecordPage'),
};

const DetachedChatWindowPage = part(
  () => import('../chat/window/DetachedChatWindowPage'),
  'DetachedChatWindowPage',
);
const ChatWindow = () => (
  <DetachedChatWindowPage>
    <CheckSettingsDialog />
  </DetachedChatWindowPage>
);

/** All other screens. Those below `/novels/:novelId/` belong to the open novel and get its bar, sidebar and history. */
export const screens: Screen[] = [
  {
    path: '/prompts',
    screen: part(() => import('../prompts/collection/PromptCollectionScreen'), 'PromptCollectionScreen'),
  },
  {
    path: '/tamberprompt-demo',
    screen: part(() => import('../prompts/demo/TamberPromptDemoPage'), 'TamberPromptDemoPage'),
  },
  { path: '/settings', screen: part(() => import('./settings/AppSettingsPage'), 'AppSettingsPage') },
  {
    path: '/novels/:novelId/manuscript',
    screen: part(() => import('../novels/ManuscriptLoader'), 'ManuscriptLoader'),
  },
  {
    path: '/novels/:novelId/manuscript/:view/*',
    screen: part(() => import('../manuscript/ManuscriptScreen'), 'ManuscriptScreen'),
  },
  {
    path: '/novels/:novelId/storyboard',
    screen: part(() => import('../novels/storyboard/StoryboardScreen'), 'StoryboardScreen'),
  },
  { path: '/novels/:novelId/lore', screen: part(() => import('../lore/LorePage'), 'LorePage') },
  {
    path: '/novels/:novelId/settings',
    screen: part(() => import('../novels/settings/NovelSettingsLayout'), 'NovelSettingsLayout'),
    tabs: novelSettingsTabs,
  },
  {
    path: '/novels/:novelId/revisions',
    screen: part(() => import('../revisions/NovelRevisionsScreen'), 'NovelRevisionsScreen'),
  },
  {
    path: '/novels/:novelId/diff',
    screen: part(() => import('../revisions/compare/RevisionCompareScreen'), 'RevisionCompareScreen'),
  },
  { path: '/chats', screen: part(() => import('../chat/lists/AllChatsPage'), 'AllChatsPage') },
  {
    path: '/novels/:novelId/chats',
    screen: part(() => import('../chat/lists/NovelChatsPage'), 'NovelChatsPage'),
  },
  { path: '/stopped', screen: part(() => import('./StoppedPage'), 'StoppedPage'), isBare: true },
  { path: '/chat-window/:novelId/:conversationId', screen: ChatWindow, isBare: true },
  { path: '/chat-window/:conversationId', screen: ChatWindow, isBare: true },
];

export const isOfNovel = ({ path, isBare }: Screen) => !isBare && path.startsWith('/novels/:novelId/');

export const isPageOfNovel = (pathname: string) =>
  screens.some((screen) => isOfNovel(screen) && matchPath({ path: screen.path, end: false }, pathname));

export const isBarePage = (pathname: string) =>
  screens.some(({ path, isBare }) => isBare && matchPath(path, pathname));

/** The page of the window with the floaters. */
export const FloatersOverlay = part(() => import('../floaters/FloatersOverlayPage'), 'FloatersOverlayPage');

/** The notices and listeners of every page. */
export const pageExtras: ComponentType[] = [
  part(() => import('./TextMenu'), 'TextMenu'),
  part(() => import('./SaveDialog'), 'SaveDialog'),
  part(() => import('./updates/UpdateNotice'), 'UpdateNotice'),
  part(() => import('../models/ModelChangeRefresher'), 'ModelChangeRefresher'),
  PromptChangeRefresher,
  PreferencesChangeRefresher,
  part(() => import('../textcheck/WritingCheckCard'), 'WritingCheckCard'),
  part(() => import('../textcheck/FieldRechecks'), 'FieldRechecks'),
  part(() => import('../textcheck/language-data/LanguageAssetProgressPanel'), 'LanguageAssetProgressPanel'),
  part(() => import('../chat/ChatChangeRefresher'), 'ChatChangeRefresher'),
  part(() => import('../chat/window/ChatMergeRequestListener'), 'ChatMergeRequestListener'),
];

/** The dialogs and notices of an open novel. */
export const novelDialogs: ComponentType[] = [
  part(() => import('../lore/LoreEntryDialog'), 'LoreEntryDialog'),
  part(() => import('../notes/NoteDialog'), 'NoteDialog'),
  part(() => import('../textcheck/language-data/NgramWarning'), 'NgramWarning'),
];

export const sidebarPanels = {
  lore: part(() => import('../lore/LoreSidebarList'), 'LoreSidebarList'),
  notes: part(() => import('../notes/NotesSidebar'), 'NotesSidebar'),
  chat: part(() => import('../chat/panel/ChatSidebar'), 'ChatSidebar'),
  search: part(() => import('../search/GlobalSearchSidebar'), 'GlobalSearchSidebar'),
};
