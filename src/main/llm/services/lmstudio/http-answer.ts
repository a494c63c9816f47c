import {
  errorTextOf,
  incompleteStream,
  parseJson,
  ServiceError,
  UNKNOWN_FORMAT,
} from '../../errors/service-error';
import type { RunReport } from '../../run-report';
import { readLines } from '../read-lines';
import { describeItem, ServerCalls } from './server-calls';

/** The server's summary of an answer: the last event of a stream, or the whole response. */
export interface Result {
  output?: { type: string }[];
  stats?: { input_tokens?: number; total_output_tokens?: number; tokens_per_second?: number };
}

/** Reads an answer in one piece. */
export async function readWholeAnswer(answer: Response, report: RunReport): Promise<Result> {
  const result = parseJson(await answer.text()) as Result | undefined;
  if (!Array.isArray(result?.output)) throw new ServiceError(UNKNOWN_FORMAT);
  for (const [index, item] of result.output.entries()) {
    if (item.type === 'reasoning') report.reasoning(textOf(item));
    else if (item.type === 'message') report.text(textOf(item));
    else for (const event of describeItem(item, index + 1)) report.tool(event);
  }
  return result;
}

/** Reads a stream of events, and returns the last one's result. */
export async function readStream(answer: Response, report: RunReport): Promise<Result> {
  const calls = new ServerCalls(report);
  let hasBegun = false;
  let hasText = false;
  for await (const { event, data } of eventsOf(answer)) {
    hasBegun = true;
    switch (event) {
      case 'reasoning.start':
      case 'reasoning.end':
        report.thinking(event === 'reasoning.start');
        break;
      case 'reasoning.delta':
        report.reasoning(textOf(data));
        break;
      case 'message.delta':
        report.text(textOf(data));
        hasText = true;
        break;
      case 'error':
        throw new ServiceError(errorTextOf(data) ?? 'LM Studio streaming request failed.');
      case 'chat.end': {
        const result = (data as { result?: Result }).result ?? (data as Result);
        // Without pieces of the text before it, the last event brings the whole answer.
        if (!hasText)
          for (const item of result.output ?? []) if (item.type === 'message') report.text(textOf(item));
        return result;
      }
      default:
        calls.handle(event, data);
    }
  }
  throw incompleteStream(hasBegun);
}

/** The text of an item. Its place differs between versions of the server. */
function textOf(value: unknown): string {
  if (typeof value === 'string') return value;
  if (typeof value !== 'object' || value === null) return '';
  const { content, text, delta } = value as Record<string, unknown>;
  return textOf([content, text].find((part) => part && typeof part === 'string') ?? delta);
}

interface ServerEvent {
  event: string;
  data: object | string;
}

async function* eventsOf(answer: Response): AsyncGenerator<ServerEvent> {
  let event = 'message';
  let data: string[] = [];
  const endEvent = (): ServerEvent[] => {
    const text = data.join('\n');
    const ended = text ? [{ event, data: (parseJson(text) as object | undefined) ?? text }] : [];
    event = 'message';
    data = [];
    return ended;
  };
  for await (const line of readLines(answer)) {
    const [, field, value = ''] = /^(event|data):\s*(.*)$/.exec(line) ?? [];
    if (field === 'event') event = value.trim();
    if (field === 'data') data.push(value);
    if (!line) yield* endEvent();
  }
  // The last event may lack its empty line.
  yield* endEvent();
}
