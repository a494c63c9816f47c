/*
 * Turns the list of export blocks into a Word document. The novel's settings are first resolved to
 * measures, then each block becomes one WordprocessingML paragraph: prose follows the settings,
 * the other kinds follow a fixed table of looks and take only font and base size from the
 * settings. The paragraphs and a closing page setup form the main part, which is zipped with the
 * two small parts that Word needs to find it.
 */
import { normalizeLineBreaks } from '#shared/documents/plain-text';
import type { NovelFormatSettings } from '#shared/records/preferences';
import { inSlices } from '../../storage/slices';
import type { ExportBlock } from './blocks';
import { escapeHtml } from './text-formats';
import { zip } from './zip';

// Font sizes in half-points, line heights in 240ths of a line, all other measures in twentieths of a point.
const MEASURES = {
  fontFamily: {
    robotoSerif: 'Roboto Serif',
    bespokeSerif: 'Palatino',
    garamond: 'Garamond',
    inter: 'Inter',
  },
  textSize: { md: 26, xs: 22, sm: 24, lg: 28 },
  lineHeight: { normal: 384, tight: 348, relaxed: 420, loose: 456 },
  paragraphSpacing: { normal: 200, compact: 120, wide: 300 },
  textIndent: { level0: 0, level1: 360, level3: 540, level4: 720 },
  textAlign: { left: 'left', justify: 'both' },
  pageWidth: { comfortable: 1440, narrow: 1800, wide: 1080, full: 720 },
};
/**
 * 11906 twentieths of a point are 595.3 points, or 210 mm.
 */
const A4 = { width: 11906, height: 16838 };
const TOP_AND_BOTTOM_MARGIN = 1440;

type Typography = { [Setting in keyof typeof MEASURES]: number | string };

/** Converts the novel's format settings to measures. An invalid setting is replaced with its first value. */
function resolveTypography(settings: NovelFormatSettings | null): Typography {
  // The order of the entries in MEASURES matters, because the first of each is the default:
  // without settings, text is 26 half-points (13 points) large and the side margins are 1440 (one
  // inch).
  return Object.fromEntries(
    Object.entries(MEASURES).map(([setting, measures]) => {
      // A Map finds only the listed choices. On a plain object, a stored value such as
      // "constructor" would find an inherited property.
      const choices = new Map<unknown, number | string>(Object.entries(measures));
      const [fallback] = choices.values();
      return [setting, choices.get(settings?.[setting as keyof Typography]) ?? fallback];
    }),
  ) as Typography;
}

/**
 * `before` and `after` are distances in twentieths of a point; `larger` is added to the text size
 * of the settings, in half-points.
 */
interface Look {
  align: string;
  before?: number;
  after: number;
  larger?: number;
  style?: 'b' | 'i';
}

/**
 * The type demands an entry for each kind except prose, so a new kind of block does not compile
 * until it has a look.
 */
const LOOKS: Record<Exclude<ExportBlock['kind'], 'prose'>, Look> = {
  title: { align: 'center', after: 280, larger: 12, style: 'b' },
  author: { align: 'center', after: 360, style: 'i' },
  act: { align: 'left', before: 360, after: 180, larger: 6, style: 'b' },
  chapter: { align: 'left', before: 260, after: 140, larger: 4, style: 'b' },
  scene: { align: 'left', before: 180, after: 120, larger: 2, style: 'b' },
  divider: { align: 'center', before: 220, after: 220 },
};

