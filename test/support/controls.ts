import type { Page } from 'puppeteer-core';

/**
 * Controls that lead elsewhere, change the look of the page, or are about other things than the story. A custom value of a
 * beat is typed into a plain field, which undoes its own letters and then holds an empty text.
 */
const others =
  /Undo|Redo|history|Close|Skip|Open|Switch|Edit|Back|theme|unavailable|ettings|sidebar|floater|view:|Format$|Search|Chat|Copy|Manage|custom value$|Checks|providers|Update|^(The Weir|Meta|Writing|Spellcheck|Labels|Export)/;

/** The names of all controls with which the writer can change the story, on the page and in open menus and dialogs. */
export const listControls = async (page: Page) =>
  (await page.evaluate(nameControls)).filter((name) => !others.test(name));

/** Clicks a control, and types a letter if it is a text field. Returns false if it is not there. */
export async function pressControl(page: Page, name: string): Promise<boolean> {
  const end = Date.now() + 3000;
  while (!(await listControls(page)).includes(name)) if (Date.now() > end) return false;
  const control = await page.$(`[data-control=${JSON.stringify(name)}]`);
  if (!control) return false;
  await control.click();
  const textFields = '[contenteditable], textarea, input:not([type=checkbox], [type=radio], [role=combobox])';
  if (await control.evaluate((element, fields) => element.matches(fields), textFields))
    await page.keyboard.type('x');
  return true;
}

/** Runs in the page. Marks each control with its name. Of several with the same name, the first counts. */
function nameControls(): string[] {
  const controls =
    'button, input, textarea, [contenteditable=true], [role^=menuitem], [role=option], [role=tab], [role=switch]';
  const popups = '[role=dialog], [role=menu], [role=listbox], .MuiPopover-paper, .MuiPopper-root';
  const names = new Set<string>();
  for (const element of document.querySelectorAll<HTMLInputElement>(controls)) {
    delete element.dataset.control;
    const isField = element.matches('[contenteditable], input, textarea');
    const ownText = isField ? element.placeholder : element.textContent;
    const label = element.ariaLabel || element.labels?.[0]?.textContent || ownText;
    const isUsable =
      element.checkVisibility() && !element.matches(':disabled, [aria-disabled=true], [readonly]');
    // Dates and numbers of words change.
    const name = label?.trim().replace(/\s+/g, ' ').replace(/\d+/g, '#').slice(0, 50);
    const whole = `${element.closest(popups) ? 'popup: ' : ''}${name}`;
    if (!name || !isUsable || names.has(whole)) continue;
    element.dataset.control = whole;
    names.add(whole);
  }
  return [...names];
}
