import { z } from 'zod';
import { withoutHiddenSections } from '#shared/kept-from-ai';
import type { ToolSchema } from '../../llm/generation';
import { describeParameters, normalizeToolSchema } from './offered-schema';
import type { ChatTool, ChatToolExecutionContext } from './tool';

/** All tools by name. They are registered when the program starts. */
export class ChatToolRegistry {
  private readonly tools = new Map<string, ChatTool>();

  register(tool: ChatTool): void {
    if (this.tools.has(tool.name)) throw new Error(`Tool "${tool.name}" is already registered.`);
    this.tools.set(tool.name, tool);
  }

  list(): ChatTool[] {
    return [...this.tools.values()];
  }

  /** The schemas that are sent to models. */
  listToolSchemas(): ToolSchema[] {
    return this.list().map(({ toolSchema }) => normalizeToolSchema(toolSchema));
  }

  get(name: string): ChatTool | null {
    return this.tools.get(name) ?? null;
  }

  /** Runs a tool. All calls come through here, so that hidden sections are removed from every result. */
  async execute(name: string, parameters: unknown, context: ChatToolExecutionContext): Promise<unknown> {
    context.abortSignal?.throwIfAborted();
    const tool = this.get(name);
    if (!tool) throw new Error(`Tool "${name}" is not registered.`);
    const checked = tool.inputSchema.safeParse(parameters);
    if (!checked.success)
      throw new Error(
        `${z.prettifyError(checked.error)}\nThe parameters are: ${describeParameters(tool.inputSchema)}`,
      );
    await context.savePages?.(tool.deletedIds?.(checked.data));
    context.abortSignal?.throwIfAborted();
    return withoutHiddenSections(await tool.execute(checked.data, context));
  }
}
