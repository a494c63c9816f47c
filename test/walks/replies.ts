import { expect } from 'vitest';
import type { ChatMessage, ChatRegenerationPlan } from '#shared/records/chat';
import type { Answer, Asked } from '../support/models';
import { eventually } from '../support/waiting';
import { call, program } from './program-with-models';
import type { openTwoScenes } from './two-scenes';

type Change = 'a beat' | 'a paragraph';
interface Question {
  conversationId: string;
  branchId: string;
  text: string;
}

/** Chats whose model reads both scenes, changes one of them, and goes on writing until it is complete or stopped. */
export function openChats({
  novelId,
  sceneIds,
  word,
  shown,
  stored,
  tell,
  steps,
}: Awaited<ReturnType<typeof openTwoScenes>>) {
  let callCount = 0;
  let change: (manuscript: string) => { name: string; arguments: object };
  let changedScene = 0;
  /** The question whose reply the writer has stopped. */
  let stopped: Question | undefined;

  /** Asks, and resolves when the page shows the changed scene. `meanwhile` is what the writer does until then. */
  const ask = async (question: Question, kind: Change, meanwhile?: () => Promise<unknown>) => {
    const line = `Chat ${word('m')}.`;
    const id = sceneIds[changedScene]!;
    change = (manuscript) =>
      kind === 'a beat'
        ? { name: 'create_scene_beats', arguments: { sceneId: id, beats: [{ instruction: line }] } }
        : { name: 'update_scene', arguments: { id, contentText: `${manuscript}\n\n${line}` } };
    callCount = 0;
    stopped = undefined;
    tell(`a chat adds ${kind} to scene ${changedScene + 1}`);
    const end = program.page.evaluate(
      (request) =>
        new Promise<string>((resolve) => {
          const { chat } = window as unknown as { chat: { sendMessage: (...args: unknown[]) => void } };
          chat.sendMessage(request, {
            onData() {},
            onComplete: () => resolve('complete'),
            onError: (reason: unknown) => resolve(String(reason)),
          });
        }),
      question,
    );
    // The writer may load the page again before a stopped reply has ended.
    end.catch(() => undefined);
    await meanwhile?.();
    for (const read of [stored, shown])
      await eventually(async () => expect((await read()).join(), steps.join('\n')).toContain(line));
    return {
      untilComplete: async () => expect(await end).toBe('complete'),
      async stop() {
        tell('stops the reply');
        stopped = question;
        await program.call('chat.abort', { conversationId: question.conversationId });
      },
    };
  };

  return {
    /** The model's part. Only chats offer it tools. */
    play({ messages }: Asked): Answer {
      callCount += 1;
      if (callCount === 1) return { calls: [{ name: 'get_scenes', arguments: { ids: sceneIds } }] };
      if (callCount > 2) return { text: 'Done. '.repeat(20) };
      const { content } = messages.findLast(({ role }) => role === 'tool')!;
      return { calls: [change(JSON.parse(content).scenes[changedScene].manuscript)] };
    },
    async begin(scene: number, kind: Change, meanwhile?: () => Promise<unknown>) {
      changedScene = scene;
      const { conversation, branch } = await call<{ conversation: { id: string }; branch: { id: string } }>(
        'chat.createConversation',
        { novelId },
      );
      return ask({ conversationId: conversation.id, branchId: branch.id, text: 'Go on.' }, kind, meanwhile);
    },
    /** Lets the model continue the reply that the writer has stopped. */
    async continueStopped(kind: Change, meanwhile?: () => Promise<unknown>) {
      const { conversationId } = stopped!;
      const messages = await call<ChatMessage[]>('chat.listMessages', stopped!);
      const { id: messageId } = messages.findLast(({ role }) => role === 'assistant')!;
      const { branch, ...plan } = await call<ChatRegenerationPlan>('chat.prepareAssistantRegeneration', {
        messageId,
      });
      tell('lets the reply continue');
      return ask({ ...plan, conversationId, branchId: branch.id }, kind, meanwhile);
    },
  };
}
