/*
 * Connects a model client to the chat tools. The client asks for the schemas, checks whether a
 * tool is handled here, shows the progress texts and calls execute, which passes the request to
 * the registry with the context given at construction. Nothing is validated here beyond the
 * presence of a tool name.
 */
import type { ToolProvider, ToolSchema } from '../../llm/generation';
import type { ChatToolRegistry } from './registry';
import type { ChatToolExecutionContext } from './tool';

export interface ToolCallRequest {
  tool?: string;
  parameters?: unknown;
}

/** The tools of one answer, in the form that the clients of the model services expect. */
export class ChatToolsPlugin implements ToolProvider {
  constructor(
    private readonly registry: ChatToolRegistry,
    private readonly context: ChatToolExecutionContext,
  ) {}

  getName(): string {
    return 'tamberlyn_chat_tools';
  }

  getDescription(): string {
    return 'Tamberlyn chat tools for story data lookup.';
  }

  getTools(): ToolSchema[] {
    return this.registry.listToolSchemas();
  }

  handlesTool(name: string): boolean {
    return this.registry.get(name) !== null;
  }

  getPreparationDescription(name: string): string {
    return `Preparing ${name}…`;
  }

  getRunningDescription(name: string, _parameters?: unknown): string {
    return `Running ${name}`;
  }

  getCompletedDescription(name: string, _parameters: unknown, result: unknown): string {
    // Results with a matches key are reported as a count, and a value that is no array counts as
    // 0. Anything else, null included, gets the plain text.
    if (typeof result !== 'object' || result === null || !('matches' in result)) return `Completed ${name}`;
    return `Found ${Array.isArray(result.matches) ? result.matches.length : 0} matches`;
  }

  async execute(_client: unknown, { tool, parameters }: ToolCallRequest): Promise<unknown> {
    if (!tool) throw new Error('Tool name is required.');
    // Absent parameters become an empty object, so the schema check names the fields that are
    // missing.
    return this.registry.execute(tool, parameters ?? {}, this.context);
  }
}
