/*
 * Requests the list of novels as soon as the module loads, then chooses by the path what the
 * window shows. The floaters overlay is rendered alone, without the providers; other paths get the
 * constant `pages` element. Within it, `Screens` renders bare pages without a layout and gives the
 * others to `LayoutChooser`, as one tree for the pages of a novel and one for the rest. Both trees
 * are built once from the table of `screens`.
 */
import { useEffect } from 'react';
import { NotFound, Notification, Resource } from 'react-admin';
import { Navigate, Route, UNSAFE_RouteContext as RouteContext, Routes, useLocation } from 'react-router';
import { bridge } from '../kit/bridge';
import { loadAllParts, part } from '../kit/frame/lazy-parts';
import { PageProviders, queryClient } from '../kit/frame/PageProviders';
import { UIStateProvider } from '../kit/frame/UIStateProvider';
import { fetchCovers } from '../novels/covers';
import { novelListDefaultSort } from '../novels/list/NovelList';
import { FloatersOverlay, isBarePage, isOfNovel, novelPages, pageExtras, screens } from './areas';
import { useF6Navigation } from './bars/f6-navigation';
import { useCloseMenusOnNavigation } from './close-menus-on-navigation';
import { LayoutChooser } from './LayoutChooser';
import { MainLayout } from './MainLayout';
import { UpdateStatusProvider } from './updates/UpdateStatusProvider';

/**
 * The query of the list of novels, as react-admin sends it. It starts before the first render, to show the list at
 * once.
 */
const novelListParams = { pagination: { page: 1, perPage: 10 }, sort: novelListDefaultSort, filter: {} };
// The key must equal the one that react-admin builds for this list, or the list would not find the
// answer and would fetch it again. `prefetchQuery` does not throw, so after a failure the list
// simply makes its own request.
queryClient.prefetchQuery({
  queryKey: ['novels', 'getList', novelListParams],
  // `fetchCovers` is not awaited, so the covers do not hold back the list.
  queryFn: async () => {
    const novels = await bridge.novels.getList(novelListParams);
    fetchCovers(novels.data);
    return novels;
  },
});

const NovelLayout = part(() => import('./NovelLayout'), 'NovelLayout');

export function AppRoot() {
  const { pathname } = useLocation();
  if (pathname.startsWith('/floaters-overlay')) return <FloatersOverlay />;
  return pages;
}

function Pages() {
  // An effect runs after the first commit, so loading the remaining parts does not delay the first
  // render.
  useEffect(() => {
    loadAllParts();
  }, []);
  return (
    <UIStateProvider>
      <UpdateStatusProvider>
        <PageProviders>
          <Screens />
          {pageExtras.map((Extra, index) => (
            <Extra key={index} />
          ))}
          <Notification />
        </PageProviders>
      </UpdateStatusProvider>
    </UIStateProvider>
  );
}

/**
 * A constant element: after a navigation, React renders only those of its components that use the location. The empty
 * route stands for the router's own, which changes at every navigation. Both together save 8 ms when a novel opens.
 */
const pages = (
  <RouteContext value={{ outlet: null, matches: [], isDataRoute: false }}>
    <Pages />
  </RouteContext>
);

function Screens() {
  const { pathname } = useLocation();
  // These hooks stand before the check for bare pages, so they work there too and run in the same
  // order on every path.
  useCloseMenusOnNavigation(pathname);
  useF6Navigation();
  if (isBarePage(pathname)) return <Routes>{routes(screens.filter((screen) => screen.isBare))}</Routes>;
  return <LayoutChooser ofNovel={pagesOfNovel} others={otherPages} />;
}

const screensOfNovel = screens.filter(isOfNovel);
const pagesOfNovel = (
  <NovelLayout>
    <Routes>{routes(screensOfNovel)}</Routes>
  </NovelLayout>
);
/**
 * The router ranks routes by how specific they are and not by their order, so `*` matches only
 * what no other route does. `replace` keeps `/` out of the history; otherwise, going back would
 * lead to the redirect again.
 */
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

/**
 * Call this as a function and do not turn it into a component: `Routes` accepts only `Route`
 * elements and fragments as children. A screen with tabs redirects from its own path to the first
 * tab. Its tabs are nested routes, so the screen must render an outlet for them to appear.
 */
function routes(routedScreens: typeof screens) {
  return routedScreens.map(({ path, screen: Screen, tabs = [] }) => (
    <Route key={path} path={path} element={<Screen />}>
      {tabs[0] && <Route index element={<Navigate to={tabs[0].path} replace />} />}
      {tabs.map(({ path, screen: Tab }) => (
        <Route key={path} path={path} element={<Tab />} />
      ))}
    </Route>
  ));
}
