/*
 * Drives the real page with mouse and keyboard to check that the controls around the manuscript
 * text do their work without taking the writer's place from it. Most tests create a novel from a
 * few paragraphs, put the caret after a known word, use a control and then type. Where those
 * letters turn up in the result of `shown` tells where focus and caret really were. The tests
 * share one `page` and one `program`, so a changed window size or a replaced clipboard method is
 * put back afterwards. Checks wrapped in `eventually` are repeated because the page reaches their
 * state with a delay.
 */
import { expect, onTestFinished, test } from 'vitest';
import { novelPreferences } from '#shared/channels/index';
import { delayRequest } from '../support/delayed-requests';
import { deferred, eventually } from '../support/waiting';
import {
  call,
  longNight,
  open,
  openNovel,
  page,
  paragraphs,
  pressWithControl,
  program,
  putCaretAfter,
  shown,
  startOnce,
  textIn,
  writeNovel,
} from './novel';

startOnce();

test('the context menu of the text can cut and paste', async () => {
  const { sceneIds } = await openNovel(paragraphs('rose The river'));
  const line = `${textIn(sceneIds[0]!)} p`;
  // A click goes to the centre of an element by default. This offset from the top left corner of
  // the paragraph hits its first word instead.
  const firstWord = { offset: { x: 8, y: 8 } };
  // Without `place` the right click lands on the centre of the paragraph, which decides where a
  // paste goes. The menu item is clicked through a locator, which waits until the menu has
  // appeared.
  const choose = async (name: string, place = {}) => {
    await page.click(line, { button: 'right', ...place });
    await page.locator(`[role=menuitem] ::-p-text(${name})`).click();
  };
  // The double click selects "rose". Cut is then chosen at the same spot, so that the right click
  // falls on the selected word and not beside it.
  await page.click(line, { count: 2, ...firstWord });
  await choose('Cut', firstWord);
  await eventually(async () => expect(await shown(page, sceneIds[0]!)).toBe('The river'));
  // The centre of the paragraph lies to the right of this short text, so the word is expected
  // behind "The river" and no longer in front of it.
  await choose('Paste');
  // Letters that are typed at once come after the pasted word.
  await page.keyboard.type('!');
  // The optional blanks accept the word whether or not a space was cut and pasted along with it.
  // What matters is the order: old text, pasted word, typed letter.
  await eventually(async () => expect(await shown(page, sceneIds[0]!)).toMatch(/^The river ?rose ?!$/));
});

test('a notice tells that the clipboard has refused a copied paragraph', async () => {
  const { sceneIds } = await openNovel(paragraphs('The river rose.'));
  await page.evaluate(() => {
    navigator.clipboard.writeText = () => Promise.reject(new Error('Document is not focused.'));
  });
  // The replacement is a property of the clipboard object itself and hides the method of its
  // prototype, so deleting it brings the built-in method back. Registered this way, the clean-up
  // also runs when the test fails.
  onTestFinished(() => page.evaluate(() => void Reflect.deleteProperty(navigator.clipboard, 'writeText')));
  await page.hover(`${textIn(sceneIds[0]!)} p`);
  await page.locator('[aria-label="Drag block or open options"]').click();
  await page.locator('[role=menuitem]::-p-text(Copy to clipboard)').click();
  await page.waitForSelector('[role=alert]::-p-text(Could not copy the text)');
});

test('the sidebar of a small window does not cover the button that adds a paragraph', async () => {
  const { sceneIds } = await openNovel(paragraphs('The river rose.', 'Nobody slept.'));
  const size = page.viewport();
  onTestFinished(() => page.setViewport(size));
  await page.setViewport({ width: 1000, height: 650 });
  await page.hover(`${textIn(sceneIds[0]!)} p`);
  // The click is sent to the coordinates of the button's centre. If the sidebar lay on top of it,
  // the sidebar would get the press and no paragraph would be added.
  await page.click('[aria-label="Add new block below"]');
  // Escape and Backspace leave the new paragraph empty before the word is typed, as the expected
  // text has nothing but "Fog." between the two old paragraphs.
  await page.keyboard.press('Escape');
  await page.keyboard.press('Backspace');
  await page.keyboard.type('Fog.');
  await eventually(async () =>
    expect(await shown(page, sceneIds[0]!)).toBe('The river rose.Fog.Nobody slept.'),
  );
});

