/*
 * Draws the window's own minimise, maximise and close buttons when the media query finds a
 * frameless window and the platform is not a Mac. The click handlers call the bridge, and the
 * maximised state comes back from it in three ways: the first query, the change events and the
 * answer to a toggle. That state picks the icon and name of the middle button.
 */
import { Box, ButtonBase, SvgIcon, useMediaQuery } from '@mui/material';
import { type ReactNode, useEffect, useState } from 'react';
import { useTexts } from '../../i18n/use-texts';
import { bridge } from '../bridge';
import { framelessWindow, isMacPlatform } from '../platform';
import { noDrag } from './WindowTitleBar';

const minimizeIcon = 'M4 11.25h16v1.5H4z';
/**
 * Two squares, one inside the other: 14 units wide from 5, and 11 wide from 6.5. The even-odd fill
 * leaves the inner one empty, which gives a frame 1.5 thick.
 */
const maximizeIcon = 'M5 5h14v14H5zM6.5 6.5v11h11v-11z';
const restoreIcon = 'M8 4h12v12h-3v-1.5h1.5v-9h-9V7H8zM4 8h12v12H4zm1.5 1.5v9h9v-9z';

/** The buttons for minimising, maximising and closing a window that has none from the system. */
export function WindowControlButtons() {
  // With `noSsr` the first render already has the real answer, where it would otherwise start with
  // false and show the buttons a moment later.
  const isFrameless = useMediaQuery(framelessWindow, { noSsr: true });
  return isFrameless && !isMacPlatform() ? <Buttons /> : null;
}

function Buttons() {
  const translate = useTexts();
  const [isMaximized, setIsMaximized] = useState(false);
  const { windowControls } = bridge;
  useEffect(() => {
    windowControls.getState().then(
      (state) => setIsMaximized(state.isMaximized),
      // Without an answer, the button offers to maximise until the window reports a change.
      () => {},
    );
    // The returned function ends the subscription when the buttons unmount. They are a component
    // of their own, so nothing is queried or subscribed while they are hidden.
    return windowControls.onMaximizeChange(setIsMaximized);
  }, []);
  const toggle = async () => setIsMaximized((await windowControls.toggleMaximize()).isMaximized);

  return (
    <Box sx={{ display: 'flex', gap: 0.5, ...noDrag }}>
      <ControlButton
        name={translate('system.windowControls.minimizeWindow')}
        onClick={() => windowControls.minimize()}
      >
        <Drawing path={minimizeIcon} />
      </ControlButton>
      <ControlButton
        name={translate(`system.windowControls.${isMaximized ? 'restoreWindow' : 'maximizeWindow'}`)}
        onClick={toggle}
      >
        <Drawing path={isMaximized ? restoreIcon : maximizeIcon} />
      </ControlButton>
      <ControlButton
        name={translate('system.windowControls.closeWindow')}
        onClick={() => windowControls.close()}
        isClose
      >
        <span style={{ fontSize: 22, lineHeight: 1, pointerEvents: 'none' }}>×</span>
      </ControlButton>
    </Box>
  );
}

/**
 * The drawing ignores the pointer, so the button itself is the target of each click.
 */
const Drawing = ({ path }: { path: string }) => (
  <SvgIcon sx={{ fontSize: 16, pointerEvents: 'none' }}>
    <path fillRule="evenodd" d={path} />
  </SvgIcon>
);

function ControlButton(props: { name: string; onClick: () => void; isClose?: boolean; children: ReactNode }) {
  const hover = props.isClose
    ? { backgroundColor: 'error.main', color: 'error.contrastText' }
    : { backgroundColor: 'action.hover' };
  return (
    <ButtonBase
      aria-label={props.name}
      onClick={props.onClick}
      sx={{ width: 32, height: 32, borderRadius: 1, '&:hover': hover }}
    >
      {props.children}
    </ButtonBase>
  );
}
