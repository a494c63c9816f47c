/*
 * Forks the program and drives its page over the message channel of the child process. The child
 * must first send its session id; only then is the browser connection opened and the page awaited.
 * The caller ends everything with `kill`, which takes down the descendants too.
 */
import { fork, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { inspectThrough } from './inspect';
import { callMember } from './program';
import { patience } from './waiting';

/** The ids of all descendants of a process. */
export function startedBy(pid: number): number[] {
  const { stdout } = spawnSync('pgrep', ['-P', String(pid)], { encoding: 'utf8' });
  // Without children the output is empty, and an unfiltered '' would become process 0.
  const own = stdout.split('\n').filter(Boolean).map(Number);
  return own.flatMap((child) => [child, ...startedBy(child)]);
}

/** Starts the built program in a process of its own, so that a test can kill it. */
export async function startToKill(dataDir: string, ...pageFolder: string[]) {
  // Node leaves out variables that are undefined, so the child does not inherit E2E.
  const env = {
    ...process.env,
    E2E: undefined,
    TAMBERLYN_WINDOW_VISIBLE: '0',
    TAMBERLYN_LOG_DIR: join(dataDir, 'logs'),
  };
  const script = join(import.meta.dirname, 'program-to-kill.js');
  const program = fork(script, [dataDir, ...pageFolder], { env, stdio: 'ignore' });
  const ended = once(program, 'exit');
  // An exit before the first `started` message rejects. A later exit changes nothing, since the
  // promise is already settled.
  const sessionId = await new Promise<string>((started, failed) => {
    program.on('message', (message: { started?: string }) => message.started && started(message.started));
    ended.then(() => failed(new Error('The program has ended.')));
  });
  const connection: Parameters<typeof inspectThrough>[0] = {
    // The program may have been killed.
    write: (message) => program.send(message, () => {}),
    onMessage(listener) {
      program.on('message', listener);
      return () => program.off('message', listener);
    },
  };
  const browser = await inspectThrough(connection, sessionId);
  const target = await browser.waitForTarget((candidate) => candidate.url().includes('?window='));
  const page = (await target.page())!;
  page.setDefaultTimeout(patience);
  return {
    dataDir,
    page,
    call: (member: string, ...args: unknown[]) => callMember(page, member, args),
    /** Ends the program and its browser at once. */
    async kill() {
      // The descendants are listed before the signal goes out: once a parent is dead, its children
      // get another parent and pgrep no longer finds them.
      spawnSync('kill', ['-9', ...[...startedBy(program.pid!), program.pid!].map(String)]);
      await ended;
      await browser.disconnect();
    },
  };
}
