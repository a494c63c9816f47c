import './shell/fonts.css';
// All pages need it: it receives each key and click before them.
import './kit/keys/input';
import './kit/keys/dropped-words';
import { createRoot } from 'react-dom/client';
import { createHashRouter, RouterProvider } from 'react-router';
import { texts } from './i18n';
import { bridge } from './kit/bridge';
import { startCrashReports } from './kit/diagnostics/crash-reports';
import { AppErrorBoundary } from './kit/frame/AppErrorBoundary';
import { AppRoot } from './shell/AppRoot';
import { SearchIndexGate } from './shell/SearchIndexGate';
import { installWindowErrorHandlers } from './shell/window-errors';

startCrashReports({ environment: import.meta.env.MODE, release: '1.0.7' });
installWindowErrorHandlers();
bridge.unsentRequests.begin();

// With a redirect in the router, the first screen would render twice.
if (location.hash === '#/') history.replaceState(null, '', '#/novels');

// The font must be there before the first text is drawn. Otherwise the text would change its width when it arrives, and
// move the buttons beside it.
await document.fonts.load('1em Roboto', texts.translate('system.nav.novels_title')).catch(console.error);

// Each screen scrolls to its own place. The browser would do so once more.
history.scrollRestoration = 'manual';

/** A single route around the whole page. Only a data router can delay a navigation until everything is saved. */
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

// As a transition, a navigation would wait for everything that the page is still rendering.
createRoot(document.getElementById('root')!).render(
  <RouterProvider router={router} useTransitions={false} />,
);
