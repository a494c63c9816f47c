/*
 * Builds an export of a novel in three steps. One query lists the visible scenes in story order
 * with their act and chapter; a walk over that list emits headings, dividers and prose as
 * format-neutral blocks; and the writer for the requested format turns the blocks into the file's
 * content. Headings arise from comparing each scene with the one before it, so the list must be in
 * order. The title with its timestamp is made once and serves both the document and the file name.
 */
import { and, eq, inArray } from 'drizzle-orm';
import { childNodes, type DocumentNode, docToPlainText, withWrittenDividers } from '#shared/documents/index';
import { normalizeLineBreaks } from '#shared/documents/plain-text';
import { type ExportFormat, exportFormats } from '#shared/records/export';
import type { StructureMode } from '#shared/records/novels';
import type { NovelFormatSettings } from '#shared/records/preferences';
import { positionToNumber } from '#shared/scene-labels';
import type { Database } from '../../storage/database';
import { actsTable, chaptersTable, novelsTable, scenesTable } from '../../storage/schema';
import { inSlices } from '../../storage/slices';
import type { NovelPreferencesModel } from '../preferences';
import { storyOrder, visibleScene } from '../structure';
import type { ExportBlock, ExportOptions } from './blocks';
import { renderDocx } from './docx';
import { renderHtml, renderMarkdown } from './text-formats';

export interface PreparedExport {
  content: string | Buffer;
  suggestedFileName: string;
  format: ExportFormat;
}

interface Heading {
  position: number;
  title: string | null;
  numerate: boolean | null;
}

/**
 * Holds what headings need but no text, so that the whole list can be in memory at once.
 */
interface SceneInOrder {
  id: string;
  position: number;
  subtitle: string | null;
  act: Heading & { id: string };
  chapter: Heading & { id: string };
}

/** The words for headings that the program adds. Languages without an entry below use these too. */
const english = { act: 'Act', chapter: 'Chapter', scene: 'Scene' };
/**
 * Keyed by the language code without its region.
 */
const wordsOfLanguages: Record<string, typeof english> = {
  de: { act: 'Akt', chapter: 'Kapitel', scene: 'Szene' },
  es: { act: 'Acto', chapter: 'Capítulo', scene: 'Escena' },
  fr: { act: 'Acte', chapter: 'Chapitre', scene: 'Scène' },
  it: { act: 'Atto', chapter: 'Capitolo', scene: 'Scena' },
  nl: { act: 'Akte', chapter: 'Hoofdstuk', scene: 'Scène' },
  pl: { act: 'Akt', chapter: 'Rozdział', scene: 'Scena' },
  pt: { act: 'Ato', chapter: 'Capítulo', scene: 'Cena' },
  uk: { act: 'Акт', chapter: 'Розділ', scene: 'Сцена' },
};

/**
 * The type demands a writer for each format. Some return a string at once and others a promise, so
 * the caller awaits the result.
 */
const writers: Record<
  ExportFormat,
  (blocks: ExportBlock[], settings: NovelFormatSettings | null) => string | Promise<Buffer>
> = { docx: renderDocx, markdown: renderMarkdown, html: renderHtml };

/** Exports a novel, or some of its scenes, to a file. */
export class NovelExportService {
  constructor(
    private readonly db: Database,
    private readonly preferences: Pick<NovelPreferencesModel, 'getForNovel'>,
  ) {}

