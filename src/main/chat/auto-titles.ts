import type { ChatConversation } from '#shared/records/chat';
import type { LlmMessage } from '#shared/records/generation';
import type { ModelConfig } from '#shared/records/models';
import type { LlmService } from '../llm/generation';
import { logger } from '../storage/logging';
import { isCharacterConversation } from './character-chats';
import { type ChatConversationsModel, DEFAULT_CHAT_TITLE } from './conversations';
import { AUTO_TITLE_SCHEMA, parseAutoTitle } from './title-texts';
import type { FirstExchange } from './turns';

const log = logger.child('CHAT_SERVICE');

const AUTO_TITLE_SYSTEM_PROMPT = `Generate a concise title for the chat.
Rules:
- 3-7 words.
- No quotes, no trailing punctuation.
- Use the user's language.
- Return JSON that matches the schema and nothing else.

Schema:
{
  "type": "object",
  "properties": {
    "title": { "type": "string", "minLength": 1, "maxLength": 80 }
  },
  "required": ["title"],
  "additionalProperties": false
}`;

const LOG_PREVIEW_LIMIT = 800;

interface Collaborators {
  llmService: LlmService;
  conversationsModel: ChatConversationsModel;
  onTitled: (conversation: ChatConversation) => void;
  /** The attempt is over, whatever came of it. */
  onEnd?: (conversationId: string) => void;
}

/** A new chat gets its title from the model that has answered first in it. */
export class AutoTitles {
  constructor(private readonly desk: Collaborators) {}

  async autoGenerateTitleIfNeeded(exchange: FirstExchange): Promise<void> {
    const { conversationId, text } = exchange;
    const { conversationsModel, onTitled, onEnd } = this.desk;
    const conversation = conversationsModel.getOne(conversationId);
    if (!text.trim() || !conversation || !isUntitled(conversation)) return;
    try {
      const title = await this.generateAutoTitle(exchange);
      const titled = title && conversationsModel.updateAutoTitle(conversationId, title, DEFAULT_CHAT_TITLE);
      if (titled) onTitled(titled);
    } catch (error) {
      log.warn('Auto title generation failed.', error);
    } finally {
      onEnd?.(conversationId);
    }
  }

  private async generateAutoTitle({ question, text: answer, model }: FirstExchange): Promise<string | null> {
    const { text, reasoning } = await this.ask(buildAutoTitleMessages(question, answer), model);
    const seen = { content: truncateForLog(text), reasoning: truncateForLog(reasoning) || null };
    if (!text.trim() && reasoning.trim()) {
      log.trace('Auto title skipped because the model returned reasoning-only output.', seen);
      return null;
    }
    log.trace('Auto title raw response received.', seen);
    const title = parseAutoTitle(text);
    if (!title) log.trace('Auto title JSON parse failed.', seen);
    return title;
  }

  private ask(messages: LlmMessage[], model: ModelConfig | null) {
    const written = { text: '', reasoning: '' };
    return new Promise<typeof written>((resolve, reject) => {
      const callbacks = {
        onData: ({ text }: { text: string }) => {
          written.text += text;
        },
        onReasoning: ({ text }: { text: string }) => {
          written.reasoning += text;
        },
        onComplete: () => resolve(written),
        // An answer that was cut off can hold the title all the same.
        onError: (error: Error) => (written.text.trim() ? resolve(written) : reject(error)),
      };
      const options = {
        maxTokens: 120,
        temperature: 0.2,
        reasoningEffort: 'off',
        structuredOutput: { name: 'chat_title', structure: AUTO_TITLE_SCHEMA },
      } as const;
      this.desk.llmService
        .generate(messages, callbacks, model, options, { forceNonStreaming: true })
        .catch(reject);
    });
  }
}

function isUntitled(conversation: ChatConversation): boolean {
  const { userRenamed, title } = conversation;
  return !userRenamed && !isCharacterConversation(conversation) && title.trim() === DEFAULT_CHAT_TITLE;
}

function buildAutoTitleMessages(question: string, answer: string): LlmMessage[] {
  const exchange = ['User message:', question.trim(), '', 'Assistant response:', answer.trim()].join('\n');
  return [
    { role: 'system', content: AUTO_TITLE_SYSTEM_PROMPT },
    { role: 'user', content: exchange },
  ];
}

function truncateForLog(text: string): string {
  if (text.length <= LOG_PREVIEW_LIMIT) return text;
  return `${text.slice(0, LOG_PREVIEW_LIMIT)}… (${text.length} chars)`;
}
