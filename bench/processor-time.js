import { existsSync, readdirSync, readFileSync } from 'node:fs';

/**
 * The processor time in milliseconds that this process and all that it has started have used. A busy machine hardly
 * changes it. Undefined where the system has no `/proc`.
 */
export function processorTime() {
  if (!existsSync('/proc/self/stat')) return undefined;
  const processes = readdirSync('/proc').filter(Number).flatMap(readProcess);
  const own = new Set([process.pid]);
  // The loop also visits the processes that it adds to the set.
  for (const id of own) for (const child of processes) if (child.parent === id) own.add(child.id);
  const ticks = processes.filter(({ id }) => own.has(id)).reduce((sum, { ticks }) => sum + ticks, 0);
  return ticks * 10;
}

/** A process may end before it is read. */
function readProcess(id) {
  try {
    const fields = readFileSync(`/proc/${id}/stat`, 'utf8').split(') ').at(-1).split(' ').map(Number);
    const [parent, user, system, userOfEnded, systemOfEnded] = [1, 11, 12, 13, 14].map((at) => fields[at]);
    return { id: Number(id), parent, ticks: user + system + userOfEnded + systemOfEnded };
  } catch {
    return [];
  }
}
