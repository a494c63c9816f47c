import type { Area } from '#shared/channels/define';
import * as channels from '#shared/channels/index';
import { mindManners } from './manners';
import { pageArea } from './members';
import { environment, isOwnPage } from './transport';

const isTestBuild = environment.E2E_TEST_BUILD === '1';
const isProduction = environment.NODE_ENV === 'production' && !isTestBuild;
const isScripted = environment.E2E === '1';
const testHooksEnabled = isTestBuild || (isScripted && !isProduction);

/** Every object is there before the page's own scripts run, and stays as it is. */
function publish() {
  for (const [name, area] of Object.entries(channels as Record<string, Area>)) {
    if (name === 'e2e' && !testHooksEnabled) continue;
    Object.defineProperty(globalThis, name, { value: Object.freeze(pageArea(area)), enumerable: true });
  }
}

if (isOwnPage) {
  publish();
  mindManners();
  if (isScripted) console.info('Scripted run', { isTestBuild, buildEnvironment: environment.NODE_ENV });
}
