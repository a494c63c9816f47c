import { type ComponentType, useEffect, useState } from 'react';
import { texts } from '../../i18n';
import { AppErrorBoundary } from './AppErrorBoundary';

/** What of the pages is fetched apart from the first screen. */

const loads = new Map<string, () => Promise<unknown>>();

let firstPicture: Promise<void> | undefined;

/** What is fetched beside the first screen would hold its picture up. A window out of sight draws none. */
function untilFirstPicture(): Promise<void> {
  firstPicture ??= new Promise((resolve) => {
    new PerformanceObserver(() => resolve()).observe({ type: 'paint', buffered: true });
    setTimeout(resolve, 200);
  });
  return firstPicture;
}

/**
 * `part(() => import('./LorePage'), 'LorePage')`: fetched when first shown, or when the page has time. Where it
 * fails, the rest of the page goes on.
 */
export function part<Name extends string, Props extends object>(
  load: () => Promise<{ [name in Name]: ComponentType<Props> }>,
  name: Name,
): ComponentType<Props> {
  let fetched: ComponentType<Props> | undefined;
  const fetchPart = async () => {
    fetched = (await load())[name];
  };
  loads.set(name, fetchPart);
  // biome-ignore lint/correctness/noComponentHookFactories: a part is made once, when the module that names it loads
  function Fetched(props: Props) {
    const [Shown, setShown] = useState(() => fetched);
    useEffect(() => {
      if (Shown) return;
      const show = () => setShown(() => fetched);
      const fail = (error: unknown) =>
        setShown(() => {
          throw error;
        });
      untilFirstPicture().then(fetchPart).then(show, fail);
    }, [Shown]);
    return Shown && <Shown {...props} />;
  }
  return (props) => (
    <AppErrorBoundary translate={texts.translate}>
      <Fetched {...props} />
    </AppErrorBoundary>
  );
}

/** Has these parts at hand: they then show together with the page that they belong to. */
export const fetchParts = (...names: string[]) => Promise.all(names.map((name) => loads.get(name)?.()));

/** One after the other, while nothing else happens. */
export async function loadAllParts() {
  for (const load of loads.values()) {
    await new Promise((resolve) => requestIdleCallback(resolve, { timeout: 5000 }));
    await load().catch(() => {});
  }
}
