/** One thing that a writer waits for, and what it may take. */
export interface Road {
  name: string;
  takes: number;
  /** The least that the same machine needs for it, measured in the same run. The limit is then a multiple of it. */
  floor?: number;
  limit: number;
  /** Milliseconds unless said otherwise. */
  unit?: string;
}

const isWithin = ({ takes, floor = 1, limit }: Road) => takes <= limit * floor;

/** Prints the roads as a table and answers those that break their limits. */
export function printRoads(roads: Road[]): Road[] {
  const rows = roads.map((road) => {
    const { name, takes, floor, limit, unit = 'ms' } = road;
    const amount = (value: number) =>
      `${value.toLocaleString('en', { maximumSignificantDigits: 3 })} ${unit}`;
    return [
      name,
      amount(takes),
      floor === undefined ? '' : amount(floor),
      floor === undefined ? '' : `${(takes / floor).toFixed(1)} ×`,
      floor === undefined ? `${limit} ${unit}` : `${limit} ×`,
      isWithin(road) ? '' : 'BROKEN',
    ];
  });
  const table = [['road', 'takes', 'floor', 'ratio', 'limit', ''], ...rows];
  const widths = table[0]!.map((_, column) => Math.max(...table.map((row) => row[column]!.length)));
  for (const [name, ...values] of table)
    console.log(
      name!.padEnd(widths[0]!),
      ...values.map((value, index) => value.padStart(widths[index + 1]!)),
    );
  return roads.filter((road) => !isWithin(road));
}
