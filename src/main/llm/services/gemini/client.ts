/*
 * Runs conversations with Gemini models and lists the models that can chat. A run builds one
 * request, then alternates between reading a streamed turn and answering the tool calls in it,
 * until a turn leaves nothing to answer. The request's contents array is the conversation's
 * memory: each answered turn is appended to it, and the next turn is asked with the grown array.
 * Text, reasoning and usage reach the caller through the run's report, while refusals and cut
 * answers are thrown as errors.
 */
import {
  type Content,
  FinishReason,
  FunctionCallingConfigMode,
  type GenerateContentConfig,
  type GenerateContentParameters,
  GoogleGenAI,
  type Part,
} from '@google/genai/web';
import { isJsonObject } from '#shared/json-object';
import { settingOf } from '#shared/models/settings';
import {
  ANSWER_TRUNCATED,
  IncompleteAnswerError,
  incompleteStream,
  parseJson,
} from '../../errors/service-error';
import type { CompletionOpts } from '../../generation';
import { splitSystem } from '../../roles';
import type { Access, ListedModel, ModelClient, Run } from '../client';
import { fetchWithoutTimeout } from '../fetch-without-timeout';
import { REASONING_TOKENS } from '../max-tokens';
import { canChat, findMaxTokens, reasoningOf, thinkingConfig } from './abilities';

export class GeminiProvider implements ModelClient {
  async generate(run: Run): Promise<void> {
    const service = connect(run.runtime);
    const request = await buildRequest(service, run);
    // Counts over all turns of the run, so that ids stay distinct when a later turn calls tools
    // again.
    let calls = 0;
    for (;;) {
      const parts = await readTurn(service, request, run);
      const answers: Part[] = [];
      for (const { functionCall: call } of parts) {
        // A call without a name, or in a run without tools, gets no answer. If no other call is
        // answered either, the run ends after this turn.
        if (!call?.name || !run.tools) continue;
        const { name, args: parameters = {} } = call;
        const { text, isError } = await run.tools.call({ id: `gemini-tool-${++calls}`, name, parameters });
        // The model can tell a failure from a result by the key: a failed call comes back as {
        // error: text }.
        const response = isError ? { error: text } : asRecord(text);
        // The id sent back is the service's own, and only when it gave one; the numbered id above
        // is for the run's tools alone.
        answers.push({ functionResponse: { name, response, ...(call.id && { id: call.id }) } });
      }
      if (answers.length === 0) return;
      // Reasoning parts are signed and must go back unchanged.
      request.contents.push({ role: 'model', parts }, { role: 'user', parts: answers });
    }
  }

