export type RequestQueue = ReturnType<typeof requestQueue>;

/** Sends requests one after another. A failed request does not stop the following ones. */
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
