import type { ElementHandle, MouseClickOptions, Page } from 'puppeteer-core';

/**
 * Replaces the most used methods of a page by ones that need one command or a few. The testing library sends up to forty
 * for a click, and each of them passes through three processes. Selectors with the library's own additions, such as
 * `::-p-text`, are still searched by the library.
 */
export function quicken(page: Page): Page {
  // A page that was asked for before.
  if (Object.hasOwn(page, 'locator')) return page;
  const { $eval, $$eval, locator, waitForFunction, waitForSelector } = page;
  return Object.assign(page, {
    $eval: (selector: string, read: unknown, ...args: unknown[]) =>
      isPlain(selector)
        ? page.evaluate(readerOf('one', read), selector, ...args)
        : $eval.call(page, selector, read as never, ...(args as [])),
    $$eval: (selector: string, read: unknown, ...args: unknown[]) =>
      isPlain(selector)
        ? page.evaluate(readerOf('all', read), selector, ...args)
        : $$eval.call(page, selector, read as never, ...(args as [])),
    waitForFunction: (check: unknown, options: object = {}, ...args: unknown[]) =>
      Object.keys(options).length === 0
        ? untilAnswered(page, pollerOf(check), ...args)
        : waitForFunction.call(page, check as never, options, ...(args as [])),
    waitForSelector: (selector: string, options: object = {}) =>
      isPlain(selector) && changesWithDocument(selector) && Object.keys(options).length === 0
        ? untilAnswered(page, untilInDocument as InPage<unknown[]>, selector)
        : waitForSelector.call(page, selector, options),
    locator: (selector: string) =>
      Object.assign(locator.call(page, selector as never), {
        wait: async () => (await page.waitForSelector(selector))!.dispose(),
        async click(options?: MouseClickOptions) {
          // An element that is replaced before the click is searched again.
          while (!(await clickElement(page, (await page.waitForSelector(selector))!, options)));
        },
      }),
  });
}

/** A function that runs in the page. */
type InPage<Args extends unknown[]> = (...args: Args) => unknown;

const isPlain = (selector: string) => !/::-p-|>>>|^(aria|pierce|text|xpath)[=/]/.test(selector);

/** The focus and the pointer change what a selector like `:focus` finds, but not the document. */
const changesWithDocument = (selector: string) => !selector.includes(':');

/** A function for the page that finds elements and passes them to `read`. */
const readerOf = (count: 'one' | 'all', read: unknown) =>
  new Function(
    'selector',
    '...args',
    `const all = [...document.querySelectorAll(selector)];
    if (${count === 'all'}) return (${read})(all, ...args);
    if (!all.length) throw new Error('There is no element ' + selector);
    return (${read})(all[0], ...args);`,
  ) as InPage<[selector: string, ...unknown[]]>;

/** A function for the page that calls `check` in each frame until its answer is true. */
const pollerOf = (check: unknown) =>
  new Function(
    'timeout',
    '...args',
    `const end = performance.now() + timeout;
    return (async () => {
      for (;;) {
        const answer = await (${check})(...args);
        if (answer) return answer;
        if (performance.now() > end) throw new Error('This has not become true: ' + ${JSON.stringify(String(check))});
        await new Promise((resolve) => requestAnimationFrame(resolve));
      }
    })();`,
  ) as InPage<[timeout: number, ...unknown[]]>;

/** Whether a command has failed because the page loads again. */
const isReload = (error: unknown) =>
  /context was destroyed|cannot find context|promise was collected/i.test(String(error));

/** Runs a function in the page that waits for something. If the page loads again meanwhile, the new one is asked. */
async function untilAnswered(page: Page, wait: InPage<[timeout: number, ...unknown[]]>, ...args: unknown[]) {
  const end = Date.now() + page.getDefaultTimeout();
  for (;;) {
    try {
      return await page.evaluateHandle(wait, end - Date.now(), ...args);
    } catch (error) {
      if (!isReload(error) || Date.now() > end) throw error;
    }
  }
}

/** Runs in the page. */
function untilInDocument(timeout: number, selector: string): Element | Promise<Element> {
  const find = () => document.querySelector(selector);
  const waitForChange = (resolve: (found: Element) => void, reject: (error: Error) => void) => {
    const end = (settle: () => void) => {
      clearTimeout(timer);
      changes.disconnect();
      settle();
    };
    const changes = new MutationObserver(() => {
      const found = find();
      if (found) end(() => resolve(found));
    });
    const timer = setTimeout(() => end(() => reject(new Error(`There is no element ${selector}`))), timeout);
    changes.observe(document, { attributes: true, childList: true, subtree: true });
  };
  return find() ?? new Promise(waitForChange);
}

/** Clicks an element like a person, in its centre. False when it was removed before. */
async function clickElement(page: Page, element: ElementHandle, options?: MouseClickOptions) {
  const centre = await element.evaluate(untilClickable, page.getDefaultTimeout()).catch((error) => {
    if (isReload(error)) return null;
    throw error;
  });
  await element.dispose();
  if (centre) await page.mouse.click(centre.x, centre.y, options);
  return centre !== null;
}

/**
 * Runs in the page. Waits until an element is in view, enabled and at the same place in two frames. Returns its centre,
 * or null when it has been removed.
 */
async function untilClickable(element: Element, timeout: number): Promise<{ x: number; y: number } | null> {
  const end = performance.now() + timeout;
  /** The observer answers once a frame. */
  const visiblePart = () =>
    new Promise<number>((resolve) => {
      const observer = new IntersectionObserver(([entry]) => {
        observer.disconnect();
        resolve(entry!.intersectionRatio);
      });
      observer.observe(element);
    });
  const place = () => JSON.stringify(element.getBoundingClientRect());
  const centre = () => {
    const { clientWidth, clientHeight } = document.documentElement;
    for (const box of element.getClientRects()) {
      const [left, right] = [Math.max(box.left, 0), Math.min(box.right, clientWidth)];
      const [top, bottom] = [Math.max(box.top, 0), Math.min(box.bottom, clientHeight)];
      if (right - left >= 1 && bottom - top >= 1) return { x: (left + right) / 2, y: (top + bottom) / 2 };
    }
    return null;
  };
  // An element that comes in from the side is not scrolled to before it has arrived.
  let hasScrolled = false;
  for (let before = ''; element.isConnected; before = place()) {
    const isInView = (await visiblePart()) === 1;
    const isStill = place() === before;
    const point = isStill && (isInView || hasScrolled) && !element.matches('[disabled]') && centre();
    if (point) return point;
    if (isStill && !isInView) {
      element.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' });
      hasScrolled = true;
    }
    if (performance.now() > end)
      throw new Error(`This cannot be clicked: ${element.outerHTML.slice(0, 200)}`);
  }
  return null;
}
