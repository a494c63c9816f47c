import { and, eq, inArray, or } from 'drizzle-orm';
import { plainCharacters } from '#shared/apostrophes';
import { findLoreMentions, namesOf } from '#shared/lore-mentions';
import { type ReadyValue, TemplateObject, textOf } from '#shared/prompts/language/index';
import type { Database } from '../../storage/database';
import { loreMatchesTable } from '../../storage/schema';
import type { LoreEntryForAi } from '../../story/lore-for-ai';
import { formatLoreEntriesXml } from '../xml/index';
import type { Story, StoryScene } from './story';

/** Lore entries as a template value. Functions such as `without` can read the entries behind the text. */
export class LoreList extends TemplateObject {
  constructor(
    readonly entries: readonly LoreEntryForAi[],
    text: () => string | Promise<string>,
  ) {
    super({ text });
  }
}

const idsOf = (entries: readonly LoreEntryForAi[]) => entries.map(({ id }) => id);

/** The lore for templates. */
export class LoreView {
  constructor(
    private readonly db: Database,
    private readonly story: Story,
  ) {}

  list(entries: readonly LoreEntryForAi[], separator = '\n'): LoreList {
    const { fields } = this.story.lore;
    let text: string | undefined;
    return new LoreList(entries, () => {
      text ??= formatLoreEntriesXml(entries, fields).join(separator);
      return text;
    });
  }

  /** The entries that the writer has linked to the scenes. */
  linkedTo(scenes: readonly StoryScene[]): LoreEntryForAi[] {
    return this.entriesOf(scenes.flatMap(({ loreEntryIds }) => loreEntryIds));
  }

  /**
   * The entries of a list, or the one with a name or alias. Case and the kind of apostrophe do not matter, as in mentions.
   */
  async meantBy(value: ReadyValue): Promise<readonly LoreEntryForAi[]> {
    if (value instanceof LoreList) return value.entries;
    const plainName = plainCharacters((await textOf(value)).trim().toLowerCase());
    const isCalled = (entry: LoreEntryForAi) =>
      namesOf(entry).some((entryName) => entryName.toLowerCase() === plainName);
    const found = this.story.lore.entries.find(isCalled);
    return found ? [found] : [];
  }

  scenesNaming(entries: readonly LoreEntryForAi[]): StoryScene[] {
    const { sceneId, loreEntryId } = loreMatchesTable;
    const rows = this.db
      .selectDistinct({ sceneId })
      .from(loreMatchesTable)
      .where(inArray(loreEntryId, idsOf(entries)))
      .all();
    const ids = new Set(rows.map((row) => row.sceneId));
    return this.story.scenes.filter(({ id }) => ids.has(id));
  }

  scenesLinkedTo(entries: readonly LoreEntryForAi[]): StoryScene[] {
    const ids = new Set(idsOf(entries));
    return this.story.scenes.filter(({ loreEntryIds }) => loreEntryIds.some((id) => ids.has(id)));
  }

  /**
   * The entries for the prompt's context: those linked to the scene, always included, mentioned in the scene or the
   * request, and the point-of-view character. Null when there are none.
   */
  relevantTo(scene: StoryScene, request: string): LoreList | null {
    const { entries } = this.story.lore;
    const isIncludedAutomatically = (id: string) =>
      entries.some((entry) => entry.id === id && entry.aiVisibility !== 'manual');
    const povCharacter = this.story.povOf(scene)?.characterId;
    const lowered = plainCharacters(request.toLowerCase());
    // Only names that occur in the request are searched for, since a pattern of all names takes long to build.
    const possible = entries.filter((entry) =>
      namesOf(entry).some((name) => lowered.includes(name.toLowerCase())),
    );
    const named = findLoreMentions(request, possible).map(({ loreEntryId }) => loreEntryId);
    const relevant = this.entriesOf([
      ...scene.loreEntryIds,
      // The point-of-view character is also included when the writer includes it only by hand.
      ...(povCharacter && !isIncludedAutomatically(povCharacter) ? [povCharacter] : []),
      ...entries.filter(({ aiVisibility }) => aiVisibility === 'always').map(({ id }) => id),
      ...[...this.mentionedIn(scene), povCharacter ?? '', ...named].filter(isIncludedAutomatically),
    ]);
    return relevant.length ? this.list(relevant) : null;
  }

  /** The entries that are mentioned in the scene's text, or marked by the writer as mentioned. */
  private mentionedIn(scene: StoryScene): string[] {
    const { loreEntryId, sceneId, sourceType, isManual } = loreMatchesTable;
    return this.db
      .select({ loreEntryId })
      .from(loreMatchesTable)
      .where(and(eq(sceneId, scene.id), or(eq(sourceType, 'manuscript'), eq(isManual, true))))
      .all()
      .map((match) => match.loreEntryId);
  }

  /** The entries with these ids, without duplicates. */
  private entriesOf(ids: string[]): LoreEntryForAi[] {
    const { entries } = this.story.lore;
    return [...new Set(ids)].flatMap((id) => entries.find((entry) => entry.id === id) ?? []);
  }
}
