/** Milliseconds that each of `runs` calls took, smallest first. The calls before them warm the code up. */
export async function measure(
  runs: number,
  call: () => unknown,
  warmUp = Math.min(runs, 10),
): Promise<number[]> {
  for (let i = 0; i < warmUp; i++) await call();
  const times: number[] = [];
  for (let i = 0; i < runs; i++) {
    const start = performance.now();
    await call();
    times.push(performance.now() - start);
  }
  return times.sort((a, b) => a - b);
}

/** The value below which `share` (0 to 1) of the values lie. */
export function percentile(values: readonly number[], share: number): number {
  const sorted = values.toSorted((a, b) => a - b);
  return sorted[Math.min(sorted.length - 1, Math.floor(sorted.length * share))]!;
}

export const median = (values: readonly number[]): number => percentile(values, 0.5);

/** Prints one line of the measurements and returns the ratio, for the test to hold against its limit. */
export function ratio(name: string, measured: number, reference: number, limit?: number): number {
  const value = measured / reference;
  const unit = limit === undefined ? "" : ` (at most ${limit})`;
  console.log(`${name}: ${measured.toFixed(3)} against ${reference.toFixed(3)} = ${value.toFixed(2)}${unit}`);
  return value;
}
