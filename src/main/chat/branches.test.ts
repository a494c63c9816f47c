/*
 * Checks how chats branch, change, get deleted and get copied, through a started chat service and
 * its SQLite database. A hook gives each test a new service with one conversation, whose first
 * branch id is kept in `main`; the helpers read these shared variables, so they work only after
 * the hook has run. `say` writes straight to the message store, while `answerAnew` and `askAnew`
 * first let the chat service make a branch and then fill it. Many results are read back through
 * `shownTexts`, the texts that a branch shows, and `slots`, the places where it offers
 * alternatives.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { startChatService } from '../../../test/support/chat-service';
import { insertSmallNovel } from '../../../test/support/small-novel';
import { loreEntriesTable } from '../storage/schema';

let service: Awaited<ReturnType<typeof startChatService>>;
let stores: typeof service.stores;
let chat: typeof service.chat;
let conversationId: string;
let main: string;

beforeEach(async () => {
  service = await startChatService();
  ({ stores, chat } = service);
  // The title is blank, and later tests expect the chat to be called `New chat`: the copy becomes
  // `New chat (Copy)`, and an automatic title is accepted when it names `New chat` as the title to
  // replace.
  ({ conversationId, branchId: main } = await service.begin({ title: '  ' }));
});
afterEach(() => service.sqlite.close());

/** Stores the texts as question, answer, question and so on. Returns their ids. */
function say(branchId: string, ...texts: string[]): string[] {
  return texts.map((content, place) => {
    // The role depends on the place within this one call, not on what the branch already holds.
    // Each call therefore starts with a question, and a call with a single text stores a question.
    const role = place % 2 === 0 ? 'user' : 'assistant';
    return stores.messagesModel.create({ conversationId, branchId, role, content }).id;
  });
}

/** Asks for another answer and stores it, as the chat page does. */
function answerAnew(messageId: string, content: string) {
  const { branch, text, sourceUserMessageId } = chat.prepareAssistantRegeneration({ messageId });
  // The new branch gets its own stored copy of the question before the answer. That copy is why an
  // edit in place has to reach more than one message.
  const [, answer] = say(branch.id, text, content);
  return { branchId: branch.id, answer: answer!, sourceUserMessageId };
}

/** Edits a question in a new branch and stores its answer. */
function askAnew(messageId: string, question: string, answer: string) {
  const branchId = chat.editMessage({ messageId }).branch.id;
  // The mark names the message that the new wording replaces. An edit through `updateMessage` is
  // marked `in_place` and has no source.
  const edited = {
    editedAt: new Date().toISOString(),
    kind: 'regenerated',
    sourceMessageId: messageId,
  } as const;
  const userMessage = {
    conversationId,
    branchId,
    role: 'user',
    content: question,
    metadataJson: { edited },
  } as const;
  const { id } = stores.messagesModel.create(userMessage);
  stores.messagesModel.create({ conversationId, branchId, role: 'assistant', content: answer });
  return { branchId, question: id };
}

/**
 * Giving both ids makes the service walk the branch tree, so the texts include what the branch
 * takes over from the branches before it, not just the messages stored under its own id.
 */
const shownTexts = (branchId: string) =>
  chat.listMessages({ conversationId, branchId }).data.map(({ content }) => content);
const slots = (branchId: string) => chat.listBranchSlots({ conversationId, branchId }).data;

test('regenerated answers are alternatives, each with its own continuation', () => {
  const [question, first] = say(main, 'Who did it?', 'The cook.', 'Why?', 'For the ring.');
  const second = answerAnew(first!, 'The ferryman.');
  say(second.branchId, 'How?', 'At night.');
  // This regenerates an answer that was itself regenerated. All three must still be alternatives
  // to each other under the one question in `main`, not a choice within a choice.
  const third = answerAnew(second.answer, 'Nobody.');

  expect(shownTexts(main)).toEqual(['Who did it?', 'The cook.', 'Why?', 'For the ring.']);
  expect(shownTexts(second.branchId)).toEqual(['Who did it?', 'The ferryman.', 'How?', 'At night.']);
  expect(shownTexts(third.branchId)).toEqual(['Who did it?', 'Nobody.']);
  const variantBranchIds = [main, second.branchId, third.branchId];
  // Seen from any of the three branches the slot is the same, except for the selected branch and
  // its own answer as the anchor.
  for (const [selectedVariantBranchId, anchorMessageId] of [
    [main, first],
    [second.branchId, second.answer],
    [third.branchId, third.answer],
  ]) {
    // The slot id names the branch and the message after which the alternatives start, here the
    // question in `main`. When the first message itself is replaced nothing comes before it, and
    // the id ends in `root`.
    const slot = {
      slotId: `${main}:${question}`,
      anchorMessageId,
      selectedVariantBranchId,
      variantBranchIds,
    };
    expect(slots(selectedVariantBranchId!)).toEqual([slot]);
  }
});

