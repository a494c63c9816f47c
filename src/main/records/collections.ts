export function groupBy<Item>(items: Item[], keyOf: (item: Item) => string): Map<string, Item[]> {
  const groups = new Map<string, Item[]>();
  for (const item of items) {
    const group = groups.get(keyOf(item));
    if (group) group.push(item);
    else groups.set(keyOf(item), [item]);
  }
  return groups;
}

/** Moves the wanted ids to the front, in their order. Unknown ones are ignored. */
export function moveToFront(ids: string[], frontIds: string[]): string[] {
  return [...new Set([...frontIds.filter((id) => ids.includes(id)), ...ids])];
}
