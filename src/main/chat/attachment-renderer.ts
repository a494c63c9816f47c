/*
 * Turns references to story records into XML-like text for a model, together with a record of the
 * texts that the model has seen. A request first loses its duplicates, then the novel's structure
 * and permitted lore details are read once, and each reference goes to the method for its type.
 * These methods read the current rows, return null for what must not be shown, and fill the shared
 * known texts as they go. Acts, chapters and novels share one outline query, while scenes, notes
 * and lore entries are rendered in full.
 */
import { and, asc, eq, or, type SQL } from 'drizzle-orm';
import { docToPlainText } from '#shared/documents/index';
import { isEntryKeptFromAi, isFieldKeptFromAi, proseForAi } from '#shared/kept-from-ai';
import type { ChatAttachmentRef, ChatAttachmentSnapshot } from '#shared/records/chat';
import type { StructureMode } from '#shared/records/novels';
import { formatSceneLabelWithSubtitle, positionToNumber } from '#shared/scene-labels';
import {
  formatLoreAsXml,
  indentXmlLines,
  type LoreDetail,
  nestXmlElements,
  type OutlineOptions,
  renderOutlineFromRows,
  xmlAttribute,
} from '../prompts/xml';
import type { Database } from '../storage/database';
import {
  actsTable,
  chaptersTable,
  loreEntriesTable,
  loreFieldSelectOptionsTable,
  loreFieldsTable,
  notesTable,
  novelsTable,
  scenesLabelsTable,
  scenesTable,
} from '../storage/schema';
import { storyOrder, visibleScene } from '../story/structure';
import { KnownTexts } from './tools/known-texts';

/**
 * With a null or unknown novel id, rendering still works, but with the three-level structure and
 * without lore details.
 */
interface RenderRequest {
  novelId: string | null;
  attachments: ChatAttachmentRef[];
  /** Whether the prompt may contain the details that the writer allows in NSFW prompts only. */
  isNsfw?: boolean;
}

/** The attachments as a model reads them: one by one, and together in the context pack. */
export interface RenderedAttachments {
  /**
   * Snapshots follow the order in which their entities were first referenced.
   */
  snapshots: ChatAttachmentSnapshot[];
  contextPack: string;
  /** The rendered texts. If the model writes one back, changes that the writer has made meanwhile are merged into it. */
  knownTexts: KnownTexts;
}

/**
 * Built once per request and handed to each renderer. The structure and details are only read,
 * while the known texts are filled during rendering.
 */
interface RenderContext {
  structureMode: StructureMode;
  /**
   * Already filtered by what the prompt may contain, so a detail missing here must not reach the
   * model.
   */
  details: LoreDetail[];
  knownTexts: KnownTexts;
}

/**
 * Null means that the attachment is left out of both the snapshots and the context pack.
 */
type RenderedPart = Pick<ChatAttachmentSnapshot, 'title' | 'rendered'> | null;

/** Renders attachments from the current story. Deleted and hidden ones are left out. */
export class ChatAttachmentRenderer {
  /**
   * Maps each attachment type to its method. The methods are stored unbound, so the caller has to
   * supply the renderer as "this".
   */
  private readonly renderers = {
    loreEntry: this.renderLoreEntry,
    note: this.renderNote,
    scene: this.renderScene,
    chapter: this.renderChapter,
    act: this.renderAct,
    novel: this.renderNovel,
  };

  constructor(private readonly db: Database) {}

  renderAttachments({ novelId, attachments, isNsfw = false }: RenderRequest): RenderedAttachments {
    const refs = mergeAttachments(attachments);
    const knownTexts = new KnownTexts();
    // Without references there is nothing to look up, so the database is not touched.
    if (refs.length === 0) return { snapshots: [], contextPack: '', knownTexts };
    const context = { ...this.readContext(novelId, isNsfw), knownTexts };
    const snapshots = refs.flatMap((ref) => {
      // A plain call through the map would make the map itself "this", and the methods would then
      // find no database.
      const part = this.renderers[ref.type].call(this, ref.entityId, context);
      return part ? [{ ...ref, ...part }] : [];
    });
    // The pack is built from the finished snapshots, so both hold the same titles and texts. A
    // rendered text that is blank gives an attachment element without children.
    const elements = snapshots.map(({ type, entityId, title, rendered }) =>
      nestXmlElements('attachment', rendered.trim() ? [rendered] : [], [
        xmlAttribute('type', type),
        xmlAttribute('id', entityId),
        xmlAttribute('title', title),
      ]),
    );
    const contextPack = elements.length > 0 ? nestXmlElements('context_pack', elements) : '';
    return { snapshots, contextPack, knownTexts };
  }