test('a press on the handle of a paragraph or a section keeps the caret in the text', async () => {
  const [first, second] = paragraphs('Low tide.', 'Nobody slept.').content!;
  // The first paragraph stays at the top level and the second goes into a section, so that the
  // scene offers both kinds of handle.
  const content = [first!, { type: 'collapsible', content: [second!] }];
  const { sceneIds } = await openNovel({ type: 'doc', content });
  const [scene] = sceneIds as [string];
  await putCaretAfter(page, scene, 'Low');
  await page.hover(`${textIn(scene)} > p`);
  await page.click('[aria-label="Drag block or open options"]');
  // Escape must reach the open menu, so the test waits until one of its items has the focus. The
  // letters after it arrive in the text only if closing the menu has returned the focus.
  await page.waitForSelector('[role=menuitem]:focus');
  await page.keyboard.press('Escape');
  await page.keyboard.type('er');
  await page.click(`${textIn(scene)} [data-drag-handle]`);
  await page.keyboard.type('ed');
  // Each press is followed by letters that continue the same word: "Low" becomes "Lower" after the
  // first handle and "Lowered" after the second. The pattern is open at its end because the text
  // of the section follows.
  expect(await shown(page, scene)).toMatch(/^Lowered tide/);
});

test('the wheel pastes only where it is pressed in a text', async () => {
  const { sceneIds } = await openNovel(paragraphs('Low tide.'));
  const [scene] = sceneIds as [string];
  const { x, y } = (await (await page.$(`${textIn(scene)} > p`))!.boundingBox())!;
  // The double click selects "Low". On systems with a primary selection, such as Linux with X11,
  // that alone makes the word available to the middle button, so a wrong paste would show up
  // below.
  await page.mouse.click(x + 8, y + 12, { count: 2 });
  await putCaretAfter(page, scene, 'tide.');
  await page.click('aside [role=tab][aria-label="Note Book"]', { button: 'middle' });
  // This point is level with the line but far to the right of its words. Neither this press nor
  // the one on the tab may insert "Low" or move the caret away from "tide.".
  await page.mouse.click(1280, y + 12, { button: 'middle' });
  await page.keyboard.type(' Fog.');
  expect(await shown(page, scene)).toBe('Low tide. Fog.');
});

test('after a press on the buttons of a section, its title gets the rest of the words', async () => {
  const content = [
    { type: 'collapsible', attrs: { title: 'Plan' }, content: paragraphs('Low tide.').content! },
  ];
  const { sceneIds } = await openNovel({ type: 'doc', content });
  const title = `${textIn(sceneIds[0]!)} input`;
  await page.click(title);
  await page.keyboard.press('End');
  await page.locator('[aria-label="Exclude from AI"]').click();
  // The caret was at the end of "Plan" before the button was pressed, so these words continue the
  // title only if the field has kept both focus and caret.
  await page.keyboard.type(' of the');
  // The label of this button follows the title. Finding it under the name "Plan of the" therefore
  // also shows that the words typed before have arrived.
  await page.locator('[aria-label="Plan of the"]').click();
  await page.keyboard.type(' weir');
  expect(await page.$eval(title, (field) => (field as HTMLInputElement).value)).toBe('Plan of the weir');
});

test('the writer stays in their selected words or their scene when they press the tools of a block', async () => {
  const beat = { type: 'beat', content: paragraphs('She drowns.').content! };
  const { sceneIds } = await openNovel(paragraphs('Low tide.'), { type: 'doc', content: [beat, beat] });
  const [low, high] = sceneIds.map(textIn) as [string, string];
  // The offset puts the double click on "Low", so a word is selected here and not just a caret
  // set. "High" can replace it only if the selection outlives the opening and closing of the menu.
  await page.click(`${low} > p`, { count: 2, offset: { x: 12, y: 10 } });
  await page.click('[aria-label="Drag block or open options"]');
  await page.waitForSelector('[role=menuitem]:focus');
  await page.keyboard.press('Escape');
  await page.keyboard.type('High');
  // This button belongs to the other scene, yet the next letters must still go to the first one,
  // where "High" becomes "Higher".
  await page.click(`${high} [aria-label="Delete Beat"]`);
  await page.keyboard.type('er');
  expect(await shown(page, sceneIds[0]!)).toBe('Higher tide.');
});