  async listModels(access: Access, abortSignal: AbortSignal): Promise<ListedModel[]> {
    const models: ListedModel[] = [];
    for await (const model of await connect(access).models.list({
      config: { pageSize: 100, abortSignal },
    })) {
      if (!canChat(model)) continue;
      // The listed name models/gemini-2.5-pro becomes the id gemini-2.5-pro.
      const id = model.name?.replace(/^models\//, '') ?? '';
      models.push({
        id,
        name: model.displayName || id,
        capabilities: { tools: true, vision: true, reasoning: reasoningOf(model) },
        ...(model.inputTokenLimit && { maxContextLength: model.inputTokenLimit }),
      });
    }
    return models;
  }
}

/** Connects with the library's browser build. The one for Node also loads everything for Google Cloud logins. */
function connect({ connection, secrets }: Access): GoogleGenAI {
  // An empty address is left out below, so that the library uses its default one.
  const baseUrl = settingOf(connection, 'baseUrl');
  return new GoogleGenAI({
    apiKey: secrets.apiKey,
    vertexai: false,
    httpOptions: { fetch: fetchWithoutTimeout(secrets, baseUrl), ...(baseUrl && { baseUrl }) },
  });
}

type Request = GenerateContentParameters & { contents: Content[] };

async function buildRequest(service: GoogleGenAI, { messages, runtime, opts, tools }: Run): Promise<Request> {
  const { connection, modelId } = runtime;
  const { system, turns } = splitSystem(messages);
  const longest = await findMaxTokens(service, modelId, settingOf(connection, 'baseUrl'), opts.signal);
  const thinking = thinkingConfig(modelId, opts.reasoningEffort);
  // Reasoning counts towards the output limit, so room for it is added when thoughts are on.
  // Otherwise a small limit could be used up before the answer begins. Without a wanted limit this
  // stays undefined.
  const wantedTokens = opts.maxTokens && opts.maxTokens + (thinking?.includeThoughts ? REASONING_TOKENS : 0);
  // When both limits are known, the smaller one is sent: 10,000 wanted tokens with a model limit
  // of 8192 send 8192. When only one is known, that one is sent.
  const config: GenerateContentConfig = {
    abortSignal: opts.signal,
    maxOutputTokens: wantedTokens && longest ? Math.min(wantedTokens, longest) : (wantedTokens ?? longest),
    temperature: opts.temperature,
    topP: opts.top_p,
    topK: opts.top_k,
    thinkingConfig: thinking,
    ...(system && { systemInstruction: system }),
    ...(tools && {
      tools: [
        {
          functionDeclarations: tools.schemas.map(
            ({ function: { name, description = name, parameters } }) => ({
              name,
              description,
              parametersJsonSchema: parameters,
            }),
          ),
        },
      ],
      toolConfig: opts.toolChoice && { functionCallingConfig: mapToolChoice(opts.toolChoice) },
    }),
  };
  // The service calls the assistant's role model. System messages were split off before and travel
  // as systemInstruction instead.
  const contents = turns.map(({ role, content }) => ({
    role: role === 'assistant' ? 'model' : role,
    parts: [{ text: content }],
  }));
  return { model: modelId, contents, config };
}

/** Converts a tool's result to an object, which the service requires. */
function asRecord(result: string): Record<string, unknown> {
  // A result of {"seen":"fog"} goes as that object, while the plain text fog becomes { output:
  // 'fog' }.
  const parsed = parseJson(result);
  return isJsonObject(parsed) ? parsed : { output: result };
}

function mapToolChoice(choice: NonNullable<CompletionOpts['toolChoice']>) {
  const { NONE, AUTO, ANY } = FunctionCallingConfigMode;
  // A single required tool has no mode of its own: it is expressed as ANY with one allowed name.
  if (choice.type === 'tool') return { mode: ANY, allowedFunctionNames: [choice.name] };
  return { mode: { none: NONE, auto: AUTO, required: ANY }[choice.type] };
}

/** Reads one turn. Every request is a stream, since connections that stay silent during a long answer are closed. */
async function readTurn(
  { models }: GoogleGenAI,
  request: Request,
  { isStreaming, report }: Run,
): Promise<Part[]> {
  // Collects the parts as they came, thoughts and calls included, because the caller sends the
  // whole turn back to the service.
  const parts: Part[] = [];
  let finished: FinishReason | undefined;
  const reportPart = ({ text = '', thought }: Part) => (thought ? report.reasoning(text) : report.text(text));
  const stream = await models.generateContentStream(request);
  for await (const { candidates, promptFeedback, usageMetadata: usage } of stream) {
    if (promptFeedback?.blockReason)
      throw new IncompleteAnswerError('Google Gemini has refused the request.');
    // A chunk may come without candidates, for example with usage alone; it then adds no parts.
    // Only the first candidate is read.
    const [{ content, finishReason } = {}] = candidates ?? [];
    parts.push(...(content?.parts ?? []));
    if (isStreaming) content?.parts?.forEach(reportPart);
    // A later chunk without a reason must not erase one that came before.
    finished = finishReason ?? finished;
    report.usage({
      promptTokens: usage?.promptTokenCount,
      predictedTokens: usage?.candidatesTokenCount,
      totalTokens: usage?.totalTokenCount,
    });
  }
  // Without streaming, the pieces are joined and reported once, reasoning before text.
  if (!isStreaming) {
    const textOf = (some: Part[]) => some.map(({ text = '' }) => text).join('');
    report.reasoning(textOf(parts.filter(({ thought }) => thought)));
    report.text(textOf(parts.filter(({ thought }) => !thought)));
  }
  // The turn is closed before the checks below, so what was written is already reported when one
  // of them throws.
  report.endTurn();
  const hasCalls = parts.some(({ functionCall }) => functionCall);
  // A stream without any finish reason has broken off. The error depends on whether parts had
  // arrived.
  if (!finished) throw incompleteStream(parts.length > 0);
  // This comes before the exception for tool calls: a turn cut at the limit fails even if it holds
  // calls, so those calls are not run.
  if (finished === FinishReason.MAX_TOKENS) throw new IncompleteAnswerError(ANSWER_TRUNCATED);
  // Some compatible servers end a turn that calls tools with a reason of their own.
  if (finished !== FinishReason.STOP && !hasCalls)
    throw new IncompleteAnswerError(`Google Gemini has withheld the answer (${finished}).`);
  return parts;
}
