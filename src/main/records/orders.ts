/** An order as undo keeps it. The stored places stand beside it where they do not simply count from 0. */
export interface StoredOrder {
  order: string[];
  positions?: number[];
}

export function readOrder(rows: readonly { id: string; position: number }[]): StoredOrder {
  const order = rows.map(({ id }) => id);
  const positions = rows.map(({ position }) => position);
  return positions.every((position, index) => position === index) ? { order } : { order, positions };
}

/** The ids with the places that they shall have. */
export function placesOf(order: readonly string[], positions: readonly number[] = []): [string, number][] {
  return order.map((id, index) => [id, positions.length === order.length ? positions[index]! : index]);
}
