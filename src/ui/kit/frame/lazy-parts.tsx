import { type ComponentType, useEffect, useState } from 'react';
import { texts } from '../../i18n';
import { AppErrorBoundary } from './AppErrorBoundary';

/** The parts of the pages whose code is not loaded with the first screen, by name. */
const loads = new Map<string, () => Promise<unknown>>();

let firstPaint: Promise<void> | undefined;

/**
 * Waits for the first paint. Loading more code before it would delay the first screen by a quarter of the start. A hidden
 * window never paints, hence the timeout.
 */
function untilFirstPaint(): Promise<void> {
  firstPaint ??= new Promise((resolve) => {
    new PerformanceObserver(() => resolve()).observe({ type: 'paint', buffered: true });
    setTimeout(resolve, 200);
  });
  return firstPaint;
}

/**
 * Makes a component whose code is loaded when it is first shown, or earlier when the page is idle. If it fails, the
 * rest of the page keeps working: `part(() => import('./LorePage'), 'LorePage')`.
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
      // The error boundary catches only errors that are thrown while React renders.
      const fail = (error: unknown) =>
        setShown(() => {
          throw error;
        });
      untilFirstPaint().then(fetchPart).then(show, fail);
    }, [Shown]);
    return Shown && <Shown {...props} />;
  }
  return (props) => (
    <AppErrorBoundary translate={texts.translate}>
      <Fetched {...props} />
    </AppErrorBoundary>
  );
}

/** Loads parts in advance, so that they appear together with their page. */
export const fetchParts = (...names: string[]) => Promise.all(names.map((name) => loads.get(name)?.()));

/** Loads all parts while the page is idle, so that each appears at once when the writer opens it. */
export async function loadAllParts() {
  await untilFirstPaint();
  for (const load of loads.values()) {
    await new Promise((resolve) => requestIdleCallback(resolve, { timeout: 5000 }));
    // A part that fails here is loaded again when it is shown.
    await load().catch(() => {});
  }
}