test('an edited question keeps its place, even if another message has the same text', () => {
  const [first, , second] = say(main, 'Go on.', 'It rained.', 'More rain?', 'Yes.', 'Stop.', 'Fine.');
  // `Stop.` is also the fifth message of `main`. If the place were found by comparing texts, the
  // new branch could take over the four messages before it instead of starting at the top.
  const edited = askAnew(first!, 'Stop.', 'Already?');
  expect(shownTexts(edited.branchId)).toEqual(['Stop.', 'Already?']);
  expect(slots(edited.branchId)).toMatchObject([
    { slotId: `${main}:root`, anchorMessageId: edited.question },
  ]);

  // The new wording repeats the question before it, which was never answered. Both stay.
  const [, next] = ['Hm.', 'Hello?'].map((content) => say(main, content)[0]!);
  // The branch takes over six messages and `Hm.` from `main` and adds its own two, so the last
  // three texts are the old `Hm.`, the new `Hm.` and the answer.
  expect(shownTexts(askAnew(next!, 'Hm.', 'Yes?').branchId).slice(-3)).toEqual(['Hm.', 'Hm.', 'Yes?']);

  // An edit that changes nothing counts as another answer to the same question.
  const unchanged = askAnew(first!, 'Go on.', 'It snowed.');
  expect(shownTexts(unchanged.branchId)).toEqual(['Go on.', 'It snowed.']);
  // The slot starts after the first question, so it is a choice between answers. The earlier edit
  // of the same question may add a `root` slot, hence the check for membership only.
  expect(slots(unchanged.branchId).map(({ slotId }) => slotId)).toContain(`${main}:${first}`);
  expect(shownTexts(askAnew(second!, 'Snow?', 'No.').branchId)).toEqual([
    'Go on.',
    'It rained.',
    'Snow?',
    'No.',
  ]);
});

test('a question that is edited in place changes in every branch that repeats it', () => {
  const [question, answer] = say(main, 'Who did ti?', 'The cook.');
  const { branchId } = answerAnew(answer!, 'Nobody.');
  // The spaces around the new text are there to be trimmed; the branch must show the text without
  // them.
  const corrected = chat.updateMessage({ messageId: question!, content: ' Who did it? ' });
  expect(corrected.metadataJson?.edited).toMatchObject({ kind: 'in_place', sourceMessageId: null });
  // The regenerated branch holds its own copy of the question, so this fails if only the message
  // with the given id is changed.
  expect(shownTexts(branchId)).toEqual(['Who did it?', 'Nobody.']);
  expect(() => chat.updateMessage({ messageId: question!, content: ' ' })).toThrow(
    'Chat message cannot be empty.',
  );
});

test('two wordings of a question that get the same text each keep their own answers', () => {
  const [question] = say(main, 'Who did?', 'The cook.');
  const second = askAnew(question!, 'Who did it?', 'The ferryman.');
  const [, answer] = chat.listMessages({ conversationId, branchId: second.branchId }).data;
  const third = answerAnew(answer!.id, 'The keeper.');
  // From here on the questions of `main` and of the second branch read the same, so nothing but
  // the stored links can tell the two wordings apart.
  chat.updateMessage({ messageId: question!, content: 'Who did it?' });
  expect([main, second.branchId, third.branchId].map(shownTexts)).toEqual([
    ['Who did it?', 'The cook.'],
    ['Who did it?', 'The ferryman.'],
    ['Who did it?', 'The keeper.'],
  ]);
  // The first slot chooses between the wordings and the second between the answers to the second
  // wording. The third branch is missing from the first slot because it lies behind the second
  // wording.
  expect(slots(third.branchId).map(({ variantBranchIds }) => variantBranchIds)).toEqual([
    [main, second.branchId],
    [second.branchId, third.branchId],
  ]);
  // The first answer to the second wording goes. The other one stays, and can still be reached.
  chat.setActiveBranch(conversationId, second.branchId);
  // Deletion works on the history of the active branch, which is why the second branch was made
  // active just before.
  chat.deleteFromMessage({ messageId: answer!.id });
  // The second branch has lost its answer but still holds the question that the third one answers.
  // `main` must keep offering it, or the third branch could not be reached.
  expect(slots(main).map(({ variantBranchIds }) => variantBranchIds)).toEqual([[main, second.branchId]]);
  expect(shownTexts(third.branchId)).toEqual(['Who did it?', 'The keeper.']);
});

