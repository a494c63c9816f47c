import { childNodes, type DocumentNode, docToPlainText, parseEditorDocument } from './documents/index';
import type { LoreAiContextMode, LoreAiVisibility, LoreFieldValueContent } from './records/lore';

// Everything that the writer hides from models: sections of texts, archived and hidden lore entries, their research
// notes, and excluded details. All text for a model must pass these functions.

/** The text of a scene for a model, without beats, which are instructions. */
export function proseForAi(content: unknown): string {
  return docToPlainText(content, { excludeNodeTypes: ['beat'], excludeAiHiddenSections: true });
}

/** Copies a document without its hidden sections, at any depth. */
export function stripAiHiddenSections(document: unknown): unknown {
  return withoutHiddenSections(document ?? { type: 'doc', content: [] });
}

/** Removes the hidden sections from any value, in documents as well as in stored texts. */
export function withoutHiddenSections(value: unknown): unknown {
  if (typeof value === 'string') return richTextForAi(value);
  if (typeof value !== 'object' || value === null) return value;
  if (isHiddenSection(value)) return;
  if (Array.isArray(value)) return value.map(withoutHiddenSections).filter((part) => part !== undefined);
  return Object.fromEntries(Object.entries(value).map(([name, part]) => [name, withoutHiddenSections(part)]));
}

export function isHiddenSection(node: unknown): boolean {
  const { type, attrs } = (node ?? {}) as { type?: unknown; attrs?: { hideFromAi?: unknown } | null };
  return type === 'collapsible' && attrs?.hideFromAi === true;
}

/** The hidden sections of a document, at any depth. */
export const hiddenSectionsIn = (node: DocumentNode | null | undefined): DocumentNode[] =>
  node
    ? childNodes(node).flatMap((child) => (isHiddenSection(child) ? [child] : hiddenSectionsIn(child)))
    : [];

/** Removes the hidden sections from stored rich text, such as a lore description. */
export function richTextForAi<Stored extends string | null | undefined>(stored: Stored): Stored | string {
  if (!stored?.includes('hideFromAi')) return stored;
  const document = parseEditorDocument(stored);
  return document ? JSON.stringify(withoutHiddenSections(document)) : stored;
}

/** Whether a change has a hidden section, or hides an entry or a custom detail. */
export const hidesFromAi = (change: unknown): boolean =>
  /hideFromAi\\*":true|"aiVisibility":"hidden"|"aiContext":"(never|nsfw)"/.test(JSON.stringify(change) ?? '');

interface Entry {
  state?: string | null;
  aiVisibility?: LoreAiVisibility | null;
}

/** Whether an entry is archived or hidden. */
export function isEntryKeptFromAi({ state, aiVisibility }: Entry): boolean {
  return (state ?? 'active') !== 'active' || aiVisibility === 'hidden';
}

interface Field {
  state?: string | null;
  aiContext?: LoreAiContextMode | null;
}

/** Whether a custom detail is left out. Some are only for prompts that are marked NSFW. */
export function isFieldKeptFromAi({ state, aiContext }: Field, isNsfw: boolean): boolean {
  return (state ?? 'active') !== 'active' || aiContext === 'never' || (aiContext === 'nsfw' && !isNsfw);
}

/** The value of a custom detail. References to entries that the model may not know are removed. */
export function detailForAi(
  content: LoreFieldValueContent,
  isKnown: (entryId: string) => boolean,
): LoreFieldValueContent {
  if (content && 'textarea' in content) {
    return { textarea: { ...content.textarea, contents: richTextForAi(content.textarea?.contents) } };
  }
  if (content && 'reference' in content) {
    return { reference: { entryIds: (content.reference?.entryIds ?? []).filter(isKnown) } };
  }
  return content;
}
