import { writeFile } from 'node:fs/promises';
import { build } from 'vite';
import { builtMark } from './ground.js';
import { bridge, page, program } from './parts.js';

await Promise.all([page, bridge, program].map((part) => build(part)));
await writeFile(builtMark, '');
