/** Runs a program that writes without a pause and prints each record after the page was told that it is saved. */

import { resolve } from 'node:path';
import { startProgram } from './program';

const pageFolder = resolve('test/support/plain-page');
const { call } = await startProgram({ dataDir: process.argv[2], scripted: false, pageFolder });
for (let number = 1; ; number += 1) {
  const title = `Series ${number}`;
  await call('series.create', { title });
  console.log(`saved: ${title}`);
}
