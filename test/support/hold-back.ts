import { onTestFinished, vi } from 'vitest';
import type { startProgram } from './program';

type Running = Pick<Awaited<ReturnType<typeof startProgram>>, 'program'>;

/** Until the test is over, the program does what pages ask for on this channel only after `first`, if that succeeds. */
export const holdBack = ({ program: { router } }: Running, held: string, first: () => unknown) =>
  between(router, held, async (ask) => {
    await first();
    return ask();
  });

/** The same for the answer alone: it is done at once, in the order in which pages ask. */
export const answerLate = ({ program: { router } }: Running, held: string, first: () => unknown) =>
  between(router, held, async (ask) => {
    const answer = ask();
    await first();
    return answer;
  });

function between(
  router: Running['program']['router'],
  held: string,
  around: (ask: () => Promise<unknown>) => Promise<unknown>,
) {
  const answer = router.handleRequest.bind(router);
  const line = vi
    .spyOn(router, 'handleRequest')
    .mockImplementation((...question) =>
      question[0] === held ? around(() => answer(...question)) : answer(...question),
    );
  onTestFinished(() => line.mockRestore());
  return line;
}