function paragraph({ kind, text }: ExportBlock, typography: Typography): string {
  const look = kind === 'prose' ? undefined : LOOKS[kind];
  // Only prose gets a line height and a first-line indent. With the rule `auto`, a line height of
  // 384 means 384/240, or 1.6 lines.
  const spacing = look
    ? `<w:spacing${look.before ? ` w:before="${look.before}"` : ''} w:after="${look.after}"/>`
    : `<w:spacing w:after="${typography.paragraphSpacing}" w:line="${typography.lineHeight}" w:lineRule="auto"/>` +
      `<w:ind w:firstLine="${typography.textIndent}"/>`;
  const font = typography.fontFamily;
  // A title at text size `lg` gets 28 + 12 = 40 half-points, which is 20 points.
  const size = Number(typography.textSize) + (look?.larger ?? 0);
  const run =
    `<w:rPr><w:rFonts w:ascii="${font}" w:hAnsi="${font}" w:cs="${font}" w:eastAsia="${font}"/>` +
    `${look?.style ? `<w:${look.style}/>` : ''}<w:sz w:val="${size}"/><w:szCs w:val="${size}"/></w:rPr>`;
  // Line breaks must be normalized before escaping: escapeXml drops a vertical tab, and the words
  // on both sides of it would run together. A divider ignores its text and shows three asterisks.
  const lines = normalizeLineBreaks(kind === 'divider' ? '* * *' : text)
    .split('\n')
    .map(escapeXml);
  // Each line becomes a run of its own, and all but the first begin with a break, since Word does
  // not show a newline inside a text element as one. `preserve` keeps spaces at the ends of a
  // line.
  return (
    `<w:p><w:pPr>${spacing}<w:jc w:val="${look?.align ?? typography.textAlign}"/></w:pPr>` +
    `${lines
      .map(
        (line, index) => `<w:r>${run}${index ? '<w:br/>' : ''}<w:t xml:space="preserve">${line}</w:t></w:r>`,
      )
      .join('')}</w:p>`
  );
}

/** Removes control characters too, since XML cannot contain them and pasted text may. */
function escapeXml(text: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are the characters to drop
  return escapeHtml(text.replace(/[\u0000-\u0008\u000b-\u001f\ufffe\uffff]|\p{Surrogate}/gu, ''));
}

const XML = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n';
const PACKAGE = 'http://schemas.openxmlformats.org/package/2006';
const DOCUMENT = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/officeDocument';
const MAIN = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main';
const MAIN_TYPE = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml';

/**
 * Names the content type of each part: the relationships by their extension, the main document by
 * its path.
 */
const CONTENT_TYPES =
  `${XML}<Types xmlns="${PACKAGE}/content-types">` +
  '<Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>' +
  `<Override PartName="/word/document.xml" ContentType="${MAIN_TYPE}"/></Types>`;
const RELATIONSHIPS =
  `${XML}<Relationships xmlns="${PACKAGE}/relationships">` +
  `<Relationship Id="rId1" Type="${DOCUMENT}" Target="word/document.xml"/></Relationships>`;

export async function renderDocx(
  blocks: ExportBlock[],
  settings: NovelFormatSettings | null,
): Promise<Buffer> {
  const typography = resolveTypography(settings);
  // The document is collected as encoded pieces and joined once at the end.
  const pieces = [Buffer.from(`${XML}<w:document xmlns:w="${MAIN}"><w:body>`)];
  // Awaited, because the page setup below must come after all paragraphs: WordprocessingML wants
  // it as the last element of the body.
  await inSlices(blocks, (block) => pieces.push(Buffer.from(paragraph(block, typography))));
  // The page width setting is really a side margin, so a smaller number gives wider text: `full`
  // leaves 720, half an inch, on each side.
  const side = typography.pageWidth;
  pieces.push(
    Buffer.from(
      `<w:sectPr><w:pgSz w:w="${A4.width}" w:h="${A4.height}"/><w:pgMar w:top="${TOP_AND_BOTTOM_MARGIN}" w:right="${side}" w:bottom="${TOP_AND_BOTTOM_MARGIN}" ` +
        `w:left="${side}" w:header="708" w:footer="708" w:gutter="0"/></w:sectPr></w:body></w:document>`,
    ),
  );
  // The paths must match those in CONTENT_TYPES and RELATIONSHIPS, or Word cannot find the
  // document.
  return zip([
    { name: '[Content_Types].xml', content: Buffer.from(CONTENT_TYPES) },
    { name: '_rels/.rels', content: Buffer.from(RELATIONSHIPS) },
    { name: 'word/document.xml', content: Buffer.concat(pieces) },
  ]);
}
