import { onTestFinished, vi } from 'vitest';
import type { startProgram } from './program';

/** Until the test is over, the program does what pages ask for on this channel only after `first`, if that succeeds. */
export function holdBack(
  { program: { router } }: Pick<Awaited<ReturnType<typeof startProgram>>, 'program'>,
  held: string,
  first: () => unknown,
) {
  const answer = router.ask.bind(router);
  const line = vi.spyOn(router, 'ask').mockImplementation(async (channel, ...rest) => {
    if (channel === held) await first();
    return answer(channel, ...rest);
  });
  onTestFinished(() => line.mockRestore());
  return line;
}
