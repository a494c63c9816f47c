import { Fragment, type Node, Slice } from '@tiptap/pm/model';
import { ReplaceStep, Transform } from '@tiptap/pm/transform';
import { changesBetween } from '../sequence-diff';
import { wordsIn } from './text-tokens';

/*
 * Lines and words that another version of a text has elsewhere. A line is a paragraph, a heading or a divider. Its id tells that both
 * texts have it, wherever it stands. Words move from one line to another when others move a sentence, or split or join lines.
 */

export interface Line {
  block: Node;
  id: string | null;
  /** The blocks around it and the line itself, with their types: a heading in place of a paragraph moves too. */
  path: string;
  from: number;
}

export const isLine = (block: Node): boolean => block.isTextblock || block.isLeaf;

export function linesIn(blocks: Fragment, around = '', start = 0): Line[] {
  const lines: Line[] = [];
  blocks.forEach((block, offset) => {
    const { type, attrs, isLeaf, content } = block;
    const from = start + offset;
    // A divider is never the same line as a paragraph.
    const id = isLeaf && attrs.id ? `divider ${attrs.id}` : attrs.id;
    const path = `${around} ${id} ${type.name}`;
    if (isLine(block)) lines.push({ block, id, path, from });
    else lines.push(...linesIn(content, path, from + 1));
  });
  return lines;
}

/** A word, a sign or a space. */
export interface Word {
  /** Its letters and its format. */
  key: string;
  line: Line;
  from: number;
  to: number;
}

export function wordsOf(line: Line): Word[] {
  const words: Word[] = [];
  let to = line.from + 1;
  line.block.forEach(({ text = '\n', marks }) => {
    const format = marks.length ? JSON.stringify(marks) : '';
    for (const word of wordsIn(text)) {
      const from = to;
      to += word.text.length;
      words.push({ key: format + word.text, line, from, to });
    }
  });
  return words;
}

/** A part of a text that stands elsewhere in the other one, where it has the same key. */
export interface Part {
  key: string;
  from: number;
  to: number;
  /** The line, if it moves as a whole. */
  line?: Node;
  /** The empty paragraph that stands in its place meanwhile, because a list item or a quote cannot be empty. */
  gap?: Node;
}

export interface Moves {
  /** The moved parts of both texts, in their order there. */
  parts: [Part[], Part[]];
  /** The other text without them. */
  rest: Node;
}

/** Removes parts of a text, from the first to the last. */
export function takeOut(tr: Transform, parts: Part[]): Node {
  const { size } = tr.doc.content;
  for (const { from, to, gap } of parts) {
    const moved = tr.doc.content.size - size;
    tr.step(new ReplaceStep(from + moved, to + moved, new Slice(Fragment.from(gap), 0, 0)));
  }
  return tr.doc;
}

/** Finds the lines that stand in another order or in other blocks in the other text. */
export function findMovedLines(before: Node, after: Node): Moves {
  const texts = [before, after].map(({ content }) => linesIn(content)) as [Line[], Line[]];
  const ids = texts.map((lines) => new Set(lines.map(({ id }) => id)));
  const [lines, newLines] = texts.map((all) =>
    all.filter(({ id }) => id && ids.every((each) => each.has(id))),
  ) as [Line[], Line[]];
  const pathOf = ({ path }: Line) => path;
  const changes = changesBetween(lines.map(pathOf), newLines.map(pathOf));
  const moved = new Set(changes.flatMap(({ from, to }) => lines.slice(from, to).map(({ id }) => id)));
  const gap = after.type.schema.node('paragraph');
  const parts = texts.map((all) =>
    all
      .filter(({ id }) => moved.has(id))
      .map(({ id, block, from }) => ({ key: id, from, to: from + block.nodeSize, line: block, gap })),
  ) as [Part[], Part[]];
  // Thousands of steps would take long, so all moved lines are removed at once.
  const movedLines = new Set(parts[1].map(({ line }) => line));
  const withoutMoved = (block: Node): Node => {
    if (movedLines.has(block)) return gap;
    return isLine(block) ? block : block.copy(Fragment.from(block.children.map(withoutMoved)));
  };
  return { parts, rest: withoutMoved(after) };
}

/** Finds the words that stand in another line in the other text. */
export function findMovedWords(before: Node, after: Node): Moves {
  const texts = [before, after].map(({ content }) => linesIn(content));
  const versions = texts.map((lines) => new Map(lines.map(({ id, block }) => [id, block.textContent])));
  const [words, newWords] = texts.map((lines, index) =>
    lines.filter(({ id, block }) => versions[1 - index]!.get(id) !== block.textContent).flatMap(wordsOf),
  ) as [Word[], Word[]];
  const newPlaces = singlePlaces(newWords);
  const parts: Moves['parts'] = [[], []];
  const found = new Set<Word>();
  for (const [group, at] of singlePlaces(words)) {
    const newAt = newPlaces.get(group);
    if (newAt === undefined) continue;
    const [{ line }, { line: newLine }] = [words[at]!, newWords[newAt]!];
    const isSame = (offset: number) => {
      const [word, newWord] = [words[at + offset], newWords[newAt + offset]];
      const isInLines = word?.line === line && newWord?.line === newLine;
      return isInLines && word.key === newWord.key && !found.has(word) && !found.has(newWord);
    };
    let [start, end] = [0, 0];
    while (isSame(end)) end++;
    if (!end) continue;
    while (isSame(start - 1)) start--;
    const runs = [words.slice(at + start, at + end), newWords.slice(newAt + start, newAt + end)];
    for (const word of runs.flat()) found.add(word);
    const size = words[at + end - 1]!.to - words[at + start]!.from;
    // A few words can be the same by chance, unless they are all of a line.
    const isMoved = size >= 12 || [line, newLine].some(({ block }) => block.content.size === size);
    if (line.id === newLine.id || !isMoved) continue;
    for (const [index, [first]] of runs.entries())
      parts[index]!.push({ key: String(at + start), from: first!.from, to: first!.from + size });
  }
  for (const all of parts) all.sort((one, other) => one.from - other.from);
  return { parts, rest: takeOut(new Transform(after), parts[1]) };
}

/** The groups of four words that stand only once in the text, with their places. */
function singlePlaces(words: Word[]): Map<string, number> {
  const places = new Map<string, number>();
  const repeated = new Set<string>();
  for (const [at, { line }] of words.entries()) {
    if (words[at + 3]?.line !== line) continue;
    const group = words
      .slice(at, at + 4)
      .map(({ key }) => key)
      .join('');
    if (places.has(group)) repeated.add(group);
    places.set(group, at);
  }
  for (const group of repeated) places.delete(group);
  return places;
}
