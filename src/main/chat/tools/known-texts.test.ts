/*
 * Checks what is left of a text that a model and the writer have both changed. A reply first reads
 * the text through a tool, then the writer's change is stored directly, and then the model's
 * version goes through the update tool, which has to merge the two. One test spells out small
 * cases with their expected text; the other makes 150 rounds of random changes and compares sets
 * of numbered words.
 */
import { expect, test } from 'vitest';
import { type EditorDocument, richTextToMarkdown, toEditorDocument } from '#shared/documents/index';
import { proseForAi } from '#shared/kept-from-ai';
import { openChatTools } from '../../../../test/support/chat-tools';
import { createRandom } from '../../../../test/support/seeded-random';
import { paragraph } from '../../../../test/support/small-novel';

const together = (...texts: string[]) => ({
  type: 'doc' as const,
  content: texts.flatMap((text) => paragraph(text).content!),
});

// In the rows, `written` goes into the parameters of update_scene, and `together` is the text
// expected afterwards. In the last row the writer turns "rows" into "walks" while the model turns
// it into "sinks": "walks" stays, and the answer has to say so with "Theirs stay".
test.each<[what: string, written: object, together: string, isTold?: boolean]>([
  ['a document', { contentJson: paragraph('Ann sinks.') }, 'Ann sinks.\n\nShe hums.'],
  ['an empty text', { contentText: null }, 'She hums.'],
  ['no document', { contentJson: null }, 'She hums.'],
  ['words that the writer has changed too', { contentText: 'Ann sinks.' }, 'Ann walks.\n\nShe hums.', true],
])(
  'text that the writer has added meanwhile stays when a model writes %s',
  async (_, written, text, isTold = false) => {
    const { story, begin } = openChatTools({ a: 'Ann rows.' });
    const reply = begin();
    await reply.execute({}, { tool: 'get_scenes', parameters: { ids: ['a'] } });
    story.scenes.update('a', { content: together(isTold ? 'Ann walks.' : 'Ann rows.', 'She hums.') });
    const answer = await reply.execute({}, { tool: 'update_scene', parameters: { id: 'a', ...written } });
    expect(richTextToMarkdown(story.scenes.getOne('a')!.content).trim()).toBe(text);
    expect(JSON.stringify(answer).includes('Theirs stay')).toBe(isTold);
  },
);

test('after random changes by a model and the writer, the words and list markers of both are there', async () => {
  const dice = createRandom(3);
  const { story, begin } = openChatTools({ a: '' });
  const entry = story.loreEntries.create({ novelId: 'novel', name: 'Ann' }).id;
  let count = 0;
  // The shared counter makes the words unique, and the letter tells where they come from: к stood
  // there before, w is typed by the writer, m is written by the model.
  const words = (author: string) =>
    Array.from({ length: 2 + dice.below(5) }, () => `${author}${count++}`).join(' ');
  const lines = [
    (text: string) => text,
    (text: string) => `- ${text}`,
    (text: string) => `– ${text}, – так.`,
  ];
  const block = (author: string) => paragraph(dice.pick(lines)(words(author))).content![0]!;
  const item = () => ({ type: 'listItem', content: [block('к')] });
  const blocks = [
    () => block('к'),
    () => ({ type: 'bulletList', content: [item(), item()] }),
    () => ({ type: 'blockquote', content: [block('к')] }),
  ];
  // Replaces the first numbered word, or the first one that no digit follows on its line. This
  // works on Markdown and on the JSON of a block alike.
  const changeWord = (text: string, author: string) =>
    text.replace(dice.pick([/\p{L}\d+/u, /\p{L}\d+(?!.*\d)/u]), () => `${author}${count++}`);
  /** The words of a text, with the dash or bullet at the start of their line. */
  const partsIn = (text: string) => new Set(text.match(/(^[-–] )?\p{L}\d+/gmu));

  for (let round = 0; round < 150; round += 1) {
    const isScene = round % 2 === 0;
    const [reading, writing] = isScene
      ? ['get_scenes', 'update_scene']
      : ['get_lore_entry', 'update_lore_entry'];
    const put = (content: EditorDocument) =>
      isScene
        ? story.scenes.update('a', { content })
        : story.loreEntries.update(entry, { description: JSON.stringify(content) });
    const stored = () =>
      isScene
        ? story.scenes.getOne('a')!.content
        : toEditorDocument(story.loreEntries.getOne(entry)!.description);
    const read = () => (isScene ? proseForAi : richTextToMarkdown)(stored());

    const known = Array.from({ length: 2 + dice.below(5) }, () => dice.pick(blocks)());
    await put({ type: 'doc', content: known });
    const reply = begin({ undoGroupId: `chat_message:${round}` });
    await reply.execute({}, { tool: reading, parameters: isScene ? { ids: ['a'] } : { id: entry } });
    // The state before both changes, so it has to be read before the writer's version is stored.
    const told = read();
    const at = dice.below(known.length);
    const typed = known.with(at, JSON.parse(changeWord(JSON.stringify(known[at]), 'w')));
    typed.splice(dice.below(known.length), dice.below(2), block('w'));
    await put({ type: 'doc', content: typed });
    const own = read();

    const parts = told.split('\n\n');
    const part = dice.below(parts.length);
    parts[part] = changeWord(parts[part]!, 'm');
    parts.splice(dice.below(parts.length), dice.below(2), dice.pick(lines)(words('m')));
    const written = parts.join('\n\n');
    const change = isScene
      ? { id: 'a', contentText: written }
      : { id: entry, patch: { description: written } };
    const answer = JSON.stringify(await reply.execute({}, { tool: writing, parameters: change }));

    const together = read();
    const [before, mine, theirs, both] = [told, own, written, together].map(partsIn) as Set<string>[];
    // A part is missing if the merged text lacks it although neither side removed it. A part of
    // the told text that the other side lacks was removed there, so it may be gone. A new one,
    // such as w12, has to be there.
    const missing = (from: Set<string>, other: Set<string>) =>
      [...from].filter((part) => (other.has(part) || !before!.has(part)) && !both!.has(part));
    const details = [told, own, written, together].join('\n=====\n');
    // The writer's words have to survive in every round, the model's just where the answer reports
    // no displaced change.
    expect(missing(mine!, theirs!), details).toEqual([]);
    if (!answer.includes('Theirs stay')) expect(missing(theirs!, mine!), details).toEqual([]);
  }
});
