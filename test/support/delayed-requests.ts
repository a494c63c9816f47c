import { onTestFinished, vi } from 'vitest';
import type { startProgram } from './program';

type Running = Pick<Awaited<ReturnType<typeof startProgram>>, 'program'>;

/** Until the test ends, requests on a channel run only after `first`, and fail if `first` does. */
export const delayRequest = (
  { program: { router } }: Running,
  delayedChannel: string,
  first: () => unknown,
) =>
  wrapRequests(router, delayedChannel, async (ask) => {
    await first();
    return ask();
  });

/** Until the test ends, answers on a channel are sent only after `first`. The requests themselves run at once. */
export const delayAnswer = ({ program: { router } }: Running, delayedChannel: string, first: () => unknown) =>
  wrapRequests(router, delayedChannel, async (ask) => {
    const answer = ask();
    await first();
    return answer;
  });

function wrapRequests(
  router: Running['program']['router'],
  delayedChannel: string,
  wrap: (ask: () => Promise<unknown>) => Promise<unknown>,
) {
  const answer = router.handleRequest.bind(router);
  const spy = vi
    .spyOn(router, 'handleRequest')
    .mockImplementation((...question) =>
      question[0] === delayedChannel ? wrap(() => answer(...question)) : answer(...question),
    );
  onTestFinished(() => spy.mockRestore());
  return spy;
}
