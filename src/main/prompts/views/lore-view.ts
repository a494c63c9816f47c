import { and, eq, or } from 'drizzle-orm';
import { plainApostrophes } from '#shared/apostrophes';
import { findLoreMentions, namesOf } from '#shared/lore-mentions';
import { TemplateObject } from '#shared/prompts/language/index';
import type { Connection } from '../../storage/database';
import { loreMatchesTable } from '../../storage/schema';
import type { CodexEntry } from '../../story/codex-for-ai';
import { formatLoreEntriesXml } from '../xml/index';
import type { Story, StoryScene } from './story';

/** Lore entries as a template holds them. Functions such as `without` know which ones they are. */
export class LoreList extends TemplateObject {
  constructor(
    readonly entries: readonly CodexEntry[],
    text: () => string,
  ) {
    super({ text });
  }
}

/** The codex as templates see it. */
export class LoreView {
  constructor(
    private readonly connection: Connection,
    private readonly story: Story,
  ) {}

  list(entries: readonly CodexEntry[], separator = '\n'): LoreList {
    const { fields } = this.story.codex;
    let text: string | undefined;
    return new LoreList(entries, () => {
      text ??= formatLoreEntriesXml(entries, fields).join(separator);
      return text;
    });
  }

  /** What the writer has linked to the scenes by hand, each entry once. */
  linkedTo(scenes: readonly StoryScene[]): CodexEntry[] {
    return this.entriesOf(scenes.flatMap(({ loreEntryIds }) => loreEntryIds));
  }

  /** The entry that goes by a name, compared as mentions are. */
  named(name: string): CodexEntry | undefined {
    const wanted = plainApostrophes(name.trim().toLowerCase());
    const isCalled = (entry: CodexEntry) => namesOf(entry).some((own) => own.toLowerCase() === wanted);
    return this.story.codex.entries.find(isCalled);
  }

  scenesNaming(name: string): StoryScene[] {
    const entry = this.named(name);
    if (!entry) return [];
    const { sceneId, loreEntryId } = loreMatchesTable;
    const rows = this.connection
      .selectDistinct({ sceneId })
      .from(loreMatchesTable)
      .where(eq(loreEntryId, entry.id))
      .all();
    const ids = new Set(rows.map((row) => row.sceneId));
    return this.story.scenes.filter(({ id }) => ids.has(id));
  }

  scenesLinkedTo(name: string): StoryScene[] {
    const entry = this.named(name);
    return this.story.scenes.filter(({ loreEntryIds }) => entry && loreEntryIds.includes(entry.id));
  }

  /**
   * What matters for the scene: what is linked to it or always told, who sees, and what the scene and the request
   * name. Null when there is nothing.
   */
  relevantTo(scene: StoryScene, request: string): LoreList | null {
    const { entries } = this.story.codex;
    const isToldUnasked = (id: string) =>
      entries.some((entry) => entry.id === id && entry.aiVisibility !== 'manual');
    const teller = this.story.povOf(scene)?.characterId;
    const lowered = plainApostrophes(request.toLowerCase());
    // A pattern of all the names of a codex takes long to make.
    const possible = entries.filter((entry) =>
      namesOf(entry).some((name) => lowered.includes(name.toLowerCase())),
    );
    const named = findLoreMentions(request, possible).map(({ loreEntryId }) => loreEntryId);
    const told = this.entriesOf([
      ...scene.loreEntryIds,
      ...(teller && !isToldUnasked(teller) ? [teller] : []),
      ...entries.filter(({ aiVisibility }) => aiVisibility === 'always').map(({ id }) => id),
      ...[...this.namedIn(scene), teller ?? '', ...named].filter(isToldUnasked),
    ]);
    return told.length ? this.list(told) : null;
  }

  /** Whom and what the manuscript names, and what the writer has marked as named elsewhere. */
  private namedIn(scene: StoryScene): string[] {
    const { loreEntryId, sceneId, sourceType, isManual } = loreMatchesTable;
    return this.connection
      .select({ loreEntryId })
      .from(loreMatchesTable)
      .where(and(eq(sceneId, scene.id), or(eq(sourceType, 'manuscript'), eq(isManual, true))))
      .all()
      .map((match) => match.loreEntryId);
  }

  /** Each once, in the order of the ids. */
  private entriesOf(ids: string[]): CodexEntry[] {
    const { entries } = this.story.codex;
    return [...new Set(ids)].flatMap((id) => entries.find((entry) => entry.id === id) ?? []);
  }
}
