/*
 * Finds measurable faults on a page that is open in a browser, and tells when its layout is still
 * and how far it has shifted. `inspectPage` joins two sources: the accessibility tree, walked in
 * Node, and `findProblems`, which reads the DOM and computed styles. Functions given to
 * `page.evaluate` reach the page as source text, so their helpers stand inside them. `inspectPage`
 * does not wait for loading; a caller that needs a finished page awaits `untilCalm` first.
 */
import type { Page, SerializedAXNode } from 'puppeteer-core';

/** Describes visible faults of a page, such as overlapping elements, poor contrast and controls without a name. */
export async function inspectPage(page: Page): Promise<string[]> {
  const tree = await page.accessibility.snapshot();
  return [...(await page.evaluate(findProblems)), ...(tree ? namelessControls(tree) : [])];
}

const controls = [
  'button',
  'link',
  'textbox',
  'searchbox',
  'checkbox',
  'radio',
  'switch',
  'combobox',
  'tab',
  'slider',
];

/**
 * Walks the tree depth first. A name of mere spaces counts as missing. An unnamed textbox that
 * holds 12 gives `a textbox without a name (12)`.
 */
function namelessControls(node: SerializedAXNode): string[] {
  const isNameless = controls.includes(node.role) && !node.name?.trim() && !node.disabled;
  const problem = isNameless ? [`a ${node.role} without a name${node.value ? ` (${node.value})` : ''}`] : [];
  return [...problem, ...(node.children ?? []).flatMap(namelessControls)];
}

/** Runs in the page. */
function findProblems(): string[] {
  // A button may still be changing its colour on a busy machine.
  for (const animation of document.getAnimations())
    if (animation instanceof CSSTransition) animation.finish();
  type Color = [red: number, green: number, blue: number, alpha: number];
  // One pixel serves as a colour parser: the browser paints any CSS notation, and the pixel gives
  // it back as numbers.
  const canvas = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true })!;

  const colors = new Map<string, Color>();
  function readColor(css: string): Color {
    if (!colors.has(css)) colors.set(css, drawColor(css));
    return colors.get(css)!;
  }
  function drawColor(css: string): Color {
    // Without clearing, a translucent colour would mix with the one drawn before it.
    canvas.clearRect(0, 0, 1, 1);
    canvas.fillStyle = css;
    canvas.fillRect(0, 0, 1, 1);
    const [red = 0, green = 0, blue = 0, alpha = 0] = canvas.getImageData(0, 0, 1, 1).data;
    return [red, green, blue, alpha / 255];
  }
  // `below` has to be opaque, as the result is given alpha 1. Black with alpha 0.5 over white
  // gives 127.5 in each channel.
  function over([red, green, blue, alpha]: Color, below: Color): Color {
    const mix = (top: number, bottom: number) => top * alpha + bottom * (1 - alpha);
    return [mix(red, below[0]), mix(green, below[1]), mix(blue, below[2]), 1];
  }
  // Climbs through the ancestors to the first opaque background and blends the translucent layers
  // over it. Above the root element, white is assumed.
  function backgroundOf(element: Element | null): Color {
    if (!element) return [255, 255, 255, 1];
    const color = readColor(getComputedStyle(element).backgroundColor);
    return color[3] === 1 ? color : over(color, backgroundOf(element.parentElement));
  }
  function luminance(color: Color) {
    const [red, green, blue] = color.slice(0, 3).map((value) => {
      const part = value / 255;
      return part <= 0.03928 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
    }) as [number, number, number];
    return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
  }
  function contrast(element: Element) {
    const background = backgroundOf(element);
    const text = over(readColor(getComputedStyle(element).color), background);
    // The lighter one comes first, so the ratio is at least 1 in dark themes too. Black on white
    // gives 1.05 / 0.05 = 21.
    const [light, dark] = [luminance(text), luminance(background)].sort((a, b) => b - a) as [number, number];
    return (light + 0.05) / (dark + 0.05);
  }

  // The width test leaves out texts that are shrunk to one pixel for screen readers.
  const isShown = (element: Element) =>
    element.checkVisibility({ opacityProperty: true, visibilityProperty: true }) &&
    element.getBoundingClientRect().width > 1;
  const isIdle = (element: Element) =>
    element.closest(':disabled, .Mui-disabled, [aria-disabled=true]') !== null;
  const quote = (text: string) => `"${text.trim().slice(0, 60)}"`;

  const problems: string[] = [];
  const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  for (let node = texts.nextNode(); node; node = texts.nextNode()) {
    const text = node.textContent?.trim();
    const element = node.parentElement;
    if (!text || !element || !isShown(element) || element.closest('script, style')) continue;
    const { fontSize, fontWeight, overflowX, textOverflow } = getComputedStyle(element);
    const size = Number.parseFloat(fontSize);
    // Large text needs a ratio of 3, other text 4.5. At 20 pixels, weight 700 counts as large and
    // 400 does not.
    const isLarge = size >= 24 || (size >= 18.6 && Number(fontWeight) >= 700);
    const ratio = contrast(element);
    if (!isIdle(element) && ratio < (isLarge ? 3 : 4.5)) {
      problems.push(`${quote(text)} is hard to read (${ratio.toFixed(1)})`);
    }
    // Three or more parts joined by dots, such as `chat.tools.title`, count as an unresolved
    // translation key; two parts do not.
    if (/^[a-z]\w+(\.\w+){2,}$/i.test(text)) problems.push(`${quote(text)} is a key, not a text`);
    // The spare pixel allows for rounding, since both widths are whole numbers. Text that ends in
    // an ellipsis or can be scrolled is not reported.
    const isCut =
      overflowX !== 'visible' && textOverflow !== 'ellipsis' && element.scrollWidth > element.clientWidth + 1;
    if (isCut && overflowX !== 'auto' && overflowX !== 'scroll') problems.push(`${quote(text)} is cut off`);
  }

  for (const element of document.querySelectorAll('body *')) {
    const takesMouse = getComputedStyle(element).cursor === 'pointer' && isShown(element) && !isIdle(element);
    // The cursor is inherited, so only the outermost element with the pointer is examined;
    // otherwise its children would be reported too.
    const starts = takesMouse && getComputedStyle(element.parentElement!).cursor !== 'pointer';
    const reachable = 'a[href], button, input, select, textarea, summary, label, [tabindex]';
    if (starts && !element.closest(reachable) && !element.querySelector(reachable)) {
      problems.push(
        `${quote(element.textContent || element.outerHTML)} takes the mouse but not the keyboard`,
      );
    }
  }
  const titles = [...document.querySelectorAll('h1')].filter((title) => !title.closest('.ProseMirror'));
  if (titles.length !== 1) problems.push(`The page has ${titles.length} headings of the first level`);
  if (document.documentElement.scrollWidth > window.innerWidth)
    problems.push('The page is wider than its window');
  return [...new Set(problems)];
}

