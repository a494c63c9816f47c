/*
 * Tests the novel export from stored rows to finished files. Each test of the service starts from
 * a fresh database with one small novel, changes rows where it needs to, and exports through a
 * helper that fills in a default request. The Markdown tests check both the exact characters
 * written and what a Markdown renderer shows for them, while the Word tests read the main part out
 * of the archive. A last table of cases checks file names without a database.
 */
import { createElement } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import Markdown from 'react-markdown';
import remarkGfm from 'remark-gfm';
import { beforeEach, describe, expect, it } from 'vitest';
import type { DocumentNode } from '#shared/documents/index';
import { NovelExportRequest } from '#shared/records/export';
import { readEntry } from '../../../../test/support/archive';
import { createTestDatabase } from '../../../../test/support/database';
import type { Database } from '../../storage/database';
import { actsTable, chaptersTable, novelsTable, scenesTable } from '../../storage/schema';
import { buildFileName, NovelExportService } from './novel-export';

const text = (value: string) => ({ type: 'text', text: value });
const paragraph = (...content: DocumentNode[]) => ({ type: 'paragraph', content });
/**
 * A coloured section, which the export keeps or drops by its colour.
 */
const section = (color: string, value: string) => ({
  type: 'collapsible',
  attrs: { color },
  content: [paragraph(text(value))],
});

