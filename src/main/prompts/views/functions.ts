import { type ReadyValue, TemplateObject, textOf } from '#shared/prompts/language/index';
import type { LoreEntryForAi } from '../../story/lore-for-ai';
import { asXml, formatLoreAsXml, formatLoreEntriesXml } from '../xml/index';
import { LoreList } from './lore-view';
import { ContentSelection, readSelection } from './selection';
import type { Members } from './story-object';
import type { StoryViews } from './story-views';
import { firstWords, lastWords, removeAll } from './words';

/** The writer's instruction, and the text before it. */
export interface BeatRequest {
  message: string;
  textBefore: string;
  proseBefore?: string;
}

/** Functions that templates can call besides those of the language itself. */
export function storyFunctions(views: StoryViews, request: BeatRequest): Members {
  const calling = (call: (...args: ReadyValue[]) => string | Promise<string>) => () =>
    new TemplateObject({ call });
  const { fields } = views.story.lore;
  return {
    asXml: calling((value, root = 'data') => asXml(value, root === null ? null : String(root))),
    formatLoreAsXml: calling((lore) => formatLoreAsXml(lore instanceof LoreList ? lore.entries : [], fields)),
    firstWords: calling(async (text, count) => firstWords(await textOf(text), count)),
    lastWords: calling(async (text, count) => lastWords(await textOf(text), count)),
    without: calling((from, excluded) => without(from, excluded, views, request)),
  };
}

/** Removes lore entries from a selection, or every occurrence of one text from another. */
async function without(
  from: ReadyValue,
  excluded: ReadyValue,
  views: StoryViews,
  { textBefore, proseBefore = textBefore }: BeatRequest,
): Promise<string> {
  const selected = Array.isArray(from) ? readSelection(from, views) : from;
  const ids = new Set(excluded instanceof LoreList ? excluded.entries.map(({ id }) => id) : []);
  if (selected instanceof ContentSelection) {
    const remaining = selected.items.filter(({ type, id }) => type !== 'lore_entry' || !ids.has(String(id)));
    return textOf(readSelection(remaining, views));
  }
  const part = await textOf(excluded);
  if (selected instanceof LoreList) {
    const write = (entry: LoreEntryForAi) => formatLoreEntriesXml([entry], views.story.lore.fields)[0]!;
    const remaining = selected.entries.filter((entry) => !ids.has(entry.id) && !part.includes(write(entry)));
    return textOf(views.lore.list(remaining));
  }
  const text = await textOf(from);
  if (!text.trim()) return '';
  // The text before the beat is removed only at the start of the scene. The same words may occur again later.
  if (part === textBefore && text.startsWith(proseBefore)) return text.slice(proseBefore.length).trim();
  return part.trim() ? removeAll(text, part).trim() : text;
}
