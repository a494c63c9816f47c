/*
 * Builds documents and lore entries for tests of the editor. Small helpers turn strings into
 * nodes, and `sampleScene` and `sampleEntries` use them for a fixed story whose names match each
 * other. `manyEntries` and `longScene` produce any amount of material by arithmetic, without
 * chance, so that equal arguments give equal results. Entries from the first can be passed to the
 * second, which scatters their names through its text.
 */
import type { DocumentNode, EditorDocument } from '#shared/documents/index';
import type { LoreEntryOfMatch } from '../../src/ui/editor/LoreMatchPopover';

/**
 * A mark given as a string becomes one without attributes. Marks such as `highlight` that need
 * some are passed as objects.
 */
const text = (
  words: string,
  ...marks: (string | { type: string; attrs: Record<string, unknown> })[]
): DocumentNode => ({
  type: 'text',
  text: words,
  marks: marks.map((mark) => (typeof mark === 'string' ? { type: mark } : mark)),
});
const paragraph = (...content: (string | DocumentNode)[]): DocumentNode => ({
  type: 'paragraph',
  content: content.map((part) => (typeof part === 'string' ? text(part) : part)),
});
const highlight = (color: string) => ({ type: 'highlight', attrs: { color } });

/** A scene with every type of block and mark. */
export const sampleScene = (): EditorDocument => ({
  type: 'doc',
  content: [
    { type: 'heading', attrs: { level: 2 }, content: [text('The ferry')] },
    paragraph(
      'The last ferry left ',
      text('without', 'italic'),
      ' them. Mara Voss watched its lights shrink to a string of beads, then to one bead, then to nothing, and did not say what she thought of Ilya’s watch.',
    ),
    paragraph('“It keeps perfect time,” he said. “Just not ', text('ours', 'italic'), '.”'),
    {
      type: 'beat',
      content: [
        paragraph(
          'Mara finds the boathouse unlocked. Someone has been living there. Keep it tense, no dialogue.',
        ),
      ],
    },
    paragraph(
      'Behind them Greywater Keep stood ',
      text('dark against the hill', highlight('yellow')),
      ', every window but one. She counted ',
      text('again', 'bold'),
      '. ',
      text('Every window but two.', highlight('purple')),
    ),
    {
      type: 'collapsible',
      attrs: { title: 'Alternative opening', color: 'purple' },
      content: [
        paragraph('They had missed the ferry on purpose, though neither would have put it that way.'),
        paragraph('Ilya whistled. The gulls answered.'),
      ],
    },
    {
      type: 'blockquote',
      content: [paragraph('Cross no water after the bell, and thank no one who offers.')],
    },
    {
      type: 'bulletList',
      content: ['a wet match-book', 'two keys, one of them bent'].map((item) => ({
        type: 'listItem',
        content: [paragraph(item)],
      })),
    },
    { type: 'horizontalRule' },
    paragraph('Morning came in by the keyhole.'),
  ],
});

const entry = (
  id: string,
  type: string,
  name: string,
  aliases: string[],
  description: string,
): LoreEntryOfMatch => ({
  id,
  type,
  name,
  aliases,
  description,
  aiVisibility: 'visible',
  updatedAt: '2026-01-01T00:00:00.000Z',
  tags: ['act one', 'harbour'],
});

export const sampleEntries = () => [
  entry(
    'mara',
    'character',
    'Mara Voss',
    ['Mara'],
    'Pilot of the night ferry until the accident.\nTrusts maps, not people.',
  ),
  entry('ilya', 'character', 'Ilya', [], 'Repairs clocks that were never broken.'),
  entry('keep', 'location', 'Greywater Keep', ['the Keep'], 'A customs house that outlived its border.'),
];

const syllables = ['ka', 'lo', 'mir', 'den', 'tha', 'vor', 'el', 'ris', 'an', 'bre', 'gun', 'sol'];
const vocabulary =
  'the river ran under old stone and he said nothing while she counted lamps along a harbour wall that no map had drawn since winter'.split(
    ' ',
  );

/** Creates entries with different names. */
export const manyEntries = (count: number): LoreEntryOfMatch[] =>
  Array.from({ length: count }, (_, index) => {
    // Three syllables are chosen by remainders of 12. Index 13 gives 13, 1 and 91, so places 1, 1
    // and 7, and the name `Loloris13`. The syllables repeat after 144 entries, and the number at
    // the end keeps `Kakaka0` and `Kakaka144` apart.
    const name = [index, Math.floor(index / 12), index * 7].map((at) => syllables[at % 12]).join('');
    return entry(`entry-${index}`, 'character', `${name[0]!.toUpperCase()}${name.slice(1)}${index}`, [], '');
  });

/** Creates a scene with this number of words, and the name of an entry in every other sentence. */
export function longScene(words: number, entries: readonly LoreEntryOfMatch[] = []): EditorDocument {
  const paragraphs: DocumentNode[] = [];
  // Each round makes one paragraph of up to 60 words: 130 words give 60, 60 and 10. With 0 words
  // the document has no paragraphs.
  for (let at = 0; at < words; at += 60) {
    const sentence = Array.from({ length: Math.min(60, words - at) }, (_, word) => {
      // In a full paragraph these are the places 3, 28 and 53. Without entries the length is 0, so
      // all words come from the vocabulary. A name of several words counts as one.
      const isName = entries.length && word % 25 === 3;
      return isName
        ? entries[(at + word) % entries.length]!.name
        : vocabulary[(at + word * 7) % vocabulary.length];
    });
    // The id comes from the position of the first word, such as `paragraph-60`, and so is
    // different for each paragraph.
    paragraphs.push({ ...paragraph(`${sentence.join(' ')}.`), attrs: { id: `paragraph-${at}` } });
  }
  return { type: 'doc', content: paragraphs };
}
