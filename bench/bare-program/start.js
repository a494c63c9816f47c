import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import { extname, join } from 'node:path';
import Database from 'better-sqlite3';
import { processorTime } from '../processor-time.js';

/**
 * The least program that shows the novels of a database in a window, for comparison with the start of the real one. It
 * prints the time when they are there: `node start.js <database> <page folder> <browser> <arguments of the browser>`.
 */

const [file, pageFolder, browser, ...flags] = process.argv.slice(2);
const database = new Database(file, { readonly: true });
const types = { '.html': 'text/html', '.js': 'text/javascript', '.css': 'text/css' };

const server = createServer(async ({ url }, response) => {
  if (url === '/shown') return end();
  if (url === '/novels') return response.end(JSON.stringify(database.prepare('SELECT * FROM novels').all()));
  const path = url === '/' ? '/index.html' : url;
  const content = await readFile(join(pageFolder, path)).catch(() => null);
  response.writeHead(content ? 200 : 404, { 'Content-Type': types[extname(path)] ?? 'font/woff2' });
  response.end(content);
});
await once(server.listen(0, '127.0.0.1'), 'listening');
const window = spawn(browser, [...flags, `--app=http://127.0.0.1:${server.address().port}/`]);

async function end() {
  console.log(`shown at ${Date.now()} after ${processorTime()} ms`);
  window.kill();
  await once(window, 'exit');
  process.exit();
}
