import type { ToolChunk } from '#shared/records/generation';
import { parseJson } from '../../errors/fault';
import type { RunReport } from '../../report';

// A server can have tools of its own. It calls them itself and only tells of it.

/** What the server says of a call; other versions leave parts of it out. */
interface Told {
  tool?: unknown;
  arguments?: unknown;
  output?: unknown;
  error?: unknown;
  content?: unknown;
}

const idOf = (count: number) => `lmstudio-native-tool-${count}`;
const asText = (value: unknown) => (typeof value === 'string' && value ? value : undefined);
const readResult = (output: unknown) =>
  (typeof output === 'string' ? (parseJson(output) ?? output) : output) ?? null;

/** A call in an answer that came in one piece, if the item is one. */
export function describeItem(item: Told & { type: string }, place: number): ToolChunk[] {
  const common = { type: 'tool', id: idOf(place), name: asText(item.tool) ?? 'tool', done: true } as const;
  const call = { params: item.arguments ?? null, result: readResult(item.output) };
  if (item.type === 'tool_call') return [{ ...common, state: 'completed', call }];
  if (item.type !== 'invalid_tool_call') return [];
  const status = asText(item.error) ?? asText(item.content) ?? 'Invalid tool call.';
  return [{ ...common, state: 'error', status, call }];
}

/** The calls of a streamed answer, one after the other. */
export class ServerCalls {
  private readonly report: RunReport;
  private count = 0;
  private current: { type: 'tool'; id: string; name: string } | undefined;

  constructor(report: RunReport) {
    this.report = report;
  }

  hear(event: string, data: object | string) {
    const told: Told = typeof data === 'string' ? {} : data;
    if (event === 'tool_call.start')
      this.current = { type: 'tool', id: idOf(++this.count), name: asText(told.tool) ?? 'tool' };
    const { current, report } = this;
    if (!current) return;
    const call = { params: told.arguments ?? null, result: null };
    switch (event) {
      case 'tool_call.start':
        return report.tool({ ...current, state: 'running', call, done: false });
      case 'tool_call.arguments':
        call.params = told.arguments ?? data;
        return report.tool({ ...current, state: 'running', call, done: false });
      case 'tool_call.success': {
        const result = readResult(typeof data === 'string' ? data : told.output);
        report.tool({ ...current, state: 'completed', call: { ...call, result }, done: true });
        break;
      }
      case 'tool_call.failure': {
        const status = asText(told.error) ?? asText(told.content) ?? asText(data) ?? 'Tool call failed.';
        report.tool({ ...current, state: 'error', status, call, done: true });
        break;
      }
      default:
        return;
    }
    this.current = undefined;
  }
}
