/*
 * Turns a request for AI text into the subject that a prompt is rendered from: a novel, a scene or
 * a text standing in for one, and the passage or instruction. Each public method looks its rows up
 * by id and throws when they are missing or may not be sent. Rewrites go further: the stored text
 * is kept beside the readable one, so that a passage hidden since the request was made is refused.
 * Nothing is cached, so a request that has waited is judged by the rows as they are now.
 */
import { and, desc, eq, ne } from 'drizzle-orm';
import { docToPlainText, type EditorDocument, richTextToPlainText } from '#shared/documents/index';
import { isEntryKeptFromAi, isFieldKeptFromAi, proseForAi, richTextForAi } from '#shared/kept-from-ai';
import type { TemplateRecord } from '#shared/prompts/language/index';
import type {
  DialogueLineRequest,
  ProseGenerationRequest,
  SceneSummaryRequest,
  TextEnhancementRequest,
} from '#shared/records/ai-requests';
import type { Database } from '../storage/database';
import { loreEntriesTable, notesTable, novelsTable } from '../storage/schema';
import { readVisibleScenes } from '../story/structure';
import { splitSceneAtBeat } from './beat-context';
import type { StandaloneText } from './views/story';

/** The subject of one request. The story around it is read when the prompt is rendered. */
export interface PromptContext {
  novelId: string;
  /** A scene of the novel, or a note or lore text that takes its place. */
  scene: { id: string } | StandaloneText;
  /** The writer's instruction, or the text to rewrite. */
  message: string;
  textBefore: string;
  /** `textBefore` without the instructions of beats, as the scene's own text has it. */
  proseBefore?: string;
  /**
   * Says that nothing is written before the cursor or beat. It is also true for summaries and
   * rewrites, which have no such place.
   */
  isStartOfText: boolean;
  summaryUpdate?: TemplateRecord;
  textEnhancement?: TemplateRecord;
  dialogueLine?: TemplateRecord;
}

/** A text that a model may rewrite, as it is stored. */
type RewritableText = Pick<PromptContext, 'novelId' | 'scene'> & { text: unknown };
type FieldRewrite = Extract<TextEnhancementRequest, { targetType: 'loreEntry' }>;

const emptyContext = { message: '', textBefore: '', isStartOfText: true };

/** Reads the subject of a request from the database. */
export class ContextDataLoader {
  constructor(private readonly db: Database) {}

  fetchContext({ sceneId, beatNodeId }: ProseGenerationRequest): PromptContext {
    const { novelId, content } = this.findScene(sceneId);
    const atBeat = splitSceneAtBeat(content, beatNodeId);
    // The spread adds the message and both texts before the beat. The start is judged with beat
    // instructions included, so a place after an earlier beat with an instruction is not the
    // start.
    return { novelId, scene: { id: sceneId }, ...atBeat, isStartOfText: atBeat.textBefore === '' };
  }

  fetchSceneSummaryContext(request: SceneSummaryRequest): PromptContext {
    const { sceneId, mode = 'regenerate', jobId = null, undoGroupId = null } = request;
    const { novelId, content } = this.findScene(sceneId);
    // Paragraphs of the new text are kept only if they occur in this prose. Of “Told.” and
    // “Hidden.”, with the second in a hidden section, “Told.” remains.
    const sceneProseContext = proseForAi(content);
    // The writer may have hidden a part of the new text, also while the request has waited.
    const appliedProse = (request.appliedProse ?? '')
      .split(/\n{2,}/)
      .filter((paragraph) => sceneProseContext.includes(paragraph))
      .join('\n\n');
    const texts = { existingSummary: request.existingSummary ?? '', appliedProse, sceneProseContext };
    return {
      ...emptyContext,
      novelId,
      scene: { id: sceneId },
      summaryUpdate: { mode, ...texts, jobId, undoGroupId },
    };
  }

  /** Some details of lore entries are only for prompts that are marked NSFW. */
  fetchTextEnhancementContext(request: TextEnhancementRequest, isNsfw = false): PromptContext {
    const { sourceText, sourceMarkdown = '', instruction, scope = 'selection' } = request;
    const { segmentIndex = null, segmentCount = null } = request;
    const requestFields = {
      sourceText,
      sourceMarkdown,
      instruction: instruction ?? '',
      scope,
      segmentIndex,
      segmentCount,
    };
    // `text` is the unfiltered stored document, needed for the check below. It is split off so
    // that it does not travel into the prompt context with the rest.
    const { about, text, ...place } = this.findText(request, isNsfw);
    refuseHidden(sourceText, text);
    return {
      ...emptyContext,
      ...place,
      message: sourceText,
      textEnhancement: { ...requestFields, ...about },
    };
  }

  fetchDialogueLineContext(request: DialogueLineRequest): PromptContext {
    const { sceneId, loreEntryId, textBeforeCursor, textAfterCursor } = request;
    const { novelId } = this.findScene(sceneId);
    const character = this.findEntry(loreEntryId);
    if (character.type !== 'character') {
      throw new Error('Dialogue lines can only be generated for character lore entries.');
    }
    const name = character.name?.trim() ?? '';
    // The writer may let a hidden character speak. Its description stays hidden.
    const description = isEntryKeptFromAi(character)
      ? ''
      : richTextToPlainText(richTextForAi(character.description)).trim();
    // An empty description falls back to the name, and an empty name to “Unnamed character”, but
    // in `characterName` only.
    return {
      novelId,
      scene: { id: sceneId },
      message: '',
      textBefore: textBeforeCursor,
      isStartOfText: !textBeforeCursor.trim(),
      dialogueLine: {
        characterId: character.id,
        characterName: name || 'Unnamed character',
        characterDescription: description || name,
        textBeforeCursor,
        textAfterCursor,
      },
    };
  }

