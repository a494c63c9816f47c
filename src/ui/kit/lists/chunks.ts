interface Chunk<Item> {
  /** The React key. It stays the same when items of other chunks are added or deleted. */
  key: string;
  items: Item[];
}

/** Whether an item is the last of its chunk. Only its id decides that, so that adding an item moves few others. */
const closes = (id: string) => [...id].reduce((sum, character) => sum + character.charCodeAt(0), 0) % 8 === 0;

/**
 * Splits a long list into chunks of about eight items. With an element around each chunk, the browser can skip the chunk
 * as a whole. Skipping hundreds of items one by one would slow down typing.
 */
export function chunksOf<Item>(list: readonly Item[], idOf: (item: Item) => string): Chunk<Item>[] {
  const chunks: Chunk<Item>[] = [{ key: 'start', items: [] }];
  for (const item of list) {
    const last = chunks.at(-1)!;
    const before = last.items.at(-1);
    const id = before && idOf(before);
    if (id && closes(id)) chunks.push({ key: id, items: [item] });
    else last.items.push(item);
  }
  return chunks;
}
