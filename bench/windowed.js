import { createInterface } from 'node:readline';
import { startProgram } from '../dist/main/program.js';

/**
 * Starts the built program and prints what it shows. Each line of input is the sign for the next step: the pointer moves to
 * the novel with this title, clicks it, the page becomes white, and it shows a copy of all that was on it:
 * `node windowed.js <data folder> <title> <number of scenes>`.
 */

const [dataFolder, title, scenes] = process.argv.slice(2);
const program = await startProgram({ dataFolder });
const page = await program.desktop.connection.attach(program.windows.main.id);
const card = `[...document.querySelectorAll('main button')].find((card) => card.textContent.includes(${JSON.stringify(title)}))`;
const texts = `document.querySelectorAll('.scene-text .ProseMirror')`;
await waitFor(card);
console.log('shelf is there');

const lines = createInterface({ input: process.stdin })[Symbol.asyncIterator]();
const place = await evaluate(`(${middleOf})(${card})`);
const mouse = (type) =>
  page.send('Input.dispatchMouseEvent', { ...place, type, button: 'left', clickCount: 1 });

await lines.next();
await mouse('mouseMoved');
console.log('pointer is there');

await lines.next();
console.log(`clicked at ${Date.now()}`);
await mouse('mousePressed');
await mouse('mouseReleased');
await waitFor(`${texts}.length`);
console.log('text is there');
await waitFor(`${texts}.length >= ${scenes}`);
console.log('all is there');

await lines.next();
await evaluate(`(${coverPage})()`);
console.log('page is white');

await lines.next();
console.log(`copied at ${Date.now()}`);
await evaluate('sheet.append(copy)');
console.log('copy is there');

await lines.next();
await program.end();
process.exit(0);

async function evaluate(expression) {
  const options = { expression, awaitPromise: true, returnByValue: true };
  return (await page.send('Runtime.evaluate', options)).result.value;
}

function waitFor(condition) {
  return evaluate(
    `(async () => { while (!(${condition})) await new Promise((done) => setTimeout(done, 50)); })()`,
  );
}

/** Runs in the page. */
function coverPage() {
  globalThis.copy = document.getElementById('root').cloneNode(true);
  globalThis.sheet = document.createElement('div');
  sheet.style.cssText = 'position: fixed; inset: 0; z-index: 9999; background: white';
  document.body.append(sheet);
}

/** Runs in the page. */
function middleOf(element) {
  const { x, y, width, height } = element.getBoundingClientRect();
  return { x: x + width / 2, y: y + height / 2 };
}