  private findText(
    request: TextEnhancementRequest,
    isNsfw: boolean,
  ): RewritableText & { about?: TemplateRecord } {
    switch (request.targetType) {
      case 'scene': {
        const { novelId, content } = this.findScene(request.sceneId);
        return { novelId, scene: { id: request.sceneId }, text: content };
      }
      case 'note':
        return this.findNote(request.noteId);
      case 'loreEntry':
        return this.findField(request, isNsfw);
    }
  }

  private findScene(id: string): { novelId: string; content: EditorDocument | null } {
    const [found] = readVisibleScenes(this.db, [id]);
    if (!found) throw new Error(`Scene with ID ${id} not found.`);
    return { novelId: found.act.novelId, content: found.scene.content };
  }

  private findNote(id: string): RewritableText {
    const note = this.db
      .select()
      .from(notesTable)
      .where(and(eq(notesTable.id, id), eq(notesTable.state, 'active')))
      .get();
    // A note outside a novel has no story to be rendered in, so it counts as missing.
    if (!note?.novelId) throw new Error(`Note with ID ${id} not found.`);
    const prose = docToPlainText(note.content, { excludeAiHiddenSections: true });
    return { novelId: note.novelId, scene: { id, subtitle: note.name, prose }, text: note.content };
  }

  private findField(request: FieldRewrite, isNsfw: boolean): RewritableText & { about: TemplateRecord } {
    const { loreEntryId, fieldId, fieldKind } = request;
    const entry = this.findEntry(loreEntryId);
    if (isEntryKeptFromAi(entry)) throw entryKeptFromAi();
    // An entry without a novel of its own borrows one from its series. If the series has none, the
    // entry is reported as not found.
    const novelId = entry.novelId ?? this.findNovelOfSeries(entry.seriesId, request.novelId);
    if (!novelId) throw entryNotFound(loreEntryId);
    // Without a matching field id, as for a description, this is undefined and the check of the
    // detail does not apply.
    const detail = entry.loreEntriesToLoreFields.find((value) => value.loreFieldId === fieldId);
    // Asking again as if the prompt were NSFW tells the two refusals apart: a detail that is still
    // kept is closed to NSFW prompts too, otherwise such a prompt would have been let in.
    if (detail && isFieldKeptFromAi(detail.loreField, isNsfw))
      throw isFieldKeptFromAi(detail.loreField, true)
        ? passageKeptFromAi()
        : new Error('Only NSFW prompts may read this detail.');
    const content = detail?.content;
    // A detail of another kind than text has no `textarea` and gives null as its text.
    const [ownLabel, text] =
      fieldKind === 'description'
        ? ['Description', entry.description]
        : [detail?.loreField.name, content && 'textarea' in content ? content.textarea.contents : null];
    const name = entry.name?.trim();
    // A label in the request wins over the stored one. Ann and Backstory give the subtitle “Ann >
    // Backstory”; with one of them blank the other stands alone, without the sign.
    const label = request.fieldLabel?.trim() || ownLabel;
    return {
      novelId,
      text,
      scene: {
        id: entry.id,
        subtitle: [name, label].filter(Boolean).join(' > ') || null,
        prose: richTextToPlainText(richTextForAi(text)),
      },
      about: {
        targetType: 'loreEntry',
        targetLabel: name || label || 'Lore entry',
        fieldLabel: label || null,
        fieldKind,
      },
    };
  }

  /** The open novel, if it belongs to the series. Otherwise the one that was changed last. */
  private findNovelOfSeries(seriesId: string | null, openNovelId?: string | null): string | undefined {
    if (!seriesId) return;
    const novels = this.db
      .select({ id: novelsTable.id })
      .from(novelsTable)
      .where(and(eq(novelsTable.seriesId, seriesId), eq(novelsTable.state, 'active')))
      .orderBy(desc(novelsTable.updatedAt))
      .all();
    // The rows come newest first, so the fallback is the first. Looking for the open novel among
    // them also rules out one that is not in the series.
    return (novels.find(({ id }) => id === openNovelId) ?? novels[0])?.id;
  }

  private findEntry(id: string) {
    const entry = this.db.query.loreEntriesTable
      .findFirst({
        where: and(eq(loreEntriesTable.id, id), ne(loreEntriesTable.state, 'deleted')),
        with: { loreEntriesToLoreFields: { with: { loreField: true } } },
      })
      .sync();
    if (!entry) throw entryNotFound(id);
    if (entry.state === 'archived') throw entryKeptFromAi();
    return entry;
  }
}

/** Throws if the writer has hidden a part of the passage while the request was waiting. */
function refuseHidden(passage: string, text: unknown): void {
  // Compares paragraph by paragraph, since a passage may reach from readable into hidden text. A
  // part is refused if the whole text has it and the readable text lacks it: a passage of “Told.”
  // and “Hidden.” fails at its second part.
  const whole = docToPlainText(text);
  const readable = docToPlainText(text, { excludeAiHiddenSections: true });
  const isHidden = (part: string) => whole.includes(part) && !readable.includes(part);
  if (passage.split(/\n{2,}/).some(isHidden)) throw passageKeptFromAi();
}

const passageKeptFromAi = () => new Error('This passage is kept from the AI now.');
const entryKeptFromAi = () => new Error('This entry is kept from the AI: it is hidden or archived.');

const entryNotFound = (id: string) => new Error(`Lore entry with ID ${id} not found.`);
