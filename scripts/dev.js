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
// No key opens the browser's own tools in an application's window.
if (process.argv.includes('--tools'))
  for (const { id } of program.desktop.windows)
    program.desktop.line.browser.send('Target.openDevTools', { targetId: id }).catch(console.error);
// Files that an open window may still ask for stay until the next start. The browser's tools cannot fetch a source map.
const watched = { ...page.build, emptyOutDir: false, sourcemap: 'inline', watch: {} };
const watcher = await build({ ...page, build: watched });
watcher.on('event', ({ code }) => {
  if (code === 'END') for (const window of program.desktop.windows) window.reload();
});
await program.ended;
process.exit(0);
