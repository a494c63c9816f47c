interface Item {
  type: string;
}

interface Request {
  input: Item[];
  previous_response_id?: string;
}

/** The conversations that OpenAI's service keeps, so that a request only has what is new. */
export class KeptResponses {
  private readonly conversations = new Map<string, Item[]>();

  /** Puts the earlier conversation into a request that refers to it. */
  withEarlier(body: string): string {
    if (!body.includes('previous_response_id')) return body;
    const { previous_response_id: id, ...request }: Request = JSON.parse(body);
    return JSON.stringify({ ...request, input: [...this.conversations.get(id!)!, ...request.input] });
  }

  /** Keeps the conversation with its answer, if that calls tools. */
  keep(body: string, answer: string) {
    if (!answer.includes('function_call')) return;
    const json = /^event: response\.completed\ndata: (.*)$/m.exec(answer)?.[1] ?? answer;
    const { response = JSON.parse(json) } = JSON.parse(json);
    const calls = response.output.filter(({ type }: Item) => type === 'function_call');
    this.conversations.set(response.id, [...(JSON.parse(body) as Request).input, ...calls]);
  }
}

/** Turns the summaries of an answer into the reasoning itself. */
export const withoutSummaries = (answer: string) =>
  answer
    .replaceAll('response.reasoning_summary_text', 'response.reasoning_text')
    .replace(/"summary":(\[{.*?}\])/g, '"summary":[],"content":$1');
