// Runs all benchmarks of this folder, or those named, and prints how each stands to its bar.
import { readdirSync } from 'node:fs';
import type { Measurement } from './measurement.ts';

const wanted = process.argv.slice(2);
const rows: Measurement[] = [];
for (const file of readdirSync(import.meta.dirname).sort()) {
  const name = file.replace(/\.ts$/, '');
  if (file.endsWith('.test.ts') || name === 'run' || (wanted.length > 0 && !wanted.includes(name))) continue;
  const { bench }: { bench?: () => Promise<Measurement[]> } = await import(`./${file}`);
  if (bench === undefined) continue;
  console.error(`${name} ...`);
  rows.push(...(await bench()));
}

const isWithin = ({ measured, reference, bar }: Measurement) => measured <= reference * bar;
const amount = (value: number, unit: string) => `${Number(value.toPrecision(3))} ${unit}`;
console.table(
  rows.map((row) => ({
    work: row.work,
    measured: amount(row.measured, row.unit),
    against: `${row.against}: ${amount(row.reference, row.unit)}`,
    ratio: (row.measured / row.reference).toFixed(2),
    bar: `at most ${row.bar}`,
    within: isWithin(row) ? 'yes' : 'NO',
  })),
);
if (rows.length === 0) console.error('No benchmark of that name.');
if (rows.length === 0 || !rows.every(isWithin)) process.exitCode = 1;
