import { startProgram } from '../dist/main/program.js';
import { processorTime } from './processor-time.js';

/** Starts the built program and prints the time when its page shows a text: `node started.js <data folder> <text>`. */

const [dataFolder, text] = process.argv.slice(2);
const program = await startProgram({ dataFolder });
const { desktop, windows } = program;
const page = await desktop.connection.attach(windows.main.id);
await page.send('Runtime.evaluate', {
  expression: `(${shows})(${JSON.stringify(text)})`,
  awaitPromise: true,
});
console.log(`shown at ${Date.now()} after ${processorTime()} ms`);
await program.end();
process.exit(0);

/** Runs in the page. */
function shows(text) {
  return new Promise((done) => {
    const look = () => {
      if (document.body?.textContent.includes(text)) requestAnimationFrame(() => setTimeout(done));
      else requestAnimationFrame(look);
    };
    look();
  });
}