test('a click on a button of the toolbar keeps the caret in the text', async () => {
  const { sceneIds } = await openNovel(paragraphs('Low tide.'));
  const [scene] = sceneIds as [string];
  await putCaretAfter(page, scene, 'tide.');
  await page.click('[data-testid="outline-toggle"]');
  await page.keyboard.type(' Fog.');
  // The toolbar for selected text still appears too.
  await page.keyboard.down('Shift');
  // Shift with the arrow selects the final full stop, which is enough for the toolbar to appear.
  // ArrowRight then drops the selection at its right end, so the caret is behind "Fog." again for
  // the next words.
  await page.keyboard.press('ArrowLeft');
  await page.keyboard.up('Shift');
  await page.waitForSelector('[data-editor-tools] [role=toolbar]');
  await page.keyboard.press('ArrowRight');
  await page.click('[aria-label="Format"]');
  await page.waitForSelector('[role="dialog"]');
  await page.keyboard.press('Escape');
  await page.keyboard.type(' Storm.');
  expect(await shown(page, scene)).toBe('Low tide. Fog. Storm.');
  // A second press reverses the one above, so the outline ends in the state in which this test
  // found it.
  await page.click('[data-testid="outline-toggle"]');
});

test('an outline that cannot be closed is shown again with the reason', async () => {
  await openNovel(paragraphs('Low tide.'));
  await page.waitForSelector('.outline-panel');
  // From here on, saving the preferences fails with this message. The page therefore has to undo
  // the closing of the outline and tell the reason.
  const refusal = delayRequest(program, novelPreferences.save.channel, () =>
    Promise.reject(new Error('The disk is full')),
  );
  await page.click('[data-testid="outline-toggle"]');
  await page.waitForSelector('.MuiSnackbar-root ::-p-text(The disk is full)');
  await page.waitForSelector('.outline-panel');
  // The program is shared, so without this the tests that follow could not save preferences
  // either.
  refusal.mockRestore();
});

test('an entry can be pinned before the pinned ones of the novel are loaded', async () => {
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Low tide.'));
  await call('loreEntries.create', { novelId, name: 'Mara', type: 'character' });
  const manuscript = `#/novels/${novelId}/manuscript/all`;
  await open(page, manuscript, sceneIds[0]!);
  // Leaving the manuscript and waiting until its text is gone makes the page open it anew below,
  // this time with the preferences held back.
  await page.evaluate((hash) => {
    location.hash = hash;
  }, `#/novels/${novelId}/settings/writing`);
  await page.waitForSelector(textIn(sceneIds[0]!), { hidden: true });

  const [clicked, tellOfClick] = deferred();
  // The answer with the stored preferences waits for `tellOfClick`. The entry is thus pinned while
  // the page does not yet know what was pinned before.
  delayRequest(program, novelPreferences.get.channel, () => clicked);
  await open(page, manuscript, sceneIds[0]!);
  await page.locator('[aria-label="Spawn floater for Mara"]').click();
  tellOfClick();
  // The button offers removal only while the entry is pinned, so finding it after the answer was
  // released shows that the late preferences have not wiped out the pin.
  await page.locator('[aria-label="Remove floater for Mara"]').click();
  await page.waitForSelector('[aria-label="Spawn floater for Mara"]');
});

