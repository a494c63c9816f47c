/** A line of requests: each of them is sent when the one before is answered, whether that has succeeded or not. */
export function lineOfRequests() {
  let last: Promise<unknown> | undefined;
  return <Answer>(request: () => Promise<Answer>): Promise<Answer> => {
    const turn = last ? last.then(request) : request();
    const done = turn.catch(() => undefined);
    last = done;
    done.then(() => {
      if (last === done) last = undefined;
    });
    return turn;
  };
}
