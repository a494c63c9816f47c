/*
 * Turns a stored prompt and its context into the messages for a model. Components are looked up
 * first, because their inputs go into the one scope that all messages share. Each message then
 * renders by itself, so an error spoils only that message and the rest still come out. Blank
 * messages are dropped and neighbours of one role merged at the end, so the result can be shorter
 * than the prompt.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { toError } from '#shared/errors';
import {
  RenderLimits,
  type RenderOptions,
  Template,
  type TemplateObject,
} from '#shared/prompts/language/index';
import type { PromptRenderResult } from '#shared/records/ai-requests';
import type { LlmMessage } from '#shared/records/generation';
import type { Prompt } from '#shared/records/prompts';
import type { Database } from '../storage/database';
import { logger } from '../storage/logging';
import { componentTemplate, findComponents, missingNames } from './components';
import type { PromptContext } from './context';
import { buildScope } from './scope';

const log = logger.child('TAMBERPROMPT_SERVICE');

interface RenderedPrompt extends PromptRenderResult {
  /** The first error. The message that failed holds its text, for the writer to read in a preview. */
  failure?: Error;
}

/** Renders a stored prompt to the messages for a model. */
export class TamberPromptService {
  constructor(private readonly db: Database) {}

  /** With `validate` the result also has the errors that strict rendering finds. */
  async render(
    prompt: Prompt,
    context: PromptContext,
    inputValues: Readonly<Record<string, unknown>> = {},
    { validate = false } = {},
  ): Promise<RenderedPrompt> {
    const { name, nsfw, messages: templates = [] } = prompt;
    if (!templates.length) log.warn(`Prompt "${name}" has no messages to render.`);
    const components = findComponents(this.db, prompt);
    const missingComponents = missingNames(components);
    for (const missing of missingComponents) log.warn(`Included prompt "${missing}" not found.`);
    // The prompt's own inputs come first, so among inputs with equal keys the lookup in the scope
    // finds the prompt's before a component's. An entry that is null adds none.
    const inputs = [prompt, ...components.values()].flatMap((part) => part?.inputs ?? []);
    const scope = buildScope(this.db, context, inputs, inputValues, { isNsfw: nsfw });
    const options = {
      // A reference for which no template is found becomes empty text.
      promptResolver: (reference: string) => componentTemplate(components.get(reference) ?? null) ?? '',
      nullSafeMemberAccess: true,
      nextTurn,
    };

    // All messages share these limits. A check has its own, because it would use up those of its message.
    const limits = new RenderLimits();
    const messages: LlmMessage[] = [];
    const warnings: string[] = [];
    let failure: Error | undefined;
    for (const [index, { role, content }] of templates.entries()) {
      try {
        const template = new Template(content);
        // The strict check runs before the real rendering and cannot stop it: its error becomes a
        // warning, such as "User message 2: ..." for the second template.
        const problem = validate && (await findProblem(template, scope, options));
        if (problem)
          warnings.push(`${role[0]!.toUpperCase()}${role.slice(1)} message ${index + 1}: ${problem}`);
        const text = await template.renderAsync(scope, { ...options, limits, strict: false });
        messages.push({ role, content: text.trim() });
      } catch (thrown) {
        failure ??= toError(thrown);
        log.error(`Error rendering message for prompt "${name}":`, thrown);
        const banner = `--- TAMBERPROMPT RENDER ERROR: ${toError(thrown).message} ---`;
        // The failed message keeps its role and place, with its unrendered template below the
        // banner.
        messages.push({ role, content: `${banner}\n\n${content}` });
      }
    }
    const joined = joinSameRole(messages);
    log.info(`Rendered ${joined.length} messages for prompt "${name}".`);
    return { messages: joined, missingComponents, warnings, failure };
  }
}

/**
 * Renders only for the error, and discards the text. Undefined means that strict rendering
 * succeeded.
 */
async function findProblem(template: Template, scope: TemplateObject, options: RenderOptions) {
  try {
    await template.renderAsync(scope, { ...options, strict: true });
    return undefined;
  } catch (error) {
    return toError(error).message;
  }
}

/** Removes blank messages, and joins consecutive messages of the same role. */
function joinSameRole(messages: readonly LlmMessage[]): LlmMessage[] {
  const joined: LlmMessage[] = [];
  for (const { role, content } of messages) {
    // Skipping comes before the comparison of roles, so user "A", a blank assistant message and
    // user "B" become one user message "A\nB".
    if (!content.trim()) continue;
    const last = joined.at(-1);
    // Appending changes only the object pushed below, not the message that was passed in.
    if (last?.role === role) last.content += `\n${content}`;
    else joined.push({ role, content });
  }
  return joined;
}
