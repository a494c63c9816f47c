/*
 * Asks a model for a short title after the first exchange of a chat and stores it if the chat
 * still has the default one. The exchange is checked, turned into two prompt messages and sent,
 * and the collected answer is parsed as JSON. Failures are logged and not passed on, since a chat
 * works without a title. Callbacks report a new title and the end of each attempt.
 */
import type { ChatConversation } from '#shared/records/chat';
import { DEFAULT_CHAT_TITLE } from '#shared/records/chat-defaults';
import type { LlmMessage, ReasoningChunk } from '#shared/records/generation';
import type { ModelConfig } from '#shared/records/models';
import type { LlmService } from '../llm/generation';
import { logger } from '../storage/logging';
import { isCharacterConversation } from './character-chats';
import type { ChatConversationsModel } from './conversations';
import { AUTO_TITLE_SCHEMA, parseAutoTitle } from './parse-title';
import type { FirstExchange } from './turns';

const log = logger.child('CHAT_SERVICE');

/**
 * The schema is spelled out here as well as passed as structured output, so a change to one has to
 * be made in the other too.
 */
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
  /** Called after each attempt, also after one that found no title. */
  onEnd: (conversationId: string) => void;
}

/** Automatic titles for new chats, written by the model that gave the first answer. */
export class AutoTitles {
  constructor(private readonly collaborators: Collaborators) {}

  async autoGenerateTitleIfNeeded(exchange: FirstExchange): Promise<void> {
    const { conversationId, text } = exchange;
    const { conversationsModel, onTitled, onEnd } = this.collaborators;
    const conversation = conversationsModel.getOne(conversationId);
    // These checks stand before the try block, so a chat that needs no title ends without a call
    // to onEnd.
    if (!text.trim() || !conversation || !isUntitled(conversation)) return;
    try {
      const title = await this.generateAutoTitle(exchange);
      // The writer may have named the chat meanwhile, so only the default title is replaced.
      const titled = title && conversationsModel.updateAutoTitle(conversationId, title, DEFAULT_CHAT_TITLE);
      // Nothing is reported when no title was found or when the update returned no conversation.
      if (titled) onTitled(titled);
    } catch (error) {
      log.warn('Auto title generation failed.', error);
    } finally {
      // Runs after success, after an empty result and after an error, so a listener waiting for
      // the end is released in each case.
      onEnd(conversationId);
    }
  }

  private async generateAutoTitle({ question, text: answer, model }: FirstExchange): Promise<string | null> {
    const { text, reasoning } = await this.ask(buildAutoTitleMessages(question, answer), model);
    const logDetails = { content: truncateForLog(text), reasoning: truncateForLog(reasoning) || null };
    // Reasoning without an answer holds no JSON to parse, so it is logged under its own message
    // and gives no title.
    if (!text.trim() && reasoning.trim()) {
      log.trace('Auto title skipped because the model returned reasoning-only output.', logDetails);
      return null;
    }
    log.trace('Auto title raw response received.', logDetails);
    const title = parseAutoTitle(text);
    if (!title) log.trace('Auto title JSON parse failed.', logDetails);
    return title;
  }

  /**
   * Wraps the callback interface of the generation in one promise. Text and reasoning are
   * collected separately, and the promise settles on completion, on an error or when the call
   * itself rejects.
   */
  private ask(messages: LlmMessage[], model: ModelConfig | null) {
    const answer = { text: '', reasoning: '' };
    return new Promise<typeof answer>((resolve, reject) => {
      const callbacks = {
        onData: ({ text }: { text: string }) => {
          answer.text += text;
        },
        onReasoning: ({ text, wasAnswer }: ReasoningChunk) => {
          // The chunk says that the text so far was reasoning after all. It is removed from the
          // answer and the chunk is added to the reasoning, so that the parser does not see it.
          if (wasAnswer) answer.text = '';
          answer.reasoning += text;
        },
        onComplete: () => resolve(answer),
        // A truncated answer may still contain the title. An answer that holds only reasoning counts as an error too.
        onError: (error: Error) =>
          answer.text.trim() || answer.reasoning.trim() ? resolve(answer) : reject(error),
      };
      const options = {
        maxTokens: 120,
        temperature: 0.2,
        reasoningEffort: 'off',
        structuredOutput: { name: 'chat_title', structure: AUTO_TITLE_SCHEMA },
      } as const;
      this.collaborators.llmService
        .generate(messages, callbacks, model, options, { forceNonStreaming: true })
        .catch(reject);
    });
  }
}

/**
 * All three conditions must hold. A chat that the writer has renamed stays untouched even if the
 * chosen name equals the default title, and character chats are excluded.
 */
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

/**
 * The limit applies to the preview and not to the suffix: a text of 1000 characters is logged as
 * its first 800, followed by "… (1000 chars)".
 */
function truncateForLog(text: string): string {
  if (text.length <= LOG_PREVIEW_LIMIT) return text;
  return `${text.slice(0, LOG_PREVIEW_LIMIT)}… (${text.length} chars)`;
}
