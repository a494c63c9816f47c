import { utimes, writeFile } from 'node:fs/promises';
import { build } from 'vite';
import { bridge, page, program } from './build-config.js';
import { buildStamp } from './build-state.js';

// `NODE_ENV=development npm start` asks for a story to try things on, not for the slow development version of the pages.
process.env.NODE_ENV = 'production';
const startedAt = new Date();
await Promise.all([page, bridge, program].map((part) => build(part)));
await writeFile(buildStamp, '');
// A source that was changed during the build may be in it with its old content. It must count as newer.
await utimes(buildStamp, startedAt, startedAt);
