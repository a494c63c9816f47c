import { existsSync } from 'node:fs';

/** Flags that turn the browser into an application's window: it fetches, asks and offers nothing by itself. */
export const BROWSER_FLAGS = [
  // The window's class and name, by which a Linux desktop groups windows and finds their icon.
  '--class=Tamberlyn',
  '--name=tamberlyn',
  '--no-first-run',
  // The network service runs inside the browser's process: pages never use it, so that a process of its own is wasted.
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
  // The browser stays after its last window has closed, to write its local storage. The program ends it.
  '--keep-alive-for-test',
  // The local storage is written a second after a change, not up to a minute. It holds messages that were not sent yet.
  '--enable-aggressive-domstorage-flushing',
  // The heap limits make pages collect garbage early. While a long novel opens they produce several times what it
  // needs, and by default the browser keeps that memory until nobody has typed for half a minute.
  '--js-flags=--max-semi-space-size=4 --heap-growing-percent=40',
  // Timers keep running in hidden windows, so that saving goes on.
  '--disable-background-timer-throttling',
  '--disable-backgrounding-occluded-windows',
  '--disable-renderer-backgrounding',
  // Without a graphics card the browser would start a software renderer that takes 60 MB, and then draw without it.
  ...(hasGraphicsCard() ? [] : ['--disable-gpu', '--disable-software-rasterizer']),
];

/**
 * Settings that turn off the browser's spelling marks, saved passwords, filled-in forms and ways past the proxy. Its own
 * colours show until the first page does: dark ones (2), or those of the system (0).
 */
export const browserPreferences = (isDark: boolean) => ({
  browser: { enable_spellchecking: false, theme: { color_scheme2: isDark ? 2 : 0 } },
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  webrtc: { ip_handling_policy: 'disable_non_proxied_udp' },
  autofill: { profile_enabled: false, credit_card_enabled: false },
});

/** Linux lists graphics cards among its devices. Other systems always have one. */
function hasGraphicsCard(): boolean {
  return (
    process.platform !== 'linux' || ['dri', 'nvidiactl', 'dxg'].some((name) => existsSync(`/dev/${name}`))
  );
}
