import { existsSync } from 'node:fs';

/** An application's window, not a browser's: nothing is fetched, asked or offered beside the page. */
export const BROWSER_MANNERS = [
  // By these a Linux desktop knows whose window it is.
  '--class=Tamberlyn',
  '--name=tamberlyn',
  '--no-first-run',
  // No page reaches a network or goes to another site: neither has a process of its own waiting for it.
  '--enable-features=OverlayScrollbar,NetworkServiceInProcess2',
  '--no-default-browser-check',
  '--no-pings',
  '--disable-background-networking',
  '--disable-breakpad',
  '--disable-component-update',
  '--disable-default-apps',
  '--disable-domain-reliability',
  '--disable-extensions',
  '--disable-features=Translate,MediaRouter,OptimizationHints,SpareRendererForSitePerProcess',
  '--disable-search-engine-choice-screen',
  '--disable-sync',
  '--hide-crash-restore-bubble',
  '--password-store=basic',
  '--use-mock-keychain',
  // After the last window it writes down what pages remember. The program ends it.
  '--keep-alive-for-test',
  // Pages leave more rubbish while a long novel opens than afterwards in an hour. By itself the browser keeps the room
  // for it, several times what the novel takes, until nobody has typed for half a minute. Now it tidies up when there is
  // two fifths more than was left the last time.
  '--js-flags=--max-semi-space-size=4 --heap-growing-percent=40',
  // Saving goes on while a window lies behind another one.
  '--disable-background-timer-throttling',
  '--disable-backgrounding-occluded-windows',
  '--disable-renderer-backgrounding',
  // It would look for a graphics card in software that plays one, keep 60 MB of that, and then draw without it.
  ...(hasGraphicsCard() ? [] : ['--disable-gpu', '--disable-software-rasterizer']),
  // Whatever the browser tries to reach by itself ends at a door that nobody can open.
  '--proxy-server=127.0.0.1:0',
  '--proxy-bypass-list=<-loopback>',
];

/** No spelling marks, no saved passwords, no filled-in forms. */
export const BROWSER_PREFERENCES = {
  browser: { enable_spellchecking: false },
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  webrtc: { ip_handling_policy: 'disable_non_proxied_udp' },
  autofill: { profile_enabled: false, credit_card_enabled: false },
};

/** Only Linux tells by its devices; elsewhere there always is one. */
function hasGraphicsCard(): boolean {
  return (
    process.platform !== 'linux' || ['dri', 'nvidiactl', 'dxg'].some((name) => existsSync(`/dev/${name}`))
  );
}
