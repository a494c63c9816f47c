import type { Area } from '#shared/channels/define';
import * as channels from '#shared/channels/index';
import { mindManners } from './manners';
import { pageArea } from './members';
import { pretendLanguages } from './pretended-languages';
import { environment, isAnswerDue, isOwnPage } from './transport';

const isTestBuild = environment.E2E_TEST_BUILD === '1';
const isProduction = environment.NODE_ENV === 'production' && !isTestBuild;
const isScripted = environment.E2E === '1';
const testHooksEnabled = isTestBuild || (isScripted && !isProduction);

function buildBridge(): Partial<channels.Bridge> {
  const areas = Object.entries(channels as Record<string, Area>);
  const { e2e, ...bridge } = Object.fromEntries(
    areas.map(([name, area]) => [name, pageArea(area)]),
  ) as channels.Bridge;
  if (!testHooksEnabled) return bridge;
  const { textCheck, members } = pretendLanguages(bridge.textCheck, bridge);
  return { ...bridge, textCheck, e2e: { ...e2e, ...members } };
}

/** Every object is there before the page's own scripts run, and stays as it is. */
function publish() {
  for (const [name, value] of Object.entries({ ...buildBridge(), isAnswerDue }))
    Object.defineProperty(globalThis, name, { value: Object.freeze(value), enumerable: true });
}

if (isOwnPage) {
  publish();
  mindManners();
  // The first number or date that a page writes takes long. While its scripts arrive it has the time, and afterwards none.
  setTimeout(() => new Intl.NumberFormat());
  if (isScripted) console.info('Scripted run', { isTestBuild, buildEnvironment: environment.NODE_ENV });
}
