import type { Page } from '#host';
import type { ChatSendRequest } from '#shared/channels/chat';
import { pieceChannel, type StreamKind } from '#shared/channels/define';
import * as channels from '#shared/channels/index';
import { serializeIpcError } from '#shared/errors';
import type { Router } from '../router';
import { createStreamBatcher } from './batcher';
import { createSafeWebContentsSender } from './sender';

interface MessageText {
  messageId: string;
  text: string;
}

/** What a chat turn calls as it goes, one of the last two at the end. */
export interface TurnCallbacks {
  onData: (chunk: MessageText) => void;
  onThinking: (state: { isThinking: boolean }) => void;
  onReasoning: (chunk: MessageText) => void;
  onTool: (event: { messageId: string; tool: unknown }) => void;
  onUsage: (event: { messageId: string; usage: unknown }) => void;
  onComplete: (result: { messageId: string }) => void;
  onError: (error: unknown) => void;
}

export interface ChatTurns {
  sendMessage(request: ChatSendRequest, callbacks: TurnCallbacks): Promise<unknown>;
  abort(conversationId: string): void;
}

/**
 * The turns of the story chat, piece by piece to the page that asked. An answer ends with its page, unless its chat
 * moves to another window.
 */
export function serveChatTurns(
  router: Router,
  turns: ChatTurns,
  isMoving: (conversationId: string) => boolean = () => false,
) {
  const { sendMessage, abort } = channels.chat;
  const shown = new WeakMap<Page, Map<string, () => void>>();

  router.hear(abort, ({ conversationId }) => {
    if (conversationId) turns.abort(conversationId);
  });

  router.hear(sendMessage, (request: ChatSendRequest, sender) => {
    const { conversationId } = request;
    const page = createSafeWebContentsSender({
      sender,
      context: `chat:sendMessage:${conversationId || 'unknown'}`,
      onDestroyed: () => {
        release();
        if (conversationId && !isMoving(conversationId)) turns.abort(conversationId);
      },
    });
    const send = (kind: StreamKind, piece: unknown) =>
      page.send(pieceChannel(sendMessage, kind, conversationId || 'unknown'), piece);
    const end = (kind: StreamKind, piece: unknown) => {
      send(kind, piece);
      page.cleanup();
    };
    const batcher = createStreamBatcher<Parameters<TurnCallbacks['onUsage']>[0], unknown, unknown>({
      onData: (chunk) => send('data', chunk),
      onThinking: (state) => send('thinking', state),
      onReasoning: (chunk) => send('reasoning', chunk),
      onTool: (event) => send('tool', event),
      onUsage: (event) => send('usage', event),
      onComplete: (result) => end('complete', result),
      onError: (error) => end('error', serializeIpcError(error)),
    });
    function release() {
      batcher.cleanup();
      page.cleanup();
    }

    if (!conversationId) return batcher.onError(new Error('Missing conversation id.'));
    // Both turns of a conversation speak on the same channels: the earlier one falls silent before the next begins.
    const turnsOfPage = shown.get(sender) ?? new Map();
    shown.set(sender, turnsOfPage);
    turnsOfPage.get(conversationId)?.();
    turnsOfPage.set(conversationId, release);
    turns.sendMessage(request, batcher).catch(batcher.onError);
  });
}