  /**
   * Reads what all renderers of one request need, so that the lore fields are not queried again
   * for each attachment.
   */
  private readContext(novelId: string | null, isNsfw: boolean): Omit<RenderContext, 'knownTexts'> {
    const novel = novelId ? findNovel(this.db, novelId) : undefined;
    const structureMode = novel?.structureMode ?? 'acts_chapters_scenes';
    if (!novel) return { structureMode, details: [] };
    // A novel outside a series leaves this undefined, and the "or" below ignores undefined
    // conditions, so only the novel's own fields are found.
    const ofSeries = novel.seriesId ? eq(loreFieldsTable.seriesId, novel.seriesId) : undefined;
    const details = this.db.query.loreFieldsTable
      .findMany({
        where: or(eq(loreFieldsTable.novelId, novel.id), ofSeries),
        with: {
          selectOptions: {
            where: eq(loreFieldSelectOptionsTable.state, 'active'),
            orderBy: asc(loreFieldSelectOptionsTable.position),
          },
        },
      })
      .sync()
      .filter((field) => !isFieldKeptFromAi(field, isNsfw));
    return { structureMode, details };
  }

  /**
   * Renders one entry with the permitted details. A missing entry and one kept from the AI both
   * give null, so the caller cannot tell them apart.
   */
  private renderLoreEntry(id: string, { details, knownTexts }: RenderContext): RenderedPart {
    const entry = this.db.query.loreEntriesTable
      .findFirst({ where: eq(loreEntriesTable.id, id), with: { loreEntriesToLoreFields: true } })
      .sync();
    if (!entry || isEntryKeptFromAi(entry)) return null;
    const rendered = formatLoreAsXml([entry], details);
    // Only the details that the prompt may contain count as known to the model. For example, an
    // NSFW field "scar" is absent from the details of an ordinary prompt, so its value is not
    // remembered either.
    const visible = entry.loreEntriesToLoreFields.filter(({ loreFieldId }) =>
      details.some((detail) => detail.id === loreFieldId),
    );
    const fields = Object.fromEntries(visible.map(({ loreFieldId, content }) => [loreFieldId, content]));
    knownTexts.rememberEntry({ ...entry, fields });
    // A name of spaces only is trimmed to an empty string and so gets the fallback, just like a
    // missing one.
    return { title: entry.name?.trim() || 'Lore entry', rendered };
  }

  private renderNote(id: string, { knownTexts }: RenderContext): RenderedPart {
    const note = this.db
      .select()
      .from(notesTable)
      .where(and(eq(notesTable.id, id), eq(notesTable.state, 'active')))
      .get();
    if (!note) return null;
    const title = note.name?.trim() || 'Note';
    // The model reads plain text without the hidden sections, while the known texts below receive
    // the note's stored document.
    const text = docToPlainText(note.content, { excludeAiHiddenSections: true });
    const rendered = element('note', [xmlAttribute('title', title)], text);
    knownTexts.remember(id, note.content);
    return { title, rendered };
  }

