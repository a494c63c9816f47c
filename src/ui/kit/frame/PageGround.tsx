import { CssBaseline } from '@mui/material';
import { notifyManager, QueryClient } from '@tanstack/react-query';
import { type ReactNode, useEffect } from 'react';
import { AdminContext, useLocale } from 'react-admin';
import { texts } from '../../i18n';
import { darkTheme, lightTheme } from '../look/themes';
import { dataProvider } from '../records/data-provider';
import { keepNewestAnswers } from '../records/newest-answers';
import { pageStore } from './page-store';

/** The program is on this machine: a request never waits for a network, and a failed one says so at once. */
export const queryClient = keepNewestAnswers(
  new QueryClient({
    defaultOptions: {
      queries: { networkMode: 'always', retry: false },
      mutations: { networkMode: 'always' },
    },
  }),
);

// A timer may wait until the next answer has come too: whoever looks would never hear of the first.
notifyManager.setScheduler(queueMicrotask);

/** What every page stands on: the program's records, the writer's language and theme. */
export const PageGround = ({ children }: { children: ReactNode }) => (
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
    {children}
  </AdminContext>
);

/** Tells a screen reader how to pronounce the page. */
function SpokenLanguage() {
  const locale = useLocale() ?? 'en';
  useEffect(() => {
    document.documentElement.lang = locale;
  }, [locale]);
  return null;
}
