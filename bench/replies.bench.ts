/*
 * Replays replies of a chat model as fixed lists of tool calls and measures how they hold up the
 * main loop. `replies` maps the name of each measurement to its calls. For every round a new
 * plugin executes them one by one, then the undo history takes the reply back, restores it and
 * takes it back again. The story and its database come from the caller and are shared by all
 * rounds.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { buildChatTools } from '../src/main/app/chat-tools';
import type { buildStory } from '../src/main/app/story';
import { ChatToolsPlugin } from '../src/main/chat/tools';
import { KnownTexts } from '../src/main/chat/tools/known-texts';
import type { DatabaseHandles } from '../src/main/storage/database';
import { docToPlainText } from '../src/shared/documents/index';
import { longNovel, writeLongScene } from '../test/support/long-novel';
import type { Measurement } from './measurements';
import { besideNovelCopy } from './novel-copy';

type Call = { tool: string; parameters: object };

const CALLS = 40;
/**
 * Numbers start at 1, so `write` gets 1 to 40.
 */
const each = (tool: string, write: (number: number) => object): Call[] =>
  Array.from({ length: CALLS }, (_, index) => ({ tool, parameters: write(index + 1) }));

/**
 * Gives `scene-3`, `scene-6` and so on up to `scene-120`, so no scene occurs twice in a reply.
 */
const sceneOf = (number: number) => `scene-${number * 3}`;
/**
 * Steps of 7 through 30 chapters reach each one before any repeats: 1 gives `chapter-8`, 2 gives
 * `chapter-15`, 30 gives `chapter-1` and 31 `chapter-8` again.
 */
const chapterOf = (number: number) => `chapter-${((number * 7) % 30) + 1}`;
const summary = 'They meet again at the river, and nobody says a word.';
/**
 * 30 chapters with 5 scenes each make 150 scenes. `fill` puts the same object in every place, so a
 * change to one would show in all.
 */
const chapters = Array(30).fill({ title: 'Water', scenes: Array(5).fill({ title: 'Dawn', summary }) });

const replies: Record<string, Call[]> = {
  'moves 40 scenes': each('move_scene', (number) => ({
    sceneId: sceneOf(number),
    toChapterId: chapterOf(number),
    toIndex: 1,
  })),
  'writes 40 scenes anew': each('update_scene', (number) => ({
    id: sceneOf(number),
    contentText: docToPlainText(writeLongScene(number)),
  })),
  'adds 40 lore entries': each('create_lore_entry', (number) => ({
    name: `Newcomer ${number}`,
    type: 'character',
    description: summary,
  })),
  'replaces the outline': [
    {
      tool: 'apply_outline_blueprint',
      parameters: { mode: 'replace_existing', confirm: true, acts: [{ title: 'One', chapters }] },
    },
  ],
};

/** Measures replies that change the story. Each one is applied, undone, redone and undone again. */
export async function measureReplies(
  story: ReturnType<typeof buildStory>,
  { db }: DatabaseHandles,
): Promise<Measurement[]> {
  const { chatTools } = buildChatTools(db, story);
  const novelId = longNovel.id;
  const measurements: Measurement[] = [];
  for (const [name, calls] of Object.entries(replies)) {
    const reply = async (round: number) => {
      // All calls of a reply share one undo group, since a single undo follows them. The round in
      // its id keeps the groups of different rounds apart.
      const plugin = new ChatToolsPlugin(chatTools, {
        novelId,
        undoGroupId: `${name} ${round}`,
        knownTexts: new KnownTexts(),
      });
      for (const call of calls) {
        await nextTurn();
        await plugin.execute({}, call);
      }
      // The last step is an undo, so that the next round and the next reply find the story as it
      // was before.
      for (const step of ['undo', 'redo', 'undo'] as const) {
        await nextTurn();
        await story.undoHistory[step]({ novelId });
      }
    };
    measurements.push({
      name: `a reply that ${name}, and its undo: longest hold of the main loop`,
      ...(await besideNovelCopy(5, reply)),
      limit: 2,
    });
  }
  return measurements;
}
