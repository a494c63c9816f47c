import { useEffect, useState } from 'react';
import { NotFound, Notification, Resource } from 'react-admin';
import { Navigate, Route, UNSAFE_RouteContext as RouteContext, Routes, useLocation } from 'react-router';
import { bridge } from '../kit/bridge';
import { loadAllParts, part } from '../kit/frame/lazy-parts';
import { PageGround, queryClient } from '../kit/frame/PageGround';
import { UIStateProvider } from '../kit/frame/UIStateProvider';
import { fetchCovers } from '../novels/covers';
import { novelListDefaultSort } from '../novels/list/NovelList';
import { FloatersOverlay, isBarePage, isOfNovel, novelPages, pageFixtures, screens } from './areas';
import { useBarKey } from './bars/bar-key';
import { LayoutChooser } from './LayoutChooser';
import { MainLayout } from './MainLayout';
import { useMenusOfPage } from './menus-of-page';
import { Tooltips } from './Tooltips';
import { UpdateStatusProvider } from './updates/UpdateStatusProvider';

/** Asked before there is a screen, in the frame's own words: the shelf is then drawn once, with its novels. */
const shelf = { pagination: { page: 1, perPage: 10 }, sort: novelListDefaultSort, filter: {} };
queryClient.prefetchQuery({
  queryKey: ['novels', 'getList', shelf],
  queryFn: async () => {
    const novels = await bridge.novels.getList(shelf);
    fetchCovers(novels.data);
    return novels;
  },
});

const NovelLayout = part(() => import('./NovelLayout'), 'NovelLayout');
const UpdateNotice = part(() => import('./updates/UpdateNotice'), 'UpdateNotice');

/** In milliseconds. */
const TIME_FOR_FIRST_SCREEN = 1000;

export function AppRoot() {
  const { pathname } = useLocation();
  if (pathname.startsWith('/floaters-overlay')) return <FloatersOverlay />;
  return pages;
}

function Pages() {
  const isFirstScreenUp = useFirstScreenTime();
  return (
    <UIStateProvider>
      <UpdateStatusProvider>
        <PageGround>
          <Screens />
          <Notification />
          <Tooltips />
          {isFirstScreenUp && <UpdateNotice />}
          {pageFixtures.map((Fixture, index) => (
            <Fixture key={index} />
          ))}
        </PageGround>
      </UpdateStatusProvider>
    </UIStateProvider>
  );
}

/** True once the first screen had its time. What does not belong to it comes now. */
function useFirstScreenTime() {
  const [isOver, setIsOver] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => {
      setIsOver(true);
      loadAllParts();
    }, TIME_FOR_FIRST_SCREEN);
    return () => clearTimeout(timer);
  }, []);
  return isOver;
}

/** The routes of the pages begin here. What stands above them changes with every step. */
const top = { outlet: null, matches: [], isDataRoute: false };

/** The same element for ever: at a new location only those render again who look at it. */
const pages = (
  <RouteContext value={top}>
    <Pages />
  </RouteContext>
);

function Screens() {
  const { pathname } = useLocation();
  useMenusOfPage(pathname);
  useBarKey();
  if (isBarePage(pathname)) return <Routes>{routes(screens.filter((screen) => screen.isBare))}</Routes>;
  return <LayoutChooser ofNovel={pagesOfNovel} others={otherPages} />;
}

const screensOfNovel = screens.filter(isOfNovel);
const pagesOfNovel = (
  <NovelLayout>
    <Routes>{routes(screensOfNovel)}</Routes>
  </NovelLayout>
);
const otherPages = (
  <MainLayout>
    <Routes>
      <Route path="/" element={<Navigate to="/novels" replace />} />
      {routes(screens.filter((screen) => !screen.isBare && !isOfNovel(screen)))}
      <Route path="/novels/*" element={<Resource name="novels" {...novelPages} />} />
      <Route path="*" element={<NotFound />} />
    </Routes>
  </MainLayout>
);

function routes(places: typeof screens) {
  return places.map(({ path, screen: Screen, tabs = [] }) => (
    <Route key={path} path={path} element={<Screen />}>
      {tabs[0] && <Route index element={<Navigate to={tabs[0].path} replace />} />}
      {tabs.map(({ path, screen: Tab }) => (
        <Route key={path} path={path} element={<Tab />} />
      ))}
    </Route>
  ));
}
