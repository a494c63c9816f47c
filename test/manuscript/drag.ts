import type { KeyInput } from 'puppeteer-core';
import { expect } from 'vitest';
import { placeBehind } from '../support/controls';
import { eventually } from '../support/waiting';
import { page } from './novel';

export interface Point {
  x: number;
  y: number;
}

export async function dragFrom(from: Point, to: Point, key?: KeyInput) {
  await page.mouse.move(from.x, from.y);
  await page.mouse.down();
  // The browser begins to drag only when the pointer moves where it was pressed.
  await page.mouse.move(from.x + 5, from.y, { steps: 3 });
  if (key) await page.keyboard.down(key);
  await page.mouse.move(to.x - 1, to.y, { steps: 5 });
  // The browser asks a text whether it takes a drop only when the pointer moves within it.
  await page.mouse.move(to.x, to.y);
  await page.mouse.up();
  if (key) await page.keyboard.up(key);
}

export const centreOf = async (selector: string, part = 0.5): Promise<Point> => {
  const { x, y, width, height } = (await (await page.waitForSelector(selector))!.boundingBox())!;
  return { x: x + width * part, y: y + height / 2 };
};

export const behind = (words: string) => placeBehind(page, words);

/** Finds the handle beside the paragraph with these words. It follows the pointer a moment later. */
export const handleOf = (words: string) =>
  eventually(async () => {
    const { x, y } = await behind(words);
    await page.mouse.move(x, y - 1);
    await page.mouse.move(x, y);
    const handles = await page.$$('[aria-label="Drag block or open options"]');
    const boxes = await Promise.all(handles.map((handle) => handle.boundingBox()));
    const box = boxes.find((box) => box && Math.abs(box.y + box.height / 2 - y) < 8)!;
    expect(box).toBeDefined();
    return { x: box.x + box.width / 2, y: box.y + box.height / 2 };
  });

/** Selects the word at the end of these words. */
export async function select(words: string) {
  const { x, y } = await behind(words);
  await page.mouse.click(x - 8, y, { count: 2 });
  return { x: x - 8, y };
}