  async prepareExport(options: ExportOptions): Promise<PreparedExport> {
    const novel = this.db.select().from(novelsTable).where(eq(novelsTable.id, options.novelId)).get();
    if (!novel) throw new Error('Novel not found.');
    const scenes = this.scenesInOrder(options);
    if (!scenes.length) throw new Error('Select at least one scene to export.');

    // "pt-BR" becomes "pt" and finds the Portuguese words.
    const words = wordsOfLanguages[novel.language.split('-')[0]!] ?? english;
    const heading = `${novel.title} - ${formatExportTimestamp(new Date())}`;
    const blocks: ExportBlock[] = [{ kind: 'title', text: heading }];
    // Only the English words come with "by"; other languages show the name alone.
    if (novel.author)
      blocks.push({ kind: 'author', text: words === english ? `by ${novel.author}` : novel.author });
    let before: SceneInOrder | undefined;
    await inSlices(scenes, (scene) => {
      // The opening blocks are added even without prose, which makes such an export an outline.
      blocks.push(...openingBlocks(scene, before, words, novel.structureMode, options));
      if (options.includeProse) blocks.push(...this.prose(scene.id, options));
      // Must come last, since the next scene's headings depend on it.
      before = scene;
    });

    const { format } = options;
    const settings = this.preferences.getForNovel(novel.id)?.formatSettings ?? null;
    return {
      content: await writers[format](blocks, settings as NovelFormatSettings | null),
      suggestedFileName: `${buildFileName(heading)}.${exportFormats[format].extensions[0]}`,
      format,
    };
  }

  /**
   * An empty list of ids means the same as none: the whole novel. Chosen scenes must still be
   * visible and belong to the novel, so an id of a hidden scene is silently left out.
   */
  private scenesInOrder({ novelId, sceneIds }: ExportOptions): SceneInOrder[] {
    const heading = (table: typeof actsTable | typeof chaptersTable) => ({
      id: table.id,
      position: table.position,
      title: table.title,
      numerate: table.numerate,
    });
    return this.db
      .select({
        id: scenesTable.id,
        position: scenesTable.position,
        subtitle: scenesTable.subtitle,
        act: heading(actsTable),
        chapter: heading(chaptersTable),
      })
      .from(scenesTable)
      .innerJoin(chaptersTable, eq(scenesTable.chapterId, chaptersTable.id))
      .innerJoin(actsTable, eq(chaptersTable.actId, actsTable.id))
      .where(
        and(
          eq(actsTable.novelId, novelId),
          visibleScene,
          sceneIds?.length ? inArray(scenesTable.id, sceneIds) : undefined,
        ),
      )
      .orderBy(...storyOrder)
      .all();
  }

  /** Reads one scene at a time, so that a long novel does not fill the memory with documents. */
  private prose(sceneId: string, { includedSectionColors }: ExportOptions): ExportBlock[] {
    const scene = this.db
      .select({ content: scenesTable.content })
      .from(scenesTable)
      .where(eq(scenesTable.id, sceneId))
      .get();
    // Dividers that the author wrote travel through the plain text as DIVIDER and are recognized
    // again below, once each paragraph stands alone.
    const text = withWrittenDividers(scene?.content, DIVIDER);
    const options = { excludeNodeTypes: ['beat'], includedSectionColors };
    // Blank lines separate paragraphs, while a single newline stays inside one as a line break:
    // "First\nline" is one block. Paragraphs of nothing but spaces are dropped.
    return normalizeLineBreaks(docToPlainText(text && withoutLastBreaks(text), options))
      .split(/\n{2,}/)
      .map((paragraph) => paragraph.trim())
      .filter(Boolean)
      .map((text) => (text === DIVIDER ? { kind: 'divider', text: '' } : { kind: 'prose', text }));
  }
}

/** A character that no text can contain. */
const DIVIDER = '\0';

/** Removes line breaks at the end of paragraphs, because they would join these with the next ones. */
function withoutLastBreaks(node: DocumentNode): DocumentNode {
  // Inner nodes are cleaned before outer ones. The result is a copy, and the given node stays as
  // it was.
  const content = childNodes(node).map(withoutLastBreaks);
  // A loop, because several breaks may stand at the end.
  while (content.at(-1)?.type === 'hardBreak') content.pop();
  return { ...node, content };
}

/**
 * The blocks before a scene's text: the headings of an act or chapter that begins here, a divider and the scene's
 * heading.
 */
