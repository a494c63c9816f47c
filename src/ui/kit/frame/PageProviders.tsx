import { CssBaseline } from '@mui/material';
import { notifyManager, QueryClient } from '@tanstack/react-query';
import { type ReactNode, useEffect } from 'react';
import { AdminContext, useLocale } from 'react-admin';
import { texts } from '../../i18n';
import { HoverTexts } from '../look/HoverTexts';
import { darkTheme, lightTheme } from '../look/themes';
import { dataProvider } from '../records/data-provider';
import { pageStore } from './page-store';

/** The cache of the page's data. The program runs on this machine, so requests need no network and no retries. */
export const queryClient = new QueryClient({
  defaultOptions: {
    queries: { networkMode: 'always', retry: false },
    mutations: { networkMode: 'always' },
  },
});

// By default, a timer notifies components. A change of the page would end before the records that contain it appear.
notifyManager.setScheduler(queueMicrotask);

/** Provides the program's records, the language and the theme for every page. */
export const PageProviders = ({ children }: { children: ReactNode }) => (
  <AdminContext
    dataProvider={dataProvider}
    i18nProvider={texts}
    store={pageStore}
    queryClient={queryClient}
    lightTheme={lightTheme}
    darkTheme={darkTheme}
  >
    <CssBaseline enableColorScheme />
    <SpokenLanguage />
    <HoverTexts />
    {children}
  </AdminContext>
);

/** Sets the language of the page, which screen readers need for the pronunciation. */
function SpokenLanguage() {
  const locale = useLocale() ?? 'en';
  useEffect(() => {
    document.documentElement.lang = locale;
  }, [locale]);
  return null;
}
