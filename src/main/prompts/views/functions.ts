import { type ReadyValue, TemplateObject, textOf } from '#shared/prompts/language/index';
import { asXml, formatLoreAsXml } from '../xml/index';
import { LoreList } from './lore-view';
import { ContentSelection, readSelection } from './selection';
import type { Members } from './story-object';
import type { StoryViews } from './story-views';
import { firstWords, lastWords } from './words';

/** What a template can call beside the functions of its language. */
export function storyFunctions(views: StoryViews): Members {
  const calling = (call: (...args: ReadyValue[]) => string | Promise<string>) => () =>
    new TemplateObject({ call });
  const { fields } = views.story.codex;
  return {
    asXml: calling((value, root = 'data') => asXml(value, root === null ? null : String(root))),
    formatLoreAsXml: calling((lore) => formatLoreAsXml(lore instanceof LoreList ? lore.entries : [], fields)),
    firstWords: calling(async (text, count) => firstWords(await textOf(text), count)),
    lastWords: calling(async (text, count) => lastWords(await textOf(text), count)),
    without: calling((from, removed) => without(from, removed, views)),
  };
}

/** A selection without lore that stands elsewhere already, or a text without every place where another one stands. */
async function without(from: ReadyValue, removed: ReadyValue, views: StoryViews): Promise<string> {
  const selected = Array.isArray(from) ? readSelection(from, views) : from;
  const ids = new Set(idsOf(removed));
  if (selected instanceof ContentSelection) {
    const left = selected.items.filter(({ type, id }) => type !== 'lore_entry' || !ids.has(String(id)));
    return textOf(readSelection(left, views));
  }
  if (selected instanceof LoreList) {
    return textOf(views.lore.list(selected.entries.filter(({ id }) => !ids.has(id))));
  }
  const [text, part] = [await textOf(from), await textOf(removed)];
  if (!text.trim()) return '';
  return part.trim() ? text.replaceAll(part, '').trim() : text;
}

function idsOf(value: ReadyValue): string[] {
  if (value instanceof LoreList) return value.entries.map(({ id }) => id);
  return value instanceof ContentSelection ? value.items.map(({ id }) => String(id)) : [];
}
