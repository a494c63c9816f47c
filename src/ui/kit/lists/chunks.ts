interface Stretch<Item> {
  /** Stays while things come and go around it. */
  key: string;
  items: Item[];
}

/** Its id alone says whether a thing closes a stretch, so that an added or deleted one moves few others. */
const closes = (id: string) => [...id].reduce((sum, sign) => sum + sign.charCodeAt(0), 0) % 8 === 0;

/**
 * Short runs of a long list, about eight things each; at least one, which may be empty. The browser looks into a run as
 * a whole or not at all: hundreds of things that it passes over one by one cost time at every key.
 */
export function stretchesOf<Item>(list: readonly Item[], idOf: (item: Item) => string): Stretch<Item>[] {
  const stretches: Stretch<Item>[] = [{ key: 'start', items: [] }];
  for (const item of list) {
    const last = stretches.at(-1)!;
    const before = last.items.at(-1);
    const id = before && idOf(before);
    if (id && closes(id)) stretches.push({ key: id, items: [item] });
    else last.items.push(item);
  }
  return stretches;
}
