import { docToPlainText, parseEditorDocument } from './documents/index';
import type { LoreAiContextMode, LoreAiVisibility, LoreFieldValueContent } from './records/lore';

// What the writer keeps from models: hidden sections of any text, archived and hidden lore entries, their research
// notes, and details that are never included. Whatever shows a part of the story to a model takes it from here.

/** The prose of a scene as a model may read it. Beats are instructions and no part of it. */
export function proseForAi(content: unknown): string {
  return docToPlainText(content, { excludeNodeTypes: ['beat'], excludeAiHiddenSections: true });
}

/** A copy of the document without the sections that are hidden from the AI, at whatever depth. */
export function stripAiHiddenSections(document: unknown): unknown {
  return withoutHiddenSections(document ?? { type: 'doc', content: [] });
}

/** Whatever a model is answered, without the hidden sections of the texts in it, documents and stored ones alike. */
export function withoutHiddenSections(answer: unknown): unknown {
  if (typeof answer === 'string') return richTextForAi(answer);
  if (typeof answer !== 'object' || answer === null) return answer;
  if (isHiddenSection(answer)) return;
  if (Array.isArray(answer)) return answer.map(withoutHiddenSections).filter((part) => part !== undefined);
  return Object.fromEntries(
    Object.entries(answer).map(([name, part]) => [name, withoutHiddenSections(part)]),
  );
}

export function isHiddenSection(node: unknown): boolean {
  const { type, attrs } = (node ?? {}) as { type?: unknown; attrs?: { hideFromAi?: unknown } | null };
  return type === 'collapsible' && attrs?.hideFromAi === true;
}

/** Stored rich text, of the codex for example, without its hidden sections. */
export function richTextForAi<Stored extends string | null | undefined>(stored: Stored): Stored | string {
  if (!stored?.includes('hideFromAi')) return stored;
  const document = parseEditorDocument(stored);
  return document ? JSON.stringify(withoutHiddenSections(document)) : stored;
}

interface Entry {
  id: string;
  state?: string | null;
  aiVisibility?: LoreAiVisibility | null;
}

/** The writer has archived the entry, or hides it. `allowed` holds the hidden ones that the writer shows after all. */
export function isEntryKeptFromAi(
  { id, state, aiVisibility }: Entry,
  allowed?: ReadonlySet<string>,
): boolean {
  if ((state ?? 'active') !== 'active') return true;
  return aiVisibility === 'hidden' && !allowed?.has(id);
}

interface Field {
  state?: string | null;
  aiContext?: LoreAiContextMode | null;
}

/** Whether a custom detail stays out of the prompt. Some are only for prompts that are marked NSFW. */
export function isFieldKeptFromAi({ state, aiContext }: Field, isNsfw: boolean): boolean {
  return (state ?? 'active') !== 'active' || aiContext === 'never' || (aiContext === 'nsfw' && !isNsfw);
}

/** What an entry says in a custom detail; references lead only to entries that the model may know. */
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
