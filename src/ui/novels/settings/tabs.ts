/*
 * Lists the tabs of the novel settings with their path, text key, icon and screen. Each screen is
 * given to part as a dynamic import together with the name of the component that the module
 * exports. Renaming such a component therefore means changing its string here too.
 */
import EditNoteOutlined from '@mui/icons-material/EditNoteOutlined';
import FileDownloadOutlined from '@mui/icons-material/FileDownloadOutlined';
import InfoOutlined from '@mui/icons-material/InfoOutlined';
import LabelOutlined from '@mui/icons-material/LabelOutlined';
import Spellcheck from '@mui/icons-material/Spellcheck';
import { part } from '../../kit/frame/lazy-parts';

/**
 * Exported by itself and also used in the list below, so both uses share one component. It must
 * stand above the list, which reads it as soon as the module loads.
 */
export const CheckSettings = part(
  () => import('./checks/NovelSpellcheckSettings'),
  'NovelSpellcheckSettings',
);

/** The tabs of a novel's settings, in their order. */
export const novelSettingsTabs = [
  {
    path: 'meta',
    label: 'novels.settings.metaTab',
    icon: InfoOutlined,
    screen: part(() => import('./NovelMetaSettings'), 'NovelMetaSettings'),
  },
  {
    path: 'writing',
    label: 'novels.settings.writingTab',
    icon: EditNoteOutlined,
    screen: part(() => import('./writing/NovelWritingSettings'), 'NovelWritingSettings'),
  },
  {
    path: 'spellcheck',
    label: 'editor.novelEditor.appBar.spellcheckQuickAccess',
    icon: Spellcheck,
    screen: CheckSettings,
  },
  {
    path: 'labels',
    label: 'novels.settings.labelsTab',
    icon: LabelOutlined,
    screen: part(() => import('./labels/LabelManager'), 'LabelManager'),
  },
  {
    path: 'export',
    label: 'novels.settings.exportTab',
    icon: FileDownloadOutlined,
    screen: part(() => import('./export/NovelExportSettings'), 'NovelExportSettings'),
  },
];