describe('exporting a novel', () => {
  let db: Database;
  // `wingdings` is not among the fonts of the export, so it must fall back to the first one.
  const formatSettings = { textSize: 'lg', textAlign: 'justify', fontFamily: 'wingdings' };

  beforeEach(() => {
    ({ db } = createTestDatabase());
    db.insert(novelsTable)
      .values({ id: 'n', title: 'Tides & <Salt>', author: 'Ada', tense: 'past', language: 'en' })
      .run();
    // The empty title makes the heading a bare "Act 1".
    db.insert(actsTable).values({ id: 'a', novelId: 'n', title: '', position: 1 }).run();
    // Covers a numbered chapter, one with numbering off, and a deleted one whose scene must not
    // appear in an export.
    db.insert(chaptersTable)
      .values([
        { id: 'c1', actId: 'a', title: 'Low Water', position: 1 },
        { id: 'c2', actId: 'a', title: 'The End', position: 2, numerate: false },
        { id: 'gone', actId: 'a', title: 'Gone', position: 3, state: 'deleted' },
      ])
      .run();
    const scene = (
      id: string,
      chapterId: string,
      position: number,
      content: DocumentNode[],
      subtitle?: string,
    ) => ({
      id,
      chapterId,
      position,
      subtitle,
      content: { type: 'doc' as const, content },
    });
    // The scenes hold the special cases: a break inside a paragraph, a written divider, a beat,
    // sections in two colours, and a break at the end of a paragraph.
    db.insert(scenesTable)
      .values([
        scene('s1', 'c1', 1, [
          paragraph(text('First'), { type: 'hardBreak' }, text('line')),
          { type: 'horizontalRule' },
          paragraph(text('Two')),
        ]),
        scene(
          's2',
          'c1',
          2,
          [{ type: 'beat', content: [text('a beat')] }, section('red', 'red note')],
          'Night',
        ),
        scene('s3', 'c2', 1, [paragraph(text('Last'), { type: 'hardBreak' }), section('blue', 'kept')]),
        scene('s4', 'gone', 1, [paragraph(text('hidden'))]),
      ])
      .run();
  });

  // Parses the request as a real caller would, so that the defaults of the schema apply. The
  // parsing happens before the promise exists, so an invalid request throws at once.
  const prepare = (request: Partial<NovelExportRequest>) =>
    new NovelExportService(db, {
      getForNovel: () => ({ novelId: 'n', rememberViewPosition: true, formatSettings }),
    }).prepareExport(NovelExportRequest.parse({ novelId: 'n', format: 'markdown', ...request }));

  it('writes headings, dividers and prose in the order of the story', async () => {
    const { content, suggestedFileName } = await prepare({
      sceneDivider: 'asterisks',
      includedSectionColors: ['blue'],
    });
    // The time of the export changes with each run and is replaced first. The first `***` is the
    // rule written in s1, the others stand between scenes. Of s2 only the subtitle is left,
    // because beats are excluded and red is not among the chosen colours. "Last" and "kept" are
    // separate paragraphs although a line break stood between them.
    expect(String(content).replace(/ - [\d: -]+$/m, ' - TIME')).toBe(
      [
        '# Tides & <Salt> - TIME',
        '_by Ada_',
        '\n## Act 1',
        '\n### Chapter 1: Low Water',
        '\nFirst  \nline',
        '\n***',
        '\nTwo',
        '\n***',
        '\n#### Night',
        '\n### The End',
        '\n***',
        '\nLast',
        '\nkept\n',
      ].join('\n'),
    );
    // The characters `<` and `>` are missing here, and hyphens replace the colons of the time.
    expect(suggestedFileName).toMatch(/^Tides & Salt - \d{4}-\d\d-\d\d \d\d-\d\d-\d\d\.md$/);
  });

  // Outside English the author stands without "by", and the stored title "Untitled Act" counts as
  // none, which leaves "Акт 1".
  it('writes headings in the language of the novel', async () => {
    db.update(novelsTable).set({ language: 'uk', title: 'Сіль', author: 'Ада' }).run();
    db.update(actsTable).set({ title: 'Untitled Act' }).run();
    const { content } = await prepare({
      sceneIds: ['s2', 's3'],
      sceneDivider: 'headings',
      includeProse: false,
    });
    const headings = ['_Ада_', '## Акт 1', '### Розділ 1: Low Water', '#### Сцена 2: Night'];
    // Splitting at any run of newlines ignores blank lines; the slice skips the title, which
    // contains the time.
    expect(String(content).split(/\n+/).slice(1, 5)).toEqual(headings);
  });

  // Only a dash at the start of a line would begin a list, so the one inside the sentence stays
  // bare, and HTML needs no sign at all.
  it('keeps the dashes of a dialogue in Markdown', async () => {
    const content = { type: 'doc' as const, content: [paragraph(text('- You came - early.'))] };
    // Without a condition this changes all scenes; the request then picks one of them.
    db.update(scenesTable).set({ content }).run();
    expect(String((await prepare({ sceneIds: ['s1'] })).content)).toContain('\n\\- You came - early.\n');
    expect(String((await prepare({ format: 'html' })).content)).toContain('<p>- You came - early.</p>');
  });

  // Each pair holds a typed line and the Markdown expected for it. A backslash is expected only
  // where the line would otherwise be read as markup.
  it.each([
    ['“F**k,” he said. “Oh, s**t.”', '“F\\*\\*k,” he said. “Oh, s\\*\\*t.”'],
    ['<Ann> 5 < 6 *and* 7', '\\<Ann> 5 < 6 *and* 7'],
    // Breaks between scenes. Markdown would take the first two for empty headings, and all text below the last for code.
    ['#', '\\#'],
    ['###', '\\###'],
    ['~~~', '\\~~~'],
    // Pandoc would lose the first sign of these, and make the paragraph above the first two a heading.
    ['~ ~ ~', '\\~ ~ ~'],
    [': Ann', '\\: Ann'],
    ['| Ann | 7 |', '\\| Ann | 7 |'],
    // Pandoc would show none of the first and the last, and number the others anew.
    ['[Ann]: Are you there?', '\\[Ann]: Are you there?'],
    ['II. Dusk', 'II\\. Dusk'],
    ['(1) Yes', '(1\\) Yes'],
    ['\\new', '\\\\new'],
    // Nothing here needs a sign.
    ['M. Dupont', 'M. Dupont'],
    ['[Ann] I will. 1.5 > 1 | AT&T; a_b', '[Ann] I will. 1.5 > 1 | AT&T; a_b'],
  ])('keeps the characters of %s in Markdown', async (line, written) => {
    const content = { type: 'doc' as const, content: [paragraph(text(line))] };
    db.update(scenesTable).set({ content }).run();
    // The newlines on both sides make sure that the whole line matches and not just a part of it.
    expect(String((await prepare({ sceneIds: ['s1'] })).content)).toContain(`\n${written}\n`);
  });

  // Goes the whole way round: the lines are exported, rendered with GitHub's extensions to
  // Markdown, and compared with plain paragraphs of the same text. Neighbouring lines matter too,
  // since a list or a link definition can swallow the next one.
  it('writes Markdown in which a reader shows each line as it was typed', async () => {
    const lines = [
      ...['[Ann]: Yes.', '[Bob]: “No” (softly)', '[Bob]: No. (softly)', '[^1]: Yes, I will.'],
      ...['1914. War.', '1918. Peace.', '3)', '1.\tOne', '```', '>_<', '<!-- Ann -->', '&lt;', '¯\\_(ツ)_/¯'],
    ];
    // These are risky as the second line of a paragraph: `---` or `=` below text would make it a
    // heading. They are typed with spaces around the break, which the expected page no longer has.
    const lastLines = ['---', '=', ':-|', '- Yes'];
    const content = {
      type: 'doc' as const,
      content: [
        ...lines.map((line) => paragraph(text(line))),
        ...lastLines.map((line) => paragraph(text('Dusk. '), { type: 'hardBreak' }, text(` ${line}`))),
      ],
    };
    db.update(scenesTable).set({ content }).run();
    const children = String((await prepare({ sceneIds: ['s1'] })).content);
    const page = renderToStaticMarkup(createElement(Markdown, { remarkPlugins: [remarkGfm], children }));
    const shown = [...lines, ...lastLines.map((line) => `Dusk.\n${line}`)];
    // The prose begins after the chapter heading. Splitting before each tag at the start of a line
    // gives one piece for each paragraph.
    expect(page.split('</h3>\n')[1]!.split(/\n(?=<)/)).toEqual(
      shown.map((line) => renderToStaticMarkup(createElement('p', null, line)).replace('\n', '<br/>\n')),
    );
  });

  // The scene is alone in the file but keeps its stored position, hence "Scene 2". Its red section
  // appears because this request names no colours.
  it('keeps the numbers of scenes that are exported alone, and escapes HTML', async () => {
    const { content } = await prepare({
      format: 'html',
      sceneIds: ['s2'],
      sceneDivider: 'headings',
      includeActTitles: false,
    });
    expect(String(content)).toContain('<h1>Tides &amp; &lt;Salt&gt; - ');
    expect(String(content)).toContain('<h4>Scene 2: Night</h4>\n<p>red note</p>');
    expect(String(content)).not.toContain('<h2>');
  });

  it('writes a Word document with the format settings of the novel', async () => {
    const { content } = await prepare({ format: 'docx' });
    const xml = readEntry(content as Buffer, 'word/document.xml');
    expect(xml).toContain('Tides &amp; &lt;Salt&gt; - ');
    // Shows three settings at work: `justify` becomes `both`, `lg` becomes 28 half-points, and the
    // hard break starts a second run with a break element.
    expect(xml).toMatch(
      /<w:jc w:val="both"\/>.{0,200}<w:sz w:val="28"\/>.{0,60}First<\/w:t><\/w:r><w:r>.{0,200}<w:br\/><w:t xml:space="preserve">line/,
    );
    expect(xml).toContain('w:ascii="Roboto Serif"');
  });

  // A vertical tab is such a break. It must become a line break in titles and prose alike.
  it('keeps words apart that a word processor has put on two lines', async () => {
    const content = { type: 'doc' as const, content: [paragraph(text('It rained.\vDawn came.'))] };
    db.update(scenesTable).set({ content }).run();
    db.update(chaptersTable).set({ title: 'Low\vWater' }).run();
    const file = (await prepare({ sceneIds: ['s1'], format: 'docx' })).content;
    const lines = readEntry(file as Buffer, 'word/document.xml').split('<w:br/>');
    // The file is cut at its breaks and stripped of tags, so the end of the chapter heading and
    // the start of the prose stand together in "WaterIt rained."
    expect(lines.map((line) => line.replace(/<[^>]+>/g, ''))).toEqual([
      expect.stringMatching(/Chapter 1: Low$/),
      'WaterIt rained.',
      'Dawn came.',
    ]);
    const page = await prepare({ sceneIds: ['s1'], format: 'html' });
    expect(page.content).toContain('<p>It rained.<br />Dawn came.</p>');
  });

  it('refuses a missing novel, an empty selection and an unknown format', async () => {
    // This one throws directly while the request is parsed; the next two reject, because they fail
    // inside the async method.
    expect(() => prepare({ format: 'pdf' as 'docx' })).toThrow('Invalid option');
    await expect(prepare({ novelId: 'x' })).rejects.toThrow('Novel not found.');
    // s4 exists, but its chapter is deleted, so the selection turns out empty.
    await expect(prepare({ sceneIds: ['s4'] })).rejects.toThrow('Select at least one scene to export.');
  });
});

// Accents go from Latin letters only, while "й" and "ї" survive. An ellipsis at the start
// decomposes into three dots, which are removed. A long title is cut to 75 characters and keeps
// its time.
it.each([
  ['Café: Noir - 2024-05-02 14:03:09', 'Cafe Noir - 2024-05-02 14-03-09'],
  ['Мій/їжак? - 2024-05-02 14:03:09', 'Мійїжак - 2024-05-02 14-03-09'],
  ['…і сонце - 2024-05-02 14:03:09', 'і сонце - 2024-05-02 14-03-09'],
  [`${'Ї'.repeat(200)} - 2024-05-02 14:03:09`, `${'Ї'.repeat(75)} - 2024-05-02 14-03-09`],
])('names the file of %s', (heading, name) => {
  expect(buildFileName(heading)).toBe(name);
});
