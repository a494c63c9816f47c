import { Layout, type LayoutProps } from 'react-admin';
import { matchPath, useLocation } from 'react-router';
import { MainAppBar } from './bars/MainAppBar';

const wideScreens = ['/prompts', '/chats'];
const nothing = () => null;

/** The frame of every page outside a novel. */
export function MainLayout(props: LayoutProps) {
  const { pathname } = useLocation();
  const isWide = wideScreens.some((screen) => matchPath(screen, pathname));
  return (
    <Layout
      {...props}
      appBar={MainAppBar}
      menu={nothing}
      sidebar={nothing}
      sx={{
        minWidth: 0,
        '& .RaLayout-appFrame': { mt: { xs: '56px', sm: '70px' } },
        '& .RaLayout-content': { width: '100%', maxWidth: isWide ? 1280 : 960, mx: 'auto', px: 2, pb: 4 },
      }}
    />
  );
}
