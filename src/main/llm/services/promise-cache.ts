/** Caches results by key. A request that failed is repeated next time. */
export function createPromiseCache<Answer>() {
  const answers = new Map<string, Promise<Answer>>();
  return (key: string, request: () => Promise<Answer>): Promise<Answer> => {
    const answer = answers.get(key) ?? request();
    answers.set(key, answer);
    answer.catch(() => answers.delete(key));
    return answer;
  };
}