  /**
   * Renders one scene with its place in the story, its summary and its text. The inner joins need
   * a chapter and an act, so a scene without either counts as not found.
   */
  private renderScene(id: string, { structureMode, knownTexts }: RenderContext): RenderedPart {
    const found = this.db
      .select({ scene: scenesTable, chapter: chaptersTable, act: actsTable })
      .from(scenesTable)
      .innerJoin(chaptersTable, eq(chaptersTable.id, scenesTable.chapterId))
      .innerJoin(actsTable, eq(actsTable.id, chaptersTable.actId))
      .where(and(eq(scenesTable.id, id), eq(scenesTable.state, 'active')))
      .get();
    if (!found) return null;
    const { scene, chapter, act } = found;
    const number = positionToNumber(scene.position);
    const title = formatSceneLabelWithSubtitle(
      chapter,
      { number, subtitle: scene.subtitle },
      { includeChapter: structureMode !== 'scenes_only' },
    );
    // The order of the keys is the order of the attributes. Spreading false adds nothing, so a
    // novel of chapters and scenes gets the chapter attributes but not those of the act, and one
    // of scenes only gets neither.
    const attributes = {
      title,
      ...(structureMode === 'acts_chapters_scenes' && {
        actNumber: positionToNumber(act.position),
        actTitle: act.title,
      }),
      ...(structureMode !== 'scenes_only' && {
        chapterNumber: positionToNumber(chapter.position),
        chapterTitle: chapter.title,
      }),
      sceneNumber: number,
      subtitle: scene.subtitle,
      pov: this.characterName(scene.pov?.characterId),
      labels: this.labelsOf(id),
    };
    const summary = scene.summary?.trim();
    const manuscript = proseForAi(scene.content).trim();
    // Blank parts are left out, so the model sees no empty summary or manuscript element.
    const children = [
      ...(summary ? [element('summary', [], summary)] : []),
      ...(manuscript ? [element('manuscript', [], manuscript)] : []),
    ];
    const rendered = nestXmlElements('scene', children, presentAttributes(attributes));
    // The stored values are remembered, not the trimmed or converted ones that went into the XML.
    knownTexts.remember(id, scene.content);
    knownTexts.rememberSummary(id, scene.summary);
    return { title, rendered };
  }

  private renderChapter(id: string, context: RenderContext): RenderedPart {
    const where = and(eq(chaptersTable.id, id), eq(chaptersTable.state, 'active'));
    const chapter = this.db.select().from(chaptersTable).where(where).get();
    // A novel of scenes only shows no chapters, so even an existing chapter is refused. The mode
    // is that of the request's novel.
    if (!chapter || context.structureMode === 'scenes_only') return null;
    return this.renderActOrChapter('Chapter', chapter, eq(chaptersTable.id, id), context);
  }

  private renderAct(id: string, context: RenderContext): RenderedPart {
    const where = and(eq(actsTable.id, id), eq(actsTable.state, 'active'));
    const act = this.db.select().from(actsTable).where(where).get();
    // Acts are a level of the story only in the three-level structure. Both other modes refuse
    // them.
    if (!act || context.structureMode !== 'acts_chapters_scenes') return null;
    return this.renderActOrChapter('Act', act, eq(actsTable.id, id), context);
  }

  /**
   * Shared by acts and chapters, which differ only in the label and in the condition for the
   * outline. The third chapter with a blank title becomes "Chapter 3", and the lower-case kind
   * serves as the tag.
   */
  private renderActOrChapter(
    kind: 'Act' | 'Chapter',
    { title: ownTitle, position }: { title: string; position: number },
    where: SQL,
    { structureMode, knownTexts }: RenderContext,
  ): RenderedPart {
    const number = positionToNumber(position);
    const title = ownTitle.trim() || `${kind} ${number}`;
    const attributes = [xmlAttribute('title', title), xmlAttribute('number', number)];
    // The outline is indented here because the element helper puts its text between the tags
    // unchanged.
    const outline = indentXmlLines(this.outline(where, knownTexts, { structureMode }));
    return { title, rendered: element(kind.toLowerCase(), attributes, outline) };
  }

  private renderNovel(id: string, { knownTexts }: RenderContext): RenderedPart {
    const novel = findNovel(this.db, id);
    if (!novel) return null;
    const title = novel.title.trim() || 'Novel';
    // The mode comes from the attached novel's own row and not from the context, which describes
    // the novel of the request.
    const { structureMode } = novel;
    const outline = this.outline(eq(actsTable.novelId, id), knownTexts, {
      structureMode,
      includeInContext: true,
    });
    const guidance = '<guidance>Use tools to search scenes, chapters, acts, and lore for details.</guidance>';
    const content = indentXmlLines(`${outline}\n${guidance}`);
    return { title, rendered: element('novel', [xmlAttribute('title', title)], content) };
  }