/** Resolves when the page has loaded everything and has not changed for a moment. */
export function untilCalm(page: Page): Promise<void> {
  return page.evaluate(
    () =>
      new Promise<void>((resolve) => {
        const isLoading = () =>
          !document.querySelector('#main-content')?.textContent ||
          document.querySelector('[role=progressbar]') !== null ||
          document.fonts.status === 'loading' ||
          [...document.images].some((image) => !image.complete);
        let timer: ReturnType<typeof setTimeout>;
        // Each change restarts the 250 ms. If the page is still loading when they run out, they
        // start again, because a font or image can finish without a change in the document.
        const wait = () => {
          clearTimeout(timer);
          timer = setTimeout(() => {
            if (isLoading()) return wait();
            changes.disconnect();
            resolve();
          }, 250);
        };
        const changes = new MutationObserver(wait);
        changes.observe(document, { attributes: true, characterData: true, childList: true, subtree: true });
        // Starts the first countdown, since a page that is already still sends no change to do it.
        wait();
      }),
  );
}

/** The unexpected layout shifts since a page was loaded: their sum, and the controls that have moved. */
export function layoutShift(page: Page): Promise<{ sum: number; controls: string[] }> {
  return page.evaluate(() => {
    interface Source {
      node: Node | null;
      previousRect: DOMRect;
      currentRect: DOMRect;
    }
    type Shift = PerformanceEntry & { value: number; hadRecentInput: boolean; sources: Source[] };
    // The callback stays empty because `takeRecords` fetches the buffered entries at once.
    const observer = new PerformanceObserver(() => {});
    observer.observe({ type: 'layout-shift', buffered: true });
    const shifts = (observer.takeRecords() as Shift[]).filter(({ hadRecentInput }) => !hadRecentInput);
    observer.disconnect();
    const controls =
      'button, a[href], input, textarea, [role=button], [role=link], [role=tab], [role=textbox]';
    const moved = shifts.flatMap(({ sources }) =>
      sources.flatMap(({ node, previousRect: before, currentRect: now }) => {
        // A removed node is null and a text node is no element, so both are skipped. A container
        // is represented by its first control.
        const control =
          node instanceof Element && (node.matches(controls) ? node : node.querySelector(controls));
        const [x, y] = [now.left - before.left, now.top - before.top].map(Math.round) as [number, number];
        // Moves of up to 4 pixels are not listed, though they count in the sum. A control moved
        // from left 100 to 110 is listed with `by 10, 0`.
        if (!control || Math.max(Math.abs(x), Math.abs(y)) <= 4) return [];
        return `${control.getAttribute('aria-label') ?? control.textContent} by ${x}, ${y}`;
      }),
    );
    return { sum: shifts.reduce((sum, { value }) => sum + value, 0), controls: moved };
  });
}
