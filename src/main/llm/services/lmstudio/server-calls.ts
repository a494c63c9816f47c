import type { ToolChunk } from '#shared/records/generation';
import { parseJson } from '../../errors/service-error';
import type { RunReport } from '../../run-report';

// Tools of the LM Studio server itself. It runs them and only reports their calls.

/** The server's report of a tool call. Each repeats the arguments. Older versions leave parts out. */
interface CallReport {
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

/** The tool call in an item of a complete answer, if it is one. */
export function describeItem(item: CallReport & { type: string }, index: number): ToolChunk[] {
  const common = { type: 'tool', id: idOf(index), name: asText(item.tool) ?? 'tool', done: true } as const;
  const call = { params: item.arguments ?? null, result: readResult(item.output) };
  if (item.type === 'tool_call') return [{ ...common, state: 'completed', call }];
  if (item.type !== 'invalid_tool_call') return [];
  const status = asText(item.error) ?? asText(item.content) ?? 'Invalid tool call.';
  return [{ ...common, state: 'error', status, call }];
}

/** Reports the tool calls in a stream. */
export class ServerCalls {
  private count = 0;
  private current: { type: 'tool'; id: string; name: string } | undefined;

  constructor(private readonly report: RunReport) {}

  handle(event: string, data: object | string) {
    const details: CallReport = typeof data === 'string' ? {} : data;
    if (event === 'tool_call.start')
      this.current = { type: 'tool', id: idOf(++this.count), name: asText(details.tool) ?? 'tool' };
    const { current, report } = this;
    if (!current) return;
    const call = {
      params: details.arguments ?? (event === 'tool_call.arguments' ? data : null),
      result: null,
    };
    switch (event) {
      case 'tool_call.start':
      case 'tool_call.arguments':
        return report.tool({ ...current, state: 'running', call, done: false });
      case 'tool_call.success': {
        const result = readResult(typeof data === 'string' ? data : details.output);
        report.tool({ ...current, state: 'completed', call: { ...call, result }, done: true });
        break;
      }
      case 'tool_call.failure': {
        const status =
          asText(details.error) ?? asText(details.content) ?? asText(data) ?? 'Tool call failed.';
        report.tool({ ...current, state: 'error', status, call, done: true });
        break;
      }
      default:
        return;
    }
    this.current = undefined;
  }
}