test('an empty branch offers the way back to the other continuation', () => {
  const [, answer, next] = say(main, 'Who did it?', 'The cook.', 'Why?', 'For the ring.');
  // `editMessage` only makes the branch. Until the new question is stored, the branch shows `Who
  // did it?` and `The cook.` and has no message of its own.
  const { branch } = chat.editMessage({ messageId: next! });
  // With no message of its own to point at, the branch uses the last one it takes over as the
  // anchor, the same message that the slot id names.
  expect(slots(branch.id)).toEqual([
    {
      slotId: `${main}:${answer}`,
      anchorMessageId: answer,
      selectedVariantBranchId: branch.id,
      variantBranchIds: [main, branch.id],
    },
  ]);
  // The reverse does not hold: `main` does not offer a branch that has nothing to show yet. An
  // unknown branch id gives an empty list and no error.
  expect(slots(main)).toEqual([]);
  expect(chat.listBranchSlots({ conversationId, branchId: 'elsewhere' })).toEqual({ data: [], total: 0 });
});

test('deleting from a message on deletes the branches that depend on it and shows the closest remaining branch', () => {
  const [, first, why] = say(main, 'Who did it?', 'The cook.', 'Why?', 'For the ring.');
  const second = answerAnew(first!, 'The ferryman.');
  const [how] = say(second.branchId, 'How?', 'At night.');
  const deeper = askAnew(how!, 'When?', 'At noon.');
  // The last edit left another branch active, and `Why?` is shown in `main` only, so the deletion
  // is refused.
  expect(() => chat.deleteFromMessage({ messageId: why! })).toThrow('not found in active branch history');

  chat.setActiveBranch(conversationId, second.branchId);
  expect(service.updates.at(-1)?.activeBranchId).toBe(second.branchId);
  // `When?` replaces `How?` at the same place and does not depend on it, so its branch stays and
  // becomes the active one. The second branch still has its answer, so no branch is deleted.
  expect(chat.deleteFromMessage({ messageId: how! })).toMatchObject({
    activeBranchId: deeper.branchId,
    anchorMessageId: second.answer,
    deletedBranchIds: [],
  });
  // The question belongs to the first branch. Without its answer the second one is empty and is deleted.
  const { activeBranchId, deletedBranchIds } = chat.deleteFromMessage({ messageId: second.answer });
  // The deeper branch continues from the deleted answer and therefore goes with the second one,
  // which leaves `main` as the closest.
  expect([activeBranchId, deletedBranchIds]).toEqual([main, [second.branchId, deeper.branchId]]);
  // Just the four messages of `main` are left; the second branch's copy of the question is gone as
  // well.
  expect(stores.messagesModel.list({ conversationId }).total).toBe(4);
  expect(slots(main)).toEqual([]);
});

test('deleting one wording of the first question keeps the others, also those that were made from it', () => {
  const [question] = say(main, 'Who?', 'The cook.');
  const second = askAnew(question!, 'Who did it?', 'The ferryman.');
  // The third wording is made from the second, yet all three replace the first message and share
  // one slot.
  const third = askAnew(second.question, 'Who rang the bell?', 'The keeper.');
  const variantBranchIds = [main, second.branchId, third.branchId];
  expect(slots(third.branchId)).toEqual([expect.objectContaining({ variantBranchIds })]);
  chat.setActiveBranch(conversationId, second.branchId);
  chat.deleteFromMessage({ messageId: second.question });
  // The message that this wording was made from no longer exists, and the branch must not need it.
  expect(shownTexts(third.branchId)).toEqual(['Who rang the bell?', 'The keeper.']);
  expect(slots(main)).toEqual([expect.objectContaining({ variantBranchIds: [main, third.branchId] })]);
});

test('the copy of a chat has no links to the original', async () => {
  const snapshotJson = { type: 'note', entityId: 'note', title: 'Note', rendered: '<note />' } as const;
  const [question, answer] = say(main, 'Who did it?', 'The cook.');
  const { branchId } = askAnew(question!, 'Who was it?', 'Nobody.');
  stores.attachmentsModel.create({
    messageId: question!,
    type: 'note',
    entityId: 'note',
    snapshotJson,
  });
  const call = { messageId: answer!, branchId: main, toolName: 'get_notes', status: 'completed' } as const;
  stores.toolInvocationsModel.create({ ...call, resultJson: { notes: [] } });

  const { conversation, activeBranchId } = await chat.cloneConversation({ conversationId });
  expect(conversation).toMatchObject({ title: 'New chat (Copy)', userRenamed: true });
  // Without a branch id the service lists every message of the copy, so both wordings and both
  // answers appear together, oldest first.
  const copied = chat.listMessages({ conversationId: conversation.id }).data;
  const ids = new Set(copied.map(({ id }) => id));
  expect(copied.map(({ content }) => content)).toEqual([
    'Who did it?',
    'The cook.',
    'Who was it?',
    'Nobody.',
  ]);
  // The edited question must point to a message of the copy. An id carried over unchanged would
  // lead back into the original chat.
  expect(ids).toContain(copied[2]!.metadataJson?.edited?.sourceMessageId);
  expect(activeBranchId).not.toBe(branchId);
  // One slot shows that the choice between the two wordings was copied too, not just the messages.
  expect(chat.listBranchSlots({ conversationId: conversation.id, branchId: activeBranchId! }).total).toBe(1);
  expect(stores.attachmentsModel.list({ messageId: copied[0]!.id }).data).toMatchObject([{ snapshotJson }]);
  expect(stores.toolInvocationsModel.list({ messageId: copied[1]!.id }).data).toMatchObject([
    { toolName: 'get_notes' },
  ]);

  // A branch id of the copy exists in the database but belongs to another conversation, so the
  // original must refuse it.
  expect(() => chat.setActiveBranch(conversationId, activeBranchId)).toThrow('Chat branch not found.');
});

