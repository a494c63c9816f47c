import './ready.js';

/** Runs the program on data of its own. Every change of the pages is built at once, and the open windows show it. */

// Errors name the lines of the source files.
process.setSourceMapsEnabled(true);
process.env.NODE_ENV = 'development';
process.env.TAMBERLYN_APP_DATA_DIR_NAME ??= 'tamberlyn_dev';
const [{ startProgram }, { build }, { page }] = await Promise.all([
  import('../dist/main/program.js'),
  import('vite'),
  import('./parts.js'),
]);

const program = await startProgram({ quitOn: ['SIGINT', 'SIGTERM'] });
if (!program) process.exit(0);
// What an open window may still ask for stays until the next start.
const watched = { ...page.build, emptyOutDir: false, watch: {} };
const watcher = await build({ ...page, build: watched });
watcher.on('event', ({ code }) => {
  if (code === 'END') for (const window of program.desktop.windows) window.reload();
});
await program.ended;
process.exit(0);