  /**
   * Lists the visible scenes under the given condition in story order. Scenes are joined to
   * chapters and acts, so the condition may refer to any of the three tables.
   */
  private outline(where: SQL, knownTexts: KnownTexts, options: OutlineOptions): string {
    const rows = this.db
      .select({
        actId: actsTable.id,
        actPosition: actsTable.position,
        actTitle: actsTable.title,
        actNumerate: actsTable.numerate,
        chapterId: chaptersTable.id,
        chapterPosition: chaptersTable.position,
        chapterTitle: chaptersTable.title,
        chapterNumerate: chaptersTable.numerate,
        sceneId: scenesTable.id,
        scenePosition: scenesTable.position,
        sceneSubtitle: scenesTable.subtitle,
        sceneSummary: scenesTable.summary,
        scenePov: scenesTable.pov,
        includeInContext: scenesTable.includeInContext,
      })
      .from(scenesTable)
      .innerJoin(chaptersTable, eq(chaptersTable.id, scenesTable.chapterId))
      .innerJoin(actsTable, eq(actsTable.id, chaptersTable.actId))
      .where(and(where, visibleScene))
      .orderBy(...storyOrder)
      .all();
    // An outline contains summaries but no scene texts, so only the summaries are remembered.
    for (const { sceneId, sceneSummary } of rows) knownTexts.rememberSummary(sceneId, sceneSummary);
    // The two flags come after the spread, so a caller's options cannot switch them off.
    return renderOutlineFromRows(rows, {
      ...options,
      includeSceneSubtitleAttr: true,
      includeScenePointOfViewAttr: true,
    });
  }

  /**
   * Gives null for a scene without a point-of-view character, for a deleted row and for an entry
   * kept from the AI. The "pov" attribute is then dropped, so a hidden name does not leak through
   * a scene.
   */
  private characterName(characterId: string | null | undefined): string | null {
    const entry =
      characterId &&
      this.db.select().from(loreEntriesTable).where(eq(loreEntriesTable.id, characterId)).get();
    return entry && !isEntryKeptFromAi(entry) ? entry.name : null;
  }

  /**
   * An empty label turns into an empty list and vanishes: "a", "" and "b" give "a, b". A scene
   * without labels gives an empty string, and its attribute is left out.
   */
  private labelsOf(sceneId: string): string {
    return this.db.query.scenesLabelsTable
      .findMany({
        where: and(eq(scenesLabelsTable.sceneId, sceneId), eq(scenesLabelsTable.state, 'active')),
        with: { label: true },
      })
      .sync()
      .flatMap(({ label }) => label.label || [])
      .join(', ');
  }
}

/** Joins the lists and keeps the first of several references to the same entity. */
export function mergeAttachments(...lists: (ChatAttachmentRef[] | undefined)[]): ChatAttachmentRef[] {
  // Each reference is reduced to its type and id, so anything else on the objects passed in is not
  // carried along.
  const refs = lists.flatMap((list) => list ?? []).map(({ type, entityId }) => ({ type, entityId }));
  // A repeated key keeps its first place in the Map, so scene A, note B, scene A become scene A,
  // note B. The type is part of the key because records of different types could share an id.
  return [...new Map(refs.map((ref) => [`${ref.type}:${ref.entityId}`, ref])).values()];
}

function findNovel(db: Database, id: string) {
  return db.select().from(novelsTable).where(eq(novelsTable.id, id)).get();
}

/** An XML element with its tags on their own lines. A model reads it, not a parser, so the text is not escaped. */
function element(tag: string, attributes: string[], text: string): string {
  // Without attributes the join yields the bare tag, as in "<summary>".
  return `<${[tag, ...attributes].join(' ')}>\n${text}\n</${tag}>`;
}

/** Leaves out attributes without a value. */
function presentAttributes(attributes: Record<string, string | number | null | undefined>): string[] {
  return Object.entries(attributes).flatMap(([name, value]) => {
    const trimmed = typeof value === 'string' ? value.trim() : value;
    // Besides null, undefined and blank text, the number 0 also counts as no value here.
    return trimmed ? [xmlAttribute(name, trimmed)] : [];
  });
}