test('clicks in the sidebar and in menus keep the caret in the text', async () => {
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Low tide.'));
  const [scene] = sceneIds as [string];
  await call('loreEntries.create', { novelId, name: 'Mara', type: 'character' });
  await open(page, `#/novels/${novelId}/manuscript/all`, scene);
  await putCaretAfter(page, scene, 'tide.');
  const click = (name: string) => page.locator(`[aria-label="${name}"]`).click();
  await click('Spawn floater for Mara');
  await page.keyboard.type(' Fog.');
  await click('Remove floater for Mara');
  await click('Collapse sidebar');
  await page.keyboard.type(' Storm.');
  await click('Expand sidebar');
  await page.locator('aside [role=tab][aria-label="Note Book"]').click();
  await page.keyboard.type(' Snow.');
  await click('Collapse sidebar');
  await click('Open Lore Book tab');
  await page.keyboard.type(' Rain.');
  for (const menu of ['Assign labels', 'Assign lore entries']) {
    await click(menu);
    await page.waitForSelector('[role=menu]');
    await page.keyboard.press('Escape');
    await page.keyboard.type(' Calm.');
  }
  // Each group of controls is followed by a word of its own, and the two menus by one "Calm."
  // each. A missing or misplaced word thus points to the control that took the focus.
  expect(await shown(page, scene)).toBe('Low tide. Fog. Storm. Snow. Rain. Calm. Calm.');
});

test('by keyboard, the writer goes on in the sidebar that they have opened', async () => {
  const { sceneIds } = await openNovel(paragraphs('Low tide.'));
  await page.locator('[aria-label="Collapse sidebar"]').click();
  await page.waitForSelector('[aria-label="Open Lore Book tab"]');
  await putCaretAfter(page, sceneIds[0]!, 'tide.');
  await page.focus('[aria-label="Expand sidebar"]');
  // The first Tab leaves the focused button for the control after it, Enter presses that one, and
  // the second Tab has to lead into the opened sidebar, not back to the text where the caret was.
  for (const key of ['Tab', 'Enter', 'Tab'] as const) await page.keyboard.press(key);
  await page.waitForSelector('aside [role=tab][aria-label="Lore Book"]:focus');
});

test('the arrow keys go on from a label that was just assigned', async () => {
  const { sceneIds } = await openNovel(paragraphs('Low tide.'));
  // The page puts the caret into the text, which must not take the focus from the button.
  await page.waitForSelector(`${textIn(sceneIds[0]!)}:focus`);
  await page.focus(`#scene-${sceneIds[0]} [aria-label="Assign labels"]`);
  await page.keyboard.press('Enter');
  await page.waitForSelector('[role=menuitem]:focus');
  const names = await page.$$eval('[aria-label^="Assign label:"]', (all) =>
    all.map((item) => item.ariaLabel),
  );
  // An assigned label leaves the list. With A, B, C and D, Enter assigns A, the focus goes on to
  // B, ArrowDown moves it to C and the second Enter assigns C, which leaves B and D. The menu
  // needs at least three labels for this.
  for (const key of ['Enter', 'ArrowDown', 'Enter'] as const) await page.keyboard.press(key);
  const rest = names.filter((name) => name !== names[0] && name !== names[2]);
  await eventually(async () =>
    expect(
      await page.$$eval('[aria-label^="Assign label:"]', (all) => all.map((item) => item.ariaLabel)),
    ).toEqual(rest),
  );
  await page.keyboard.press('Escape');
});

test('F6 moves the focus from the text through the bars and back to the caret', async () => {
  const { sceneIds } = await openNovel(paragraphs('Low tide.'));
  await putCaretAfter(page, sceneIds[0]!, 'Low');
  // The order is that of F6 from the text onwards. The fourth press closes the circle and returns
  // to the caret, and with Shift the same bars follow in reverse.
  const bars = ['[data-tamberlyn-context-bar]', 'header', 'aside.MuiDrawer-root'];
  const isIn = (bar: string) => page.evaluate((bar) => document.activeElement!.closest(bar) !== null, bar);
  for (const bar of bars) {
    await page.keyboard.press('F6');
    expect(await isIn(bar)).toBe(true);
  }
  await page.keyboard.press('F6');
  await page.keyboard.type('er');
  expect(await shown(page, sceneIds[0]!)).toBe('Lower tide.');
  await page.keyboard.down('Shift');
  for (const bar of bars.toReversed()) {
    await page.keyboard.press('F6');
    expect(await isIn(bar)).toBe(true);
  }
  await page.keyboard.press('F6');
  // Shift is released before the letters are typed, so they are sent as plain keys. "Lower"
  // becomes "Lowered" only if the second round also ended at the very same caret.
  await page.keyboard.up('Shift');
  await page.keyboard.type('ed');
  expect(await shown(page, sceneIds[0]!)).toBe('Lowered tide.');
});

