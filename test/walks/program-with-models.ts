import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll } from 'vitest';
import { startModels } from '../support/models';
import { startProgram } from '../support/program';

export let program: Awaited<ReturnType<typeof startProgram>>;
export let models: Awaited<ReturnType<typeof startModels>>;

export const call = async <Answer = { id: string }>(member: string, ...args: unknown[]) =>
  ((await program.call(member, ...args)) as { data: Answer }).data;

/** Starts the program, with the data of its last run unless another folder is named. */
export async function start(dataDir = program.dataDir) {
  program = await startProgram({ scripted: false, dataDir });
  await program.page.setViewport({ width: 1300, height: 900 });
  await program.page.waitForSelector('#main-content');
}

/** Starts the program and a service of models for all tests of a file. */
export function startOnce(...setting: Parameters<typeof startModels>) {
  let folder: string;
  beforeAll(async () => {
    folder = mkdtempSync(join(tmpdir(), 'tamberlyn-walk-'));
    models = await startModels(...setting);
    await start(join(folder, 'data'));
    const { id } = await call('llmProviders.create', models.connection('ollama'));
    await call('llmProviders.test', id);
  });
  afterAll(async () => {
    await program?.stop();
    await models?.stop();
    rmSync(folder, { recursive: true, force: true });
  });
}
