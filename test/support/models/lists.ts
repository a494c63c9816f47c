import type { IncomingMessage } from 'node:http';
import type { Setting } from './play';

// biome-ignore lint/suspicious/noExplicitAny: each service has a form of its own
type Body = any;

/** Returns the list of models in the form of each service, or undefined for other requests. */
export function answerList(request: IncomingMessage, { models, contextLength, abilities }: Setting): Body {
  const { pathname } = new URL(request.url!, 'http://here');
  switch (pathname) {
    case '/api/tags':
      return { models: models.map((name) => ({ name, model: name })) };
    case '/api/show':
      return {
        model_info: { 'general.architecture': 'played', 'played.context_length': contextLength },
        capabilities: abilities,
      };
    case '/api/v1/models': {
      // LM Studio may list an option twice.
      const reasoning = { allowed_options: ['off', 'low', 'low', 'high'], default: 'low' };
      return { models: models.map((key) => ({ key, capabilities: { reasoning } })) };
    }
    case '/v1/models':
      return request.headers['anthropic-version']
        ? anthropicPage(request, models, contextLength)
        : { data: models.map((id) => ({ id, object: 'model' })) };
    case `/v1/models/${models[0]}`:
      return describeForAnthropic(models[0]!, contextLength);
    case `/v1beta/models/${models[0]}`:
      return describeForGemini(models[0]!, contextLength);
    case '/v1beta/models':
      return geminiPage(request, models, contextLength);
  }
}

/** Returns two models per page, like a service with many models. */
function pageAfter(models: string[], last: string | null) {
  const start = last ? models.indexOf(last) + 1 : 0;
  const page = models.slice(start, start + 2);
  return { page, hasMore: start + 2 < models.length };
}

function anthropicPage({ url }: IncomingMessage, models: string[], contextLength: number) {
  const { page, hasMore } = pageAfter(models, new URL(url!, 'http://here').searchParams.get('after_id'));
  const data = page.map((id) => describeForAnthropic(id, contextLength));
  return { data, has_more: hasMore, first_id: page[0] ?? null, last_id: page.at(-1) ?? null };
}

function geminiPage({ url }: IncomingMessage, models: string[], contextLength: number) {
  const { page, hasMore } = pageAfter(models, new URL(url!, 'http://here').searchParams.get('pageToken'));
  return {
    models: page.map((id) => describeForGemini(id, contextLength)),
    ...(hasMore && { nextPageToken: page.at(-1) }),
  };
}

const describeForAnthropic = (id: string, contextLength: number) => ({
  type: 'model',
  id,
  display_name: id.toUpperCase(),
  max_input_tokens: contextLength,
  max_tokens: 5000,
});

const describeForGemini = (id: string, contextLength: number) => ({
  name: `models/${id}`,
  displayName: id.toUpperCase(),
  inputTokenLimit: contextLength,
  outputTokenLimit: 5000,
  supportedGenerationMethods: [id.includes('embedding') ? 'embedContent' : 'generateContent'],
});
