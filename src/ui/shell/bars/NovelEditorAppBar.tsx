import Dashboard from '@mui/icons-material/Dashboard';
import Edit from '@mui/icons-material/Edit';
import Forum from '@mui/icons-material/Forum';
import Settings from '@mui/icons-material/Settings';
import { Box, Button, Fade, type Theme } from '@mui/material';
import { alpha } from '@mui/material/styles';
import { visuallyHidden } from '@mui/utils';
import { useMatch } from 'react-router';
import { useTexts } from '../../i18n/use-texts';
import { inTightBar, noDrag, WindowTitleBar } from '../../kit/bars/WindowTitleBar';
import { useNovelEditorLayout } from '../../kit/frame/NovelEditorLayout';
import { useUIState } from '../../kit/frame/UIStateProvider';
import { returnToWriting } from '../../kit/keys/focus-new-field';
import { useLink } from '../../kit/link';
import { Tooltip } from '../../kit/look/Tooltip';
import { useOpenNovelId } from '../../kit/open-novel-id';
import { useOpenNovel } from '../../novel/NovelEditorProvider';
import { UndoRedoButtons } from '../undo/UndoRedoButtons';
import { useLastNovelAddress } from './BackToNovel';
import { BarEnd } from './BarEnd';
import { NovelQuickSwitcher } from './NovelQuickSwitcher';

const modes = [
  { name: 'write', path: 'manuscript', icon: Edit },
  { name: 'storyboard', path: 'storyboard', icon: Dashboard },
  { name: 'settings', path: 'settings', icon: Settings },
  { name: 'chats', path: 'chats', icon: Forum },
];

/** The bar of an open novel, beside the sidebar. */
export function NovelEditorAppBar() {
  const translate = useTexts();
  useLastNovelAddress();
  const novelId = useOpenNovelId();
  const { isSidebarOpen } = useUIState();
  const { isResizing } = useNovelEditorLayout();
  return (
    <WindowTitleBar
      appBarSx={(theme) => ({
        marginLeft: 'var(--ra-sidebar-width, 0px)',
        width: 'calc(100% - var(--ra-sidebar-width, 0px))',
        transition: isResizing
          ? 'none'
          : theme.transitions.create(['width', 'margin'], {
              easing: theme.transitions.easing.sharp,
              duration: theme.transitions.duration.enteringScreen,
            }),
      })}
      toolbarSx={{ maxWidth: 1320 }}
      left={
        <Box sx={{ display: 'flex', alignItems: 'center', gap: 1.5, minWidth: 0 }}>
          {!isSidebarOpen && (
            <Fade in>
              <Box sx={novelPlace}>
                <OpenNovel />
              </Box>
            </Fade>
          )}
          <Box component="nav" sx={modesLook}>
            {modes.map((mode) => (
              <ModeButton key={mode.name} mode={mode} novelId={novelId} />
            ))}
          </Box>
        </Box>
      }
      right={
        <BarEnd supportTooltip={translate('system.supportMenu.settings_title')}>
          <UndoRedoButtons />
        </BarEnd>
      }
    />
  );
}

/** A component of its own, so that a change in the novel does not render the whole bar again. */
const OpenNovel = () => (
  <NovelQuickSwitcher size="compact" fullWidth currentNovelTitle={useOpenNovel()?.title} />
);

function ModeButton({ mode, novelId }: { mode: (typeof modes)[number]; novelId: string | null }) {
  const text = useTexts('editor.novelEditor.appBar');
  const isActive = useMatch(`/novels/:novelId/${mode.path}/*`) !== null;
  const link = useLink(`/novels/${novelId}/${mode.path}`, {
    before: () => mode.name === 'write' && returnToWriting(),
  });
  const title = text(`${mode.name}_title`);
  const action = text(`${mode.name}Mode_action_command`);
  const Icon = mode.icon;
  return (
    <Tooltip title={isActive ? title : action}>
      <Button
        {...link}
        disabled={!novelId}
        className="main-nav-button"
        aria-label={action}
        aria-current={isActive ? 'page' : undefined}
        variant={isActive ? 'contained' : 'outlined'}
        sx={isActive ? activeMode : inactiveMode}
      >
        <Icon sx={[{ fontSize: 20 }, !isActive && { [withTitles]: { visibility: 'hidden' } }]} />
        <Box
          component="span"
          sx={{
            display: 'none',
            [withTitles]: { display: 'inline', visibility: isActive ? 'hidden' : 'visible' },
          }}
        >
          {title}
        </Box>
      </Button>
    </Tooltip>
  );
}

/** The width below which the novel's title is hidden. Only a few letters of it would fit. */
const withoutNovel = '@container (max-width: 600px)';
/** The width is fixed, so that nothing moves when the title is loaded. */
const novelPlace = {
  width: 240,
  minWidth: 0,
  [withoutNovel]: { width: 'auto', '.current-novel': visuallyHidden },
};
/** The width from which the modes have titles beside their icons. */
const withTitles = '@container (min-width: 700px)';

const modesLook = {
  display: 'flex',
  flexShrink: 0,
  gap: '10px',
  // Buttons that do not fit wrap to a second line. It is hidden until the keyboard focus reaches it.
  [inTightBar]: { flexShrink: 1, flexWrap: 'wrap', gap: '2px', height: 42, p: '2px', overflow: 'hidden' },
};

const modeLook = {
  ...noDrag,
  padding: '6px 10px',
  minWidth: 44,
  [inTightBar]: { px: '7px', minWidth: 36 },
  // Title and icon share one grid cell, so that the width of a button is the same whichever of them is shown.
  [withTitles]: {
    display: 'inline-grid',
    placeItems: 'center',
    padding: '6px 16px',
    minWidth: 64,
    '& > *': { gridArea: '1 / 1' },
  },
};
const activeMode = { ...modeLook, border: 1, borderColor: 'divider' };
const inactiveMode = (theme: Theme) => {
  const isDark = theme.palette.mode === 'dark';
  return {
    ...modeLook,
    color: 'text.primary',
    backgroundColor: 'background.paper',
    borderColor: alpha(isDark ? '#ffffff' : '#000000', 0.5),
  };
};
