/*
 * Turns the channel map into the globals through which the page's scripts reach the program.
 * Nothing happens on a page that is not the program's own. Elsewhere the globals are defined
 * first, then the browser's defaults are overridden, and the slow first uses wait for the
 * document's next state.
 */
import type { Area } from '#shared/channels/define';
import * as channels from '#shared/channels/index';
import { overrideBrowserDefaults } from './browser-defaults';
import { mockLanguageAssets } from './mock-language-assets';
import { pageArea } from './page-area';
import { environment, isAnswerDue, isOwnPage, lastRequest } from './transport';

const isTestBuild = environment.E2E_TEST_BUILD === '1';
const isScripted = environment.E2E === '1';
/**
 * A test build has the hooks whatever NODE_ENV says. A scripted run has them only outside
 * production, and an unset NODE_ENV counts as outside.
 */
const testHooksEnabled = isTestBuild || (isScripted && environment.NODE_ENV !== 'production');

function buildBridge(): Partial<channels.Bridge> {
  const areas = Object.entries(channels as Record<string, Area>);
  const { e2e, ...bridge } = Object.fromEntries(
    areas.map(([name, area]) => [name, pageArea(area)]),
  ) as channels.Bridge;
  // The e2e area was split off above, so ordinary pages never see it.
  if (!testHooksEnabled) return bridge;
  const { textCheck, testCalls } = mockLanguageAssets(bridge.textCheck, bridge);
  return { ...bridge, textCheck, e2e: { ...e2e, ...testCalls } };
}

/** Defines the bridge's objects as read-only globals before the page's own scripts run. */
function publish() {
  // Freezing is shallow: an area's members cannot be replaced.
  for (const [name, value] of Object.entries({ ...buildBridge(), isAnswerDue, lastRequest }))
    Object.defineProperty(globalThis, name, { value: Object.freeze(value), enumerable: true });
}

/** Uses what is slow at its first use, while the page waits for its scripts. */
function prepareBrowser() {
  new Intl.NumberFormat().format(0);
  new Intl.DateTimeFormat(undefined, { weekday: 'long', hour: 'numeric' }).format(0);
  localStorage.getItem('');
  matchMedia('print');
}

if (isOwnPage) {
  publish();
  overrideBrowserDefaults();
  document.addEventListener('readystatechange', prepareBrowser, { once: true });
  if (isScripted) console.info('Scripted run', { isTestBuild, buildEnvironment: environment.NODE_ENV });
}
