import { type ComponentType, lazy, useState } from 'react';

/** What of the pages is fetched apart from the first screen. */

const loads: (() => Promise<unknown>)[] = [];

/** `part(() => import('../lore/LorePage'), 'LorePage')`: fetched when first shown, or when the page has time. */
export function part<Name extends string, Props extends object>(
  load: () => Promise<{ [name in Name]: ComponentType<Props> }>,
  name: Name,
): ComponentType<Props> {
  let fetched: ComponentType<Props> | undefined;
  const fetchPart = async () => {
    fetched = (await load())[name];
    return { default: fetched };
  };
  const Fetching = lazy(fetchPart) as unknown as ComponentType<Props>;
  loads.push(fetchPart);
  // biome-ignore lint/correctness/noComponentHookFactories: a part is made once, when the module that names it loads
  return function Part(props) {
    // A lazy component leaves its place empty once even when its code is there.
    const [Shown] = useState(() => fetched ?? Fetching);
    return <Shown {...props} />;
  };
}

/** One after the other, while nothing else happens. */
export async function loadAllParts() {
  for (const load of loads) {
    await new Promise((resolve) => requestIdleCallback(resolve, { timeout: 5000 }));
    await load().catch(() => {});
  }
}
