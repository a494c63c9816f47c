import { QueryClient } from '@tanstack/react-query';
import { type ComponentType, Suspense, useEffect } from 'react';
import { AdminContext, AdminUI, CustomRoutes, Resource } from 'react-admin';
import { Navigate, Route, useLocation } from 'react-router';
import { texts } from '../i18n';
import { floatersOverlay, novelPages, pageFixtures, pageProviders, screens } from './areas';
import { dataProvider } from './data-provider';
import { LayoutChooser } from './LayoutChooser';
import { Nested } from './Nested';
import { pageStore } from './page-store';
import { loadAllParts } from './parts';
import { darkTheme, lightTheme } from './themes';
import { UIStateProvider } from './UIStateProvider';
import { UpdateNotice } from './updates/UpdateNotice';
import { UpdateStatusProvider } from './updates/UpdateStatusProvider';

/** The program is on this machine: a request never waits for a network, and a failed one says so at once. */
const queryClient = new QueryClient({
  defaultOptions: { queries: { networkMode: 'always', retry: false }, mutations: { networkMode: 'always' } },
});

/** In milliseconds. The code of the other screens comes after it. */
const TIME_FOR_FIRST_SCREEN = 1000;

export function AppRoot() {
  const { pathname } = useLocation();
  const Overlay: ComponentType | null = floatersOverlay;
  if (pathname.startsWith('/floaters-overlay')) return Overlay && <Overlay />;
  return <Pages />;
}

function Pages() {
  useEffect(() => {
    const timer = setTimeout(loadAllParts, TIME_FOR_FIRST_SCREEN);
    return () => clearTimeout(timer);
  }, []);
  return (
    <UIStateProvider>
      <UpdateStatusProvider>
        <AdminContext
          dataProvider={dataProvider}
          i18nProvider={texts}
          store={pageStore}
          queryClient={queryClient}
          lightTheme={lightTheme}
          darkTheme={darkTheme}
        >
          <Nested wrappers={pageProviders}>
            <AdminUI
              layout={LayoutChooser}
              title="Tamberlyn"
              loginPage={false}
              authCallbackPage={false}
              disableTelemetry
            >
              <CustomRoutes>
                <Route path="/" element={<Navigate to="/novels" replace />} />
                {routes(screens.filter((screen) => !screen.isBare))}
              </CustomRoutes>
              <CustomRoutes noLayout>{routes(screens.filter((screen) => screen.isBare))}</CustomRoutes>
              <Resource name="novels" {...novelPages} />
            </AdminUI>
            <UpdateNotice />
            {pageFixtures.map((Fixture, index) => (
              <Fixture key={index} />
            ))}
          </Nested>
        </AdminContext>
      </UpdateStatusProvider>
    </UIStateProvider>
  );
}

const shown = (Screen: ComponentType) => (
  <Suspense fallback={null}>
    <Screen />
  </Suspense>
);

function routes(places: typeof screens) {
  return places.map(({ path, screen, tabs = [] }) => (
    <Route key={path} path={path} element={shown(screen)}>
      {tabs[0] && <Route index element={<Navigate to={tabs[0].path} replace />} />}
      {tabs.map((tab) => (
        <Route key={tab.path} path={tab.path} element={shown(tab.screen)} />
      ))}
    </Route>
  ));
}
