import { join } from 'node:path';
import { buildChatStores } from '../../src/main/chat/stores';
import { openDatabase } from '../../src/main/storage/database';
import { insertSmallNovel } from './small-novel';

const answer = (number: number) => `## The ${number}th night

The **ferry** came late, and _nobody_ stood on the pier. ${'The fog had a voice of its own. '.repeat(12)}

- the lamp, which was out
- the rope \`of eleven yards\`, which was wet
- the keeper, who was not there

> It was the ${number}th time that he had counted.`;

/** Creates a database with a novel that has a very long chat. */
export function storeLongChat(dataDir: string, { title, length }: { title: string; length: number }) {
  const { db, sqlite } = openDatabase(join(dataDir, 'app.db'));
  insertSmallNovel(db, { first: 'It rained.' });
  const { conversationsModel, branchesModel, messagesModel } = buildChatStores(db);
  sqlite.transaction(() => {
    const conversationId = conversationsModel.create({ novelId: 'novel', title, userRenamed: true }).id;
    const branchId = branchesModel.create({ conversationId, title: 'Main' }).id;
    conversationsModel.setActiveBranch(conversationId, branchId);
    for (let number = 1; number <= length; number += 1) {
      const isQuestion = number % 2 === 1;
      const content = isQuestion ? `What about night ${number}?` : answer(number);
      messagesModel.create({ conversationId, branchId, role: isQuestion ? 'user' : 'assistant', content });
    }
  })();
  sqlite.close();
}