test('F6 leads from a note beside the text back to the caret, which the note does not hide', async () => {
  const { novelId, sceneIds } = await openNovel(paragraphs('Low tide.'));
  await call('notes.create', { novelId });
  await putCaretAfter(page, sceneIds[0]!, 'Low');
  await page.locator('[role=tab]::-p-text(Note Book)').click();
  await page.locator('aside [aria-label^="View note"]').click();
  await page.waitForSelector('[aria-label="Note name"]:focus');
  await page.keyboard.down('Shift');
  // The names only count the presses and tell the expected stops. The way starts in the name field
  // of the note, and the fourth press has to reach the text.
  for (const _ of ['sidebar', 'header', 'toolbar', 'text']) await page.keyboard.press('F6');
  await page.keyboard.up('Shift');
  await page.keyboard.type('er');
  expect(await shown(page, sceneIds[0]!)).toBe('Lower tide.');
  expect(await page.$('[aria-label="Note name"]')).toBeNull();
});

test('no buttons of the bars overlap in the narrowest window', async () => {
  await openNovel(paragraphs('Low tide.'));
  await page.setViewport({ width: 638, height: 720 });
  try {
    // Returns the labels of those controls that something else covers at their centre. An empty
    // list means that each of them could be clicked there.
    const covered = () =>
      page.$$eval(
        'header button:enabled, header [role=link], [data-tamberlyn-context-bar] button:enabled',
        (controls) =>
          controls
            .map((control) => ({ control, box: control.getBoundingClientRect() }))
            // Modes that do not fit into their row wrap to a hidden one.
            .filter(({ control, box }) => {
              const row = control.closest('nav')?.getBoundingClientRect();
              // Controls without a width are not shown and do not count. In a `nav` whose lower
              // edge is at 48, a mode that starts at 50 has wrapped out of sight and is left out
              // as well; controls outside a `nav` have no such limit.
              return box.width && (!row || box.top < row.bottom);
            })
            .filter(({ control, box }) => {
              const top = document.elementFromPoint(box.x + box.width / 2, box.y + box.height / 2);
              // `contains` is also true for the control itself and for an icon inside it. Outside
              // the window there is no element at the point, and a control there counts as
              // covered.
              return !control.contains(top);
            })
            .map(({ control }) => control.ariaLabel),
      );
    await eventually(async () => expect(await covered()).toEqual([]));
    // The open search takes room in the bars, so the same check is made a second time with it.
    await pressWithControl(page, 'f');
    await page.waitForSelector('[data-testid="novel-search-close"]');
    await eventually(async () => expect(await covered()).toEqual([]));
    await page.keyboard.press('Escape');
  } finally {
    await page.setViewport({ width: 1300, height: 800 });
  }
});

test('a tooltip shows the whole of a text that is cut off, and repeats none that can be read', async () => {
  const { novelId, sceneIds } = await openNovel(paragraphs('Low tide.'));
  // The search is limited to the main content, because the name of an entry may be found in the
  // sidebar too.
  const hover = async (name: string) =>
    (await page.waitForSelector(`#main-content ::-p-text(${name})`))!.hover();
  const long = 'Archdeacon Bartholomew Featherstonehaugh of the Lower Marshes';
  for (const name of ['Ilya', long]) {
    const entry = await call('loreEntries.create', { novelId, name, type: 'character' });
    const loreEntryId = (entry as { data: { id: string } }).data.id;
    await call('scenesToLoreEntries.create', { sceneId: sceneIds[0], loreEntryId });
  }
  await hover(long);
  await page.waitForSelector(`[role=tooltip] ::-p-text(${long})`);
  await hover('Ilya');
  // The short name fits into its place. The tooltip of the long name has to go, and none may take
  // its place.
  await page.waitForSelector('[role=tooltip]', { hidden: true });
});

