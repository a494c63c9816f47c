import type { Page } from 'puppeteer-core';

/**
 * Controls that lead elsewhere, change the look of the page, or are about other things than the story. A custom value of a
 * beat is typed into a plain field, which undoes its own letters and then holds an empty text.
 */
const others =
  /Undo|Redo|history|Close|Skip|Open(?! formatting)|Switch|Edit|Back|theme|unavailable|ettings|sidebar|floater|view:|Format$|Search|Chat|Copy|Manage|custom value$|Checks|providers|Update|^(The Weir|Meta|Writing|Spellcheck|Labels|Export)/;

/** Whether the writer can change the story with a control. */
export const isForStory = (name: string) => !others.test(name);

/** Controls that close the window, open another page, or lead to a change or a finding in a text. */
const leadingAway =
  /^(Close|Minimize|Maximize|Restore)( window)?$|Update|Add new block|Compare revisions|formatting for Past|^(Undo|Redo)$|(undo|redo) history|^popup: (Previous|Next)$/;

/** Whether a control leaves the window as it is, and the caret in the text. */
export const staysInText = (name: string) => !leadingAway.test(name);

const textFields =
  '[contenteditable=true], textarea, input:not([type=checkbox], [type=radio], [role=combobox])';

/** The names of all controls that can be pressed, on the page and in open menus and dialogs. */
export const listControls = (page: Page) => page.evaluate(nameControls);

/** Clicks a control, and types a letter if it is a text field. Returns false if it is not there. */
export async function pressControl(page: Page, name: string): Promise<boolean> {
  const end = Date.now() + 3000;
  while (!(await listControls(page)).includes(name)) if (Date.now() > end) return false;
  const control = await page.$(`[data-control=${JSON.stringify(name)}]`);
  if (!control) return false;
  // A list may have replaced the control meanwhile.
  const isPressed = await control.click().then(
    () => true,
    () => false,
  );
  if (!isPressed) return false;
  // Letters belong in a field that was pressed, as in a new one.
  await control.evaluate((element) => Reflect.get(window, 'knownFields')?.delete(element));
  if (await control.evaluate((element, fields) => element.matches(fields), textFields))
    await page.keyboard.type('x');
  return true;
}

/** Runs in the page. Marks each control with its name. Of several with the same name, the first counts. */
function nameControls(): string[] {
  const controls =
    'button, input, textarea, [contenteditable=true], [role=combobox], [role^=menuitem], [role=option], [role=tab], [role=switch]';
  // The card of an entry or note is a dialog too, but leaves the rest of the page in use.
  const popups =
    '[role=dialog]:not(#root *), [role=menu], [role=listbox], .MuiPopover-paper, .MuiPopper-root';
  const names = new Set<string>();
  for (const element of document.querySelectorAll<HTMLInputElement>(controls)) {
    delete element.dataset.control;
    const isField = element.matches('[contenteditable], input, textarea');
    const ownText = isField ? element.placeholder : element.textContent;
    const label = element.ariaLabel || element.labels?.[0]?.textContent || ownText;
    const isUsable =
      element.checkVisibility() &&
      // Tools that are shown under the pointer let clicks through while it is elsewhere.
      getComputedStyle(element).pointerEvents !== 'none' &&
      !element.matches(':disabled, [aria-disabled=true], [readonly]');
    // Dates and numbers of words change.
    const name = label?.trim().replace(/\s+/g, ' ').replace(/\d+/g, '#').slice(0, 50);
    const whole = `${element.closest(popups) ? 'popup: ' : ''}${name}`;
    if (!name || !isUsable || names.has(whole)) continue;
    element.dataset.control = whole;
    names.add(whole);
  }
  return [...names];
}

/** Closes menus and dialogs, with Escape or with clicks beside them. Some dialogs close only with Escape. */
export async function closePopups(page: Page, { byMouse = false } = {}) {
  for (let tries = 0; tries < 6 && (await page.$('.MuiModal-root:not([aria-hidden])')); tries += 1)
    if (byMouse && tries < 3) await page.mouse.click(1, 400);
    else await page.keyboard.press('Escape');
}

/** Waits for these words in a text. Returns the place behind them on the screen, and whether the caret is there. */
export async function placeBehind(page: Page, words: string) {
  const find = (searched: string) => {
    const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
    while (texts.nextNode()) {
      const end = texts.currentNode.textContent!.indexOf(searched) + searched.length;
      if (end < searched.length || !texts.currentNode.parentElement!.closest('[role=textbox]')) continue;
      const range = new Range();
      range.setStart(texts.currentNode, end - 1);
      range.setEnd(texts.currentNode, end);
      const { right, top, height } = range.getBoundingClientRect();
      const { focusNode, focusOffset } = getSelection()!;
      return {
        x: right,
        y: top + height / 2,
        isThere: focusNode === texts.currentNode && focusOffset === end,
      };
    }
    return null;
  };
  return (await (await page.waitForFunction(find, {}, words)).jsonValue())!;
}

/** Puts the caret behind these words of a text with the mouse. */
export async function enterTextAfter(page: Page, words: string) {
  // The text may still move while the page is rendered.
  for (;;) {
    const { x, y, isThere } = await placeBehind(page, words);
    if (isThere) break;
    await page.mouse.click(x, y);
  }
  // Fields that a control opens or shows later are new.
  await page.evaluate((fields) => {
    const shown = [...document.querySelectorAll(fields)].filter((field) => field.checkVisibility());
    Object.assign(window, { knownFields: new Set(shown) });
  }, textFields);
}

/**
 * Tells where the words that the writer has typed have arrived: in the text, in a field that the control has opened, or in
 * a wrong place. Keys may still wait for a field.
 */
export async function findTyped(page: Page, typed: { words: string; added: string }) {
  const look = ({ words, added }: typeof typed) => {
    const read = (text: string | null) => text!.replaceAll('\u00a0', ' ');
    // A list may show the same words.
    const texts = Array.from(document.querySelectorAll('[role=textbox]'), (text) => read(text.textContent));
    if (texts.some((text) => text.includes(words + added))) return { place: 'text', in: '' };
    if (!texts.some((text) => text.includes(words))) return { place: 'no text', in: '' };
    const focused = document.activeElement as HTMLInputElement;
    // The value of a list item is a number.
    const content = read(`${focused.value ?? focused.textContent}`);
    const { knownFields } = window as unknown as { knownFields: Set<Element> };
    const isOpened = !knownFields.has(focused);
    const name = focused.ariaLabel || focused.placeholder || focused.className;
    return {
      place: isOpened && content.includes(added) ? 'opened field' : 'wrong place',
      in: `${focused.localName} ${name}: ${content.slice(Math.max(0, content.indexOf(added) - 40)).slice(0, 90)}`,
    };
  };
  for (const end = Date.now() + 1500; ; ) {
    const found = await page.evaluate(look, typed);
    if (found.place !== 'wrong place' || Date.now() > end) return found;
  }
}
