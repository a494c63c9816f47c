import { join } from 'node:path';
import { runnerImport } from 'vite';

/** Serves small language packages on this machine, to try their installation. */

const feed = join(import.meta.dirname, '..', 'test', 'support', 'language-feed.ts');
const { module } = await runnerImport(feed, { configFile: false });
const { baseUrl } = await module.startLanguageFeed();
console.log(`Start the program with TAMBERLYN_UPDATES_BASE_URL=${baseUrl}`);