test('the tooltip of a mode disappears with the pointer, even if its button has shrunk', async () => {
  await openNovel(paragraphs('Low tide.'));
  const { x, y, width } = (await (await page.$('nav ::-p-text(Storyboard)'))!.boundingBox())!;
  // The pointer rests 4 pixels inside the right edge. If the button gets narrower after the click,
  // the pointer is outside without having moved, so the tooltip cannot rely on a movement across
  // the edge.
  await page.mouse.move(x + width - 4, y + 4, { steps: 4 });
  await page.waitForSelector('[role=tooltip]');
  await page.mouse.click(x + width - 4, y + 4);
  await page.waitForFunction(() => location.hash.endsWith('/storyboard'));
  await page.mouse.move(600, 600, { steps: 4 });
  await page.waitForSelector('[role=tooltip]', { hidden: true });
});

test.each([
  ['at', [paragraphs('Low tide.')]],
  ['far from', [paragraphs('Low tide.'), paragraphs(...longNight), paragraphs('High tide.')]],
])(
  'labelling a scene %s the caret, or linking lore to it, keeps the caret in the text',
  async (_, scenes) => {
    const { novelId, sceneIds } = await writeNovel(program, ...scenes);
    // With a single scene both ids are the same, which is the case "at" the caret. Otherwise a
    // long scene lies between the caret and the scene that gets the label.
    const [first, last] = [sceneIds[0]!, sceneIds.at(-1)!];
    // Only the first label and the first entry are chosen below. The others are there so that
    // letters or keys that stray into a menu have something to assign, which the final count of
    // two chips would reveal.
    for (const label of ['Draft of the weir', 'Weir again'])
      await call('labels.create', { label, color: 'blue' });
    for (const name of ['Mara', 'Fogbound'])
      await call('loreEntries.create', { novelId, name, type: 'character' });
    await call('novelPreferences.save', { novelId, outlineSidebarOpen: true });
    await open(page, `#/novels/${novelId}/manuscript/all`, first);
    await putCaretAfter(page, first, 'tide.');
    const choose = async (menu: string, choice: string) => {
      // Scrolling may take the caret far out of view. The typed words must reach it nevertheless.
      await page.$eval(`#scene-${last}`, (scene) => scene.scrollIntoView({ block: 'center' }));
      await page.locator(`#scene-${last} [aria-label="${menu}"]`).click();
      await page.locator(`[role=menu] [aria-label="${choice}"]`).click();
    };
    await choose('Assign labels', 'Assign label: Draft of the weir');
    await page.waitForSelector('.MuiChip-root ::-p-text(Draft of the weir)');
    await page.keyboard.type(' Fog.', { delay: 10 });
    await eventually(async () => expect(await shown(page, first)).toBe('Low tide. Fog.'));
    await choose('Assign lore entries', 'Toggle lore entry: Mara');
    await page.waitForSelector('.MuiChip-root ::-p-text(Mara)');
    await page.keyboard.type(' Snow.', { delay: 10 });
    await eventually(async () => expect(await shown(page, first)).toBe('Low tide. Fog. Snow.'));
    expect(await page.$$('.MuiChip-root')).toHaveLength(2);
  },
);

test('the toolbar for selected text stays visible when a whole long scene is selected', async () => {
  const { sceneIds } = await openNovel(paragraphs(...longNight));
  await page.keyboard.press('Shift');
  await page.evaluate(() => window.scrollBy(0, 700));
  await putCaretAfter(page, sceneIds[0]!, 'Line 15');
  // The selected scene is taller than the window, so both ends of the selection are out of sight
  // and the toolbar cannot simply be placed at one of them.
  await pressWithControl(page, 'a');
  const toolbar = await page.waitForSelector('[data-editor-tools] [role=toolbar]');
  await eventually(async () => {
    const { y, height } = (await toolbar!.boundingBox())!;
    // The toolbar has to lie completely within the 800 pixels of the window and below the
    // uppermost 100.
    expect(y).toBeGreaterThan(100);
    expect(y + height).toBeLessThan(800);
  });
});
