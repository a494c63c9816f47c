import { listAiJobs } from '../jobs/queue';
import { chatDraftKey, takeChatDraft, writeChatDraft } from './composer/drafts';
import { getChatStreamState } from './streaming-store';

/**
 * The program hears of a question when its model is free. One that still waits when the page goes away stands in the
 * composer again afterwards, unless the writer has begun another.
 */
export function keepWaitingQuestion(): void {
  for (const { source, status } of listAiJobs().jobs) {
    if (status !== 'queued' || source.kind !== 'chat_reply' || !source.novelId) continue;
    const { request, question } = getChatStreamState(source.conversationId);
    const key = chatDraftKey(source.novelId);
    if (!request || !question || takeChatDraft(key)) continue;
    writeChatDraft(key, { text: request.text, attachments: request.attachments ?? [] });
  }
}