function openingBlocks(
  scene: SceneInOrder,
  before: SceneInOrder | undefined,
  words: typeof english,
  mode: StructureMode,
  options: ExportOptions,
): ExportBlock[] {
  const blocks: ExportBlock[] = [];
  // For the first scene `before` is undefined, so its act and chapter always count as new. In an
  // export of chosen scenes, a heading therefore appears at the first chosen scene and not at the
  // first scene of the act.
  if (scene.act.id !== before?.act.id && options.includeActTitles && mode === 'acts_chapters_scenes') {
    blocks.push({ kind: 'act', text: formatHeading(words, 'act', scene.act) });
  }
  if (scene.chapter.id !== before?.chapter.id && mode !== 'scenes_only') {
    blocks.push({ kind: 'chapter', text: formatHeading(words, 'chapter', scene.chapter) });
  }
  // No divider before the first scene. At the start of a chapter the divider follows the heading.
  if (before && options.sceneDivider === 'asterisks') blocks.push({ kind: 'divider', text: '' });
  const heading = sceneHeading(words.scene, scene, options);
  if (heading) blocks.push({ kind: 'scene', text: heading });
  return blocks;
}

function formatHeading(
  words: typeof english,
  kind: 'act' | 'chapter',
  { position, title, numerate }: Heading,
): string {
  // Acts and chapters without a title are stored with an English one, which is translated here.
  const isUnnamed = words !== english && title === `Untitled ${english[kind]}`;
  // In German, "Untitled Act" at position 1 gives "Akt 1"; in an English novel the stored title
  // stays, as "Act 1: Untitled Act".
  const name = isUnnamed ? '' : (title?.trim() ?? '');
  // Only an explicit false turns the number off; null still numbers. Without a name the bare word
  // is left, so that a heading is never empty.
  if (numerate === false) return name || words[kind];
  return `${words[kind]} ${positionToNumber(position)}${name && `: ${name}`}`;
}

/**
 * With the `headings` divider each scene gets a number. Otherwise a subtitle stands alone if it is
 * wanted. Without either, a scene has no heading, unless prose is left out too: then the number is
 * all that shows the scene.
 */
function sceneHeading(word: string, scene: SceneInOrder, options: ExportOptions): string | undefined {
  const subtitle = scene.subtitle?.trim() ?? '';
  const numbered = `${word} ${positionToNumber(scene.position)}${subtitle && `: ${subtitle}`}`;
  if (options.sceneDivider === 'headings') return numbered;
  if (subtitle && options.includeSceneSubtitles) return subtitle;
  return options.includeProse ? undefined : numbered;
}

/** The local time, such as "2024-05-02 14:03:09". */
function formatExportTimestamp(time: Date): string {
  // toISOString prints UTC, so the time is shifted first. Two hours ahead of UTC the offset is
  // -120, and subtracting it adds 120 minutes.
  const local = new Date(time.getTime() - time.getTimezoneOffset() * 60_000);
  return local.toISOString().slice(0, 19).replace('T', ' ');
}

/**
 * The order of the steps matters. The colons of the time become hyphens before the other colons
 * are removed, and accents can be removed only while the text is decomposed; recomposing then
 * restores letters such as "й".
 */
export function buildFileName(heading: string): string {
  const name = heading
    .replace(/\d\d:\d\d:\d\d$/, (time) => time.replaceAll(':', '-'))
    .normalize('NFKD')
    // Accents are removed from Latin letters only. In other scripts, such marks make different letters.
    .replace(/(\p{Script=Latin})\p{Mn}+/gu, '$1')
    .normalize('NFC')
    // biome-ignore lint/suspicious/noControlCharactersInRegex: file systems refuse them
    .replace(/[\u0000-\u001f\u007f<>:"/\\|?*]/g, '')
    .replace(/\s+/g, ' ')
    // Files whose name begins with a dot are hidden.
    .replace(/^[ .]+/, '')
    .trim();
  // The time is split off so that shortening cuts only the title. At three bytes each, 75
  // characters take 225 bytes and the time 22, which leaves 8 of the 255 for the extension.
  const time = / - [\d -]+$/.exec(name)?.[0] ?? '';
  // Array.from splits by code points, so the cut cannot fall inside a surrogate pair.
  const title = Array.from(name.slice(0, name.length - time.length));
  return title.slice(0, longestTitle).join('').trim() + time;
}

/** File systems allow 255 bytes for a name, and a character may take three. */
const longestTitle = 75;
