import './ready.js';

/** Runs the program with data of its own, and reloads the windows after every change of the pages. */

// Stack traces refer to the source files.
process.setSourceMapsEnabled(true);
process.env.NODE_ENV = 'development';
process.env.TAMBERLYN_APP_DATA_DIR_NAME ??= 'tamberlyn_dev';
const [{ startProgram }, { build }, { page }] = await Promise.all([
  import('../dist/main/program.js'),
  import('vite'),
  import('./build-config.js'),
]);

const program = await startProgram({ quitOn: ['SIGINT', 'SIGTERM'] });
if (!program) process.exit(0);
// Keyboard shortcuts for the browser's developer tools are off in application windows.
if (process.argv.includes('--tools'))
  for (const { id } of program.desktop.windows)
    program.desktop.connection.browser.send('Target.openDevTools', { targetId: id }).catch(console.error);
// Old files stay until the next start, since an open window may still load them. Source maps are inline, because the
// developer tools cannot fetch them.
const watched = { ...page.build, emptyOutDir: false, sourcemap: 'inline', watch: {} };
const watcher = await build({ ...page, build: watched });
watcher.on('event', ({ code }) => {
  if (code === 'END') for (const window of program.desktop.windows) window.reload();
});
await program.ended;
process.exit(0);
