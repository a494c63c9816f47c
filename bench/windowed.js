import { startProgram } from '../dist/main/program.js';

/**
 * Starts the built program and prints what it shows. On the first line of input, the pointer moves to the novel with
 * this title, on the second one it clicks: `node windowed.js <data folder> <title> <number of scenes>`.
 */

const [dataFolder, title, scenes] = process.argv.slice(2);
const program = await startProgram({ dataFolder });
const page = await program.desktop.connection.attach(program.windows.main.id);
const card = `[...document.querySelectorAll('main button')].find((card) => card.textContent.includes(${JSON.stringify(title)}))`;
const texts = `document.querySelectorAll('.scene-text .ProseMirror')`;
await waitFor(card);
console.log('shelf is there');

const { result } = await page.send('Runtime.evaluate', {
  expression: `(${middleOf})(${card})`,
  returnByValue: true,
});
const mouse = (type) =>
  page.send('Input.dispatchMouseEvent', { ...result.value, type, button: 'left', clickCount: 1 });

process.stdin.once('data', async () => {
  await mouse('mouseMoved');
  process.stdin.once('data', async () => {
    console.log(`clicked at ${Date.now()}`);
    await mouse('mousePressed');
    await mouse('mouseReleased');
    await waitFor(`${texts}.length`);
    console.log('text is there');
    await waitFor(`${texts}.length >= ${scenes}`);
    console.log('all is there');
  });
  console.log('pointer is there');
});
process.stdin.once('end', async () => {
  await program.end();
  process.exit(0);
});

async function waitFor(condition) {
  const look = `(async () => { while (!(${condition})) await new Promise((done) => setTimeout(done, 50)); })()`;
  await page.send('Runtime.evaluate', { expression: look, awaitPromise: true });
}

/** Runs in the page. */
function middleOf(element) {
  const { x, y, width, height } = element.getBoundingClientRect();
  return { x: x + width / 2, y: y + height / 2 };
}
