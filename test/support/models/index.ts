import { once } from 'node:events';
import { request as ask, createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import { type Duplex, Readable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import { type ChatCompletionRequest, LLMock, upgradeToWebSocket } from '@copilotkit/aimock';
import type { ProviderConnectionInput, ProviderKey } from '#shared/records/models';
import { answerList } from './lists';
import { LmStudioLine, LoadedModels } from './lm-studio';
import { answerLmStudioChat } from './lm-studio-chat';
import { answerOllamaChat } from './ollama';
import { type Asked, answerTo, endsEarly, type Setting } from './play';
import { KeptResponses, withoutSummaries } from './responses';

export type { Answer, Asked, Fault, Play, Setting } from './play';

/** The default model, which repeats the last message in capitals. */
const shout: Setting['play'] = ({ messages }) => ({ text: messages.at(-1)!.content.toUpperCase() });

/**
 * Simulates all five kinds of model services on one local address. Tests can change their behaviour at any time in
 * `setting`.
 */
export async function startModels(changes: Partial<Setting> = {}) {
  const setting: Setting = {
    play: shout,
    models: ['model-a', 'model-b', 'model-c'],
    fault: null,
    pace: 0,
    contextLength: 9000,
    memory: Number.POSITIVE_INFINITY,
    abilities: ['completion', 'tools', 'thinking'],
    hasSystemRole: true,
    isCompatible: false,
    ...changes,
  };
  const loaded = new LoadedModels();
  const requests: { path: string; headers: IncomingMessage['headers']; body: unknown }[] = [];
  /** The answers under way, with their requests. The request is complete when it contains the body. */
  const answering = new Map<ServerResponse | Duplex, string>();

  const kept = new KeptResponses();
  const player = new LLMock({ port: 0, chunkSize: 4 });
  player.addFixture({ match: { predicate: () => true }, response: (request) => answerAs(setting, request) });
  await player.start();

  const server = createServer(async (request, response) => {
    // The client may disconnect before its request is complete.
    answering.set(response, request.url!);
    response.on('close', () => answering.delete(response));
    const body = await readBody(request).catch(() => null);
    if (body === null) return;
    if (answering.has(response)) answering.set(response, `${request.url} ${body}`);
    requests.push({ path: request.url!, headers: request.headers, body: body && JSON.parse(body) });
    if (setting.fault === 'silent') return;
    if (setting.fault === 'web page')
      return response.setHeader('Content-Type', 'text/html').end('<!doctype html><p>Log in</p>');
    if (setting.fault === 'moved') return response.writeHead(308, moved(request)).end();
    response.setHeader('Content-Type', 'application/json');
    // Such a header forwards a request only together with the status for it.
    response.setHeader('Location', request.url!);
    if (setting.fault === 'endless line')
      return Readable.from(
        (function* () {
          for (;;) yield 'data: on and on '.repeat(4000);
        })(),
      ).pipe(response);
    if (setting.fault === 'nonsense') return response.end('{ "hello": "there" }');
    const list = answerList(request, setting);
    if (list) return response.end(JSON.stringify(list));
    if (setting.fault === 'lists only') {
      response.statusCode = 404;
      return response.end('{ "detail": "Not Found" }');
    }
    if (request.url === '/api/v1/chat')
      return answerLmStudioChat(JSON.parse(body), response, setting, loaded);
    if (request.url === '/api/chat') return answerOllamaChat(JSON.parse(body), response, setting);
    if (request.url === '/v1/responses' && setting.isCompatible && body.includes('previous_response_id')) {
      response.statusCode = 400;
      return response.end('{ "error": { "message": "Unknown field: previous_response_id" } }');
    }
    await passOn(player.port, request, kept.withEarlier(body), response, setting, kept);
  });
  server.on('upgrade', (request, socket) => {
    requests.push({ path: request.url!, headers: request.headers, body: null });
    socket.on('error', () => socket.destroy());
    if (setting.fault === 'web page') return socket.end('HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n');
    if (setting.fault === 'moved')
      return socket.end(`HTTP/1.1 308 Moved\r\nLocation: ${moved(request).Location}\r\n\r\n`);
    answering.set(socket, request.url!);
    socket.on('end', () => socket.destroy());
    socket.on('close', () => answering.delete(socket));
    new LmStudioLine(upgradeToWebSocket(request, socket as never), setting, loaded);
  });
  const sockets = new Set<Socket>();
  server.on('connection', (socket) => sockets.add(socket));
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const host = `127.0.0.1:${(server.address() as AddressInfo).port}`;

  return {
    setting,
    loaded,
    /** Every request, in the order of arrival. */
    requests,
    /** The unfinished answers and open sockets, with their requests. */
    answering,
    address: `http://${host}`,
    /** The settings that connect to one of the services. */
    connection: (providerKey: ProviderKey): ProviderConnectionInput => ({
      providerKey,
      enabled: true,
      enableStreaming: true,
      settings: settingsFor(providerKey, host),
    }),
    async stop() {
      for (const socket of sockets) socket.destroy();
      await Promise.all([new Promise((resolve) => server.close(resolve)), player.stop()]);
    },
  };
}

const moved = ({ url }: IncomingMessage) => ({ Location: `https://ann:river@new.example${url}?key=stone` });

function settingsFor(providerKey: ProviderKey, host: string): Record<string, string> {
  const key = { apiKey: `key-of-${providerKey}` };
  switch (providerKey) {
    case 'lmstudio':
      return { endpoint: `ws://${host}`, model: 'model-a' };
    case 'ollama':
      return { endpoint: `http://${host}`, model: 'model-a' };
    case 'openai':
      return { ...key, baseUrl: `http://${host}/v1`, defaultModel: 'model-a' };
    case 'anthropic':
    case 'gemini':
      return { ...key, baseUrl: `http://${host}`, defaultModel: 'model-a' };
  }
}

function answerAs(setting: Setting, { model, messages, tools = [] }: ChatCompletionRequest) {
  // Several calls of one turn may be separate messages.
  const turns = messages.filter(({ tool_calls }, index) => !tool_calls || !messages[index - 1]?.tool_calls);
  const question: Asked = {
    model,
    messages: turns.map(({ role, content }) => ({
      role,
      content: typeof content === 'string' ? content : (content ?? []).map(({ text }) => text).join(''),
    })),
    tools: tools.map((tool) => tool.function.name),
  };
  const { text = '', calls, reasoning, refusal } = answerTo(question, setting);
  if (refusal) return { status: refusal.status, error: { message: refusal.message } };
  if (!calls) return { content: text, reasoning };
  const toolCalls = calls.map((call) => ({ name: call.name, arguments: JSON.stringify(call.arguments) }));
  return text ? { content: text, toolCalls, reasoning } : { toolCalls, reasoning };
}

/** Forwards an answer event by event, at the pace of the setting. It stops when the client disconnects. */
async function passOn(
  port: number,
  { url, method, headers }: IncomingMessage,
  body: string,
  response: ServerResponse,
  setting: Setting,
  kept: KeptResponses,
) {
  const length = { 'content-length': Buffer.byteLength(body) };
  const request = ask({ port, path: url, method, headers: { ...headers, ...length }, agent: false });
  response.on('close', () => request.destroy());
  request.on('error', () => response.destroy());
  request.end(body);
  const [answer] = (await once(request, 'response').catch(() => [])) as [IncomingMessage?];
  if (!answer) return;
  response.writeHead(answer.statusCode!, answer.headers);
  let text = '';
  for await (const piece of answer.setEncoding('utf8')) text += piece;
  kept.keep(body, text);
  if (setting.isCompatible) text = withoutSummaries(text);
  const events = text.split(/(?<=\n\n)/);
  for (const event of events) {
    await wait(setting.pace);
    response.write(event);
    if (endsEarly(response, setting.fault, event)) return;
  }
  response.end();
}

async function readBody(request: IncomingMessage): Promise<string> {
  let body = '';
  for await (const piece of request.setEncoding('utf8')) body += piece;
  return body;
}
