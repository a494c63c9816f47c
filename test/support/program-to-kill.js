import { startProgram } from '../../dist/main/program.js';

/** Runs the built program for `startToKill`, and passes the messages of its browser on. */

const [dataFolder, pageFolder] = process.argv.slice(2);
// A test that fails early kills nothing.
process.once('disconnect', () => process.exit());
let sessionId;
await startProgram({
  dataFolder,
  pageFolder,
  watch: async ({ connection }) => {
    ({ sessionId } = await connection.browser.send('Target.attachToBrowserTarget'));
    connection.onMessage((message) => process.send(message));
    process.on('message', (message) => connection.write(message));
  },
});
process.send({ started: sessionId });
