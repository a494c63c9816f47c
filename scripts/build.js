import { writeFile } from 'node:fs/promises';
import { build } from 'vite';
import { bridge, page, program } from './build-config.js';
import { buildStamp } from './build-state.js';

await Promise.all([page, bridge, program].map((part) => build(part)));
await writeFile(buildStamp, '');
