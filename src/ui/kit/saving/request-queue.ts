export type RequestQueue = ReturnType<typeof requestQueue>;

/** Sends each request when the one before is answered, whether that has succeeded or not. */
export function requestQueue() {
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
