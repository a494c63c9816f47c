import { textOf } from '#shared/prompts/language/index';
import type { LoreEntryForAi } from '../../story/lore-for-ai';
import { asXml } from '../xml/index';
import { LoreList } from './lore-view';
import type { StoryPart } from './story';
import { actOf } from './story-object';
import type { StoryViews } from './story-views';

/** One item that the writer has chosen for an input. */
export interface ContentSelectionItem {
  type: string;
  id: string;
}

/**
 * The items chosen for an input. As text, lore comes first and the rest keeps its order. Functions can read the lore
 * entries and the parts of the novel behind the text.
 */
export class ContentSelection extends LoreList {
  constructor(
    readonly items: readonly ContentSelectionItem[],
    private readonly views: StoryViews,
  ) {
    super(loreOf(items, views), () => writeItems(items, views));
  }

  /** The chosen acts, chapters and scenes. */
  get parts(): readonly StoryPart[] {
    return this.items.flatMap((item) => partOf(item, this.views) ?? []);
  }
}

/** Reads an input's value as a page sends it. An empty choice is an empty text. */
export function readSelection(value: unknown, views: StoryViews): ContentSelection | '' {
  const items = [value].flat().filter(isItem);
  return items.length ? new ContentSelection(items, views) : '';
}

function isItem(value: unknown): value is ContentSelectionItem {
  return typeof value === 'object' && value !== null;
}

function loreOf(items: readonly ContentSelectionItem[], { story }: StoryViews): readonly LoreEntryForAi[] {
  const lore = items.flatMap(({ type, id }) => {
    const isChosen = loreKinds.get(type);
    return isChosen ? story.lore.entries.filter((entry) => isChosen(entry, String(id))) : [];
  });
  return [...new Set(lore)];
}

function partOf({ type, id }: ContentSelectionItem, views: StoryViews): StoryPart | undefined {
  const part = views.partOf(id);
  return part?.kind === type ? part : undefined;
}

async function writeItems(items: readonly ContentSelectionItem[], views: StoryViews): Promise<string> {
  const parts = [await textOf(views.lore.list(loreOf(items, views), ', '))];
  for (const item of items) if (!loreKinds.has(item.type)) parts.push(await writeItem(item, views));
  return parts.filter((part) => part.trim()).join('\n\n');
}

/** Item types that select lore entries, with the test for each. */
const loreKinds = new Map<string, (entry: LoreEntryForAi, id: string) => boolean>([
  ['lore_entry', (entry, id) => entry.id === id],
  ['lore_type', (entry, id) => entry.type === id],
  ['lore_tag', (entry, id) => entry.tags.includes(id)],
  ['lore_detail', (entry, id) => entry.detailIds.includes(id)],
]);

async function writeItem(item: ContentSelectionItem, views: StoryViews): Promise<string> {
  if (item.type === 'full_novel_text') return textOf(views.novel.read('fullText'));
  if (item.type === 'full_novel_outline') return textOf(views.novel.read('outline'));
  const part = partOf(item, views);
  const text = part && (await writePart(part, views));
  return text || asXml({ ...item }, 'selectionItem');
}

/** The text of a part, wrapped in the elements of its chapter and act. */
async function writePart(part: StoryPart, views: StoryViews): Promise<string | null> {
  if (part.kind === 'act') return views.act(part).fullText();
  const act = ['act', ...views.act(actOf(part)).attributes].join(' ');
  const inAct = (text: string) => `<novel>\n  <${act}>\n${text}\n  </act>\n</novel>`;
  if (part.kind === 'chapter') {
    const text = await views.chapter(part).fullText();
    return text && inAct(indent(text, 4));
  }
  const scene = views.scene(part).element();
  if (part === views.currentScene) return scene;
  const chapter = ['chapter', ...views.chapter(part.chapter).attributes].join(' ');
  return inAct(`    <${chapter}>\n${indent(scene, 6)}\n    </chapter>`);
}

const indent = (text: string, by: number) => text.replace(/^(?=.*\S)/gm, ' '.repeat(by));
