import './shell/fonts.css';
import { createRoot } from 'react-dom/client';
import { createHashRouter, RouterProvider } from 'react-router';
import { texts } from './i18n';
import { bridge } from './kit/bridge';
import { startCrashReports } from './kit/diagnostics/crash-reports';
import { crashReportEnvironment, isCrashReportingEnabled } from './kit/diagnostics/run-flags';
import { AppErrorBoundary } from './kit/frame/AppErrorBoundary';
import { AppRoot } from './shell/AppRoot';
import { keepClicks } from './shell/kept-clicks';
import { SearchIndexGate } from './shell/SearchIndexGate';
import { ignoreTypingInTexts } from './shell/typing-events';
import { installWindowErrorHandlers } from './shell/window-errors';

if (isCrashReportingEnabled()) {
  startCrashReports({ environment: crashReportEnvironment(), release: '1.0.7' });
}
installWindowErrorHandlers();
keepClicks();
bridge.unsentRequests.begin();

// Led there by a route of its own, the program would draw its first screen twice.
if (location.hash === '#/') history.replaceState(null, '', '#/novels');

// The browser fetches letters only once they are on the page, where the words would then get another width.
document.fonts.load('1em Roboto', texts.translate('system.nav.novels', { context: 'title' }));

/** One route around everything: only a data router can hold a navigation until the page is saved. */
const router = createHashRouter([
  {
    path: '*',
    element: (
      <AppErrorBoundary translate={texts.translate}>
        <SearchIndexGate>
          <AppRoot />
        </SearchIndexGate>
      </AppErrorBoundary>
    ),
  },
]);

const root = ignoreTypingInTexts(document.getElementById('root')!);
// A click is followed at once. As a transition the way would wait for everything else that the page still draws.
createRoot(root).render(<RouterProvider router={router} useTransitions={false} />);
