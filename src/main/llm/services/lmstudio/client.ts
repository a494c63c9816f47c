/*
 * Connects the app to an LM Studio server: it runs conversations, counts the tokens of a prompt
 * and lists the downloaded models. Each operation opens its own connection through withServer and
 * works with the client it gets there. A run also goes through the shared record of loaded models,
 * and then either over HTTP or through the library's conversation loop. Errors of runs and
 * listings are converted to the server's own message on their way out.
 */
import type { LLM } from '@lmstudio/sdk';
import type { TokenEstimate } from '#shared/records/chat';
import type { ModelCapabilities } from '#shared/records/models';
import type { TokenEstimateRequest } from '../../generation';
import type { RuntimeConfig } from '../../runtime-resolver';
import type { Access, ListedModel, ModelClient, Run } from '../client';
import { withServer } from './connection';
import { runConversation } from './conversation';
import { isUnloaded, toLmStudioError } from './errors';
import { generateOverHttp, needsHttp } from './http-request';
import { LoadedModels } from './loaded-models';
import { readReasoningCapabilities } from './reasoning';

export class LmStudioProvider implements ModelClient {
  /**
   * Shared by all runs of this provider, while connections are opened anew for each attempt.
   */
  private readonly loadedModels = new LoadedModels();

  async generate(run: Run): Promise<void> {
    const { runtime, opts, report } = run;
    // A function rather than a promise, so that a repeat opens a new connection and asks for the
    // model again.
    const attempt = () =>
      withServer(runtime, opts.signal, ({ llm }, signal) =>
        this.loadedModels.use(llm, run, signal, (model) =>
          needsHttp(run) ? generateOverHttp(run) : runConversation(model, run, signal),
        ),
      );
    try {
      await attempt().catch((error) => {
        // LM Studio may unload a model at any time. As long as nothing was written and no tool has run, the request can
        // be repeated.
        if (report.hasBegun || !isUnloaded(error)) throw error;
        // There is one repeat at most: an error of this second attempt goes straight to the outer
        // catch.
        return attempt();
      });
    } catch (error) {
      // Converting comes last, because the check for an unloaded model reads the message of the
      // unconverted error.
      throw toLmStudioError(error);
    }
  }

  async countTokens(
    runtime: RuntimeConfig,
    { messages, ...parts }: TokenEstimateRequest,
    signal: AbortSignal,
  ): Promise<TokenEstimate | undefined> {
    return withServer(runtime, signal, async ({ llm }) => {
      const loaded = await llm.listLoaded();
      // The configured id may be the model's key or the identifier of a loaded instance. Only
      // loaded models are searched, so counting does not load one.
      const model = loaded.find(({ modelKey, identifier }) =>
        [modelKey, identifier].includes(runtime.modelId),
      );
      if (!model) return undefined;
      // The messages are counted after the prompt template has been applied, so its markers are
      // included. The parts are counted as bare text and need not add up to the prompt.
      const [prompt, message, attachment, system, tool] = await Promise.all([
        model.applyPromptTemplate(messages).then((text) => model.countTokens(text)),
        countPart(model, parts.messageText),
        countPart(model, parts.attachmentText),
        countPart(model, parts.systemText),
        countPart(model, parts.toolText),
      ]);
      // Tools are not in the templated messages and are added here: a prompt of 120 tokens and
      // tools of 30 give 150. A missing part stays null, but missing tools count as 0.
      return {
        promptTokens: prompt + (tool ?? 0),
        messageTokens: message,
        attachmentTokens: attachment,
        systemTokens: system,
        toolTokens: tool ?? 0,
        isEstimate: false,
      };
    });
  }

  async listModels(access: Access, signal: AbortSignal): Promise<ListedModel[]> {
    // Started before the connection opens, so that both requests run side by side; the result is
    // awaited further down.
    const reasoning = readReasoningCapabilities(access, signal);
    return withServer(access, signal, async ({ system, llm }) => {
      const downloaded = await system.listDownloadedModels('llm');
      const contexts = await readLoadedContexts(await llm.listLoaded());
      const efforts = await reasoning;
      return downloaded.map(({ modelKey: id, displayName, path, architecture = '', ...model }) => {
        const effort = efforts.get(id);
        const capabilities: ModelCapabilities = {
          vision: model.vision,
          tools: model.trainedForToolUse,
          ...(effort && { reasoning: effort }),
        };
        // Only loaded models have an entry, so a model that is merely downloaded gets no runtime
        // length.
        const runtimeContextLength = contexts.get(id);
        return {
          id,
          name: displayName || id,
          alsoKnownAs: [path, architecture],
          capabilities,
          maxContextLength: model.maxContextLength,
          ...(runtimeContextLength && { runtimeContextLength }),
        };
      });
    }).catch((error) => {
      throw toLmStudioError(error);
    });
  }
}

async function countPart(model: LLM, text?: string | null): Promise<number | null> {
  // Blank text gives null without asking the server.
  return text?.trim() ? model.countTokens(text.trim()) : null;
}

/** The context length of each loaded model. Models that are unloaded meanwhile are left out. */
async function readLoadedContexts(models: LLM[]): Promise<Map<string, number>> {
  const read = models.map(async (model) => [model.modelKey, await model.getContextLength()] as const);
  const outcomes = await Promise.allSettled(read);
  // Entries are keyed by model key. If two instances of one model are loaded, the length of the
  // later one in the list remains.
  return new Map(outcomes.flatMap((outcome) => (outcome.status === 'fulfilled' ? [outcome.value] : [])));
}