test('new messages come last, even after the clock was set back', () => {
  const future = '2199-01-01T00:00:00.000Z';
  const [message] = say(main, 'Hello?');
  // Dating the first message far ahead has the same effect as setting the clock back: messages
  // dated by the clock alone would sort before `Hello?`.
  service.sqlite.prepare('update chat_messages set created_at = ? where id = ?').run(future, message);
  say(main, 'Anybody?', 'Yes.');
  expect(shownTexts(main)).toEqual(['Hello?', 'Anybody?', 'Yes.']);
});

test('a chat with a character keeps its name, its prompt and its character', async () => {
  const { db } = service;
  insertSmallNovel(db);
  const at = '2026-01-01T00:00:00.000Z';
  // The stored name has a space on both sides, so `Chat with Ann` is reached only if the name is
  // trimmed.
  const entry = (id: string, fields: object = {}) =>
    db
      .insert(loreEntriesTable)
      .values({
        id,
        name: ` ${id} `,
        type: 'character',
        novelId: 'novel',
        createdAt: at,
        updatedAt: at,
        ...fields,
      })
      .run();
  entry('Ann');
  entry('Weir', { type: 'location' });
  entry('Bo', { aiVisibility: 'hidden' });
  // A default applies to undefined but not to null. In the table below, rows without a third item
  // use `novel`, while the row with null really asks for a chat without a novel.
  const talkTo = (characterLoreEntryId: string, novelId: string | null = 'novel') =>
    chat.createConversation({ kind: 'character', novelId, characterLoreEntryId, title: 'x' });

  const { id } = talkTo('Ann').conversation;
  const renamed = chat.updateConversation(id, { title: 'Mine', userRenamed: true, promptId: 'other' });
  expect(renamed).toMatchObject({ title: 'Chat with Ann', userRenamed: false, characterName: 'Ann' });
  for (const [characterId, message, novelId] of [
    ['Weir', 'Selected lore entry is not a character.'],
    ['Bo', 'Hidden characters cannot be used for character chat.'],
    ['Cy', 'Character not found.'],
    ['Ann', 'Character chats must belong to a novel.', null],
    ['Ann', 'Novel not found.', 'lost'],
  ] as const) {
    expect(() => talkTo(characterId, novelId)).toThrow(message);
  }
});

test('an automatic title never replaces the writer’s own', () => {
  const { conversationsModel } = stores;
  // The last argument is the title that the chat must still have. It is `New chat`, so naming `Old
  // chat` changes nothing and gives null.
  expect(conversationsModel.updateAutoTitle(conversationId, ' The cook ', 'Old chat')).toBeNull();
  expect(conversationsModel.updateAutoTitle(conversationId, ' The cook ', 'New chat')?.title).toBe(
    'The cook',
  );
  chat.updateConversation(conversationId, { title: 'Mine', userRenamed: true });
  // Taking the flag back does not make `Mine` an automatic title again; the next attempt must
  // still give null.
  chat.updateConversation(conversationId, { userRenamed: false });
  expect(conversationsModel.updateAutoTitle(conversationId, 'The cook')).toBeNull();
});

test('a copy keeps the title that it is given while its messages are indexed', async () => {
  say(main, 'Who did it?', 'The cook.');
  // Deliberately not awaited: the copy is written before the first wait inside
  // `cloneConversation`, so it can be read and renamed while the indexing is still pending.
  const copying = chat.cloneConversation({ conversationId, id: 'copy', title: 'Новий чат (копія)' });
  expect(service.stores.conversationsModel.getOne('copy')!.title).toBe('Новий чат (копія)');
  chat.updateConversation('copy', { title: 'The cook' });
  await copying;
  // The last notice must carry the new name. A notice sent after the indexing with the
  // conversation read earlier would bring the old title back.
  expect(service.updates.at(-1)!.title).toBe('The cook');
});
