/** The measured time of something for which the writer waits, and its limit. */
export interface Measurement {
  name: string;
  takes: number;
  /** The least time that this machine needs, measured in the same run. The limit is then a multiple of it. */
  floor?: number;
  limit: number;
  /** The unit; milliseconds by default. */
  unit?: string;
}

const isWithin = ({ takes, floor = 1, limit }: Measurement) => takes <= limit * floor;

/** Prints the measurements as a table. Returns those that exceed their limits. */
export function printMeasurements(measurements: Measurement[]): Measurement[] {
  const rows = measurements.map((measurement) => {
    const { name, takes, floor, limit, unit = 'ms' } = measurement;
    const amount = (value: number) =>
      `${value.toLocaleString('en', { maximumSignificantDigits: 3 })} ${unit}`;
    return [
      name,
      amount(takes),
      floor === undefined ? '' : amount(floor),
      floor === undefined ? '' : `${(takes / floor).toFixed(1)} ×`,
      floor === undefined ? `${limit} ${unit}` : `${limit} ×`,
      isWithin(measurement) ? '' : 'BROKEN',
    ];
  });
  const table = [['measurement', 'takes', 'floor', 'ratio', 'limit', ''], ...rows];
  const widths = table[0]!.map((_, column) => Math.max(...table.map((row) => row[column]!.length)));
  for (const [name, ...values] of table)
    console.log(
      name!.padEnd(widths[0]!),
      ...values.map((value, index) => value.padStart(widths[index + 1]!)),
    );
  return measurements.filter((measurement) => !isWithin(measurement));
}
