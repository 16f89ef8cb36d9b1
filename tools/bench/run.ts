// Runs all benchmarks of this folder, or those named, and prints how each stands to its bar.
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync } from 'node:fs';
import type { Measurement } from './measurement.ts';

const wanted = process.argv.slice(2);

// A process of its own for each: the next one would be charged with the memory that it took.
if (process.send) {
  const { bench }: { bench?: () => Promise<Measurement[]> } = await import(`./${wanted[0]}.ts`);
  if (bench !== undefined) console.error(`${wanted[0]} ...`);
  const measured = (await bench?.()) ?? [];
  await new Promise((sent) => process.send!(measured, sent));
  process.exit();
}

const rows: Measurement[] = [];
for (const file of readdirSync(import.meta.dirname).sort()) {
  const name = file.replace(/\.ts$/, '');
  if (file.endsWith('.test.ts') || name === 'run' || (wanted.length > 0 && !wanted.includes(name))) continue;
  const child = fork(import.meta.filename, [name]);
  const [measured] = await Promise.race([once(child, 'message'), once(child, 'exit')]);
  if (!Array.isArray(measured)) throw new Error(`The benchmark ${name} ended with code ${measured}`);
  rows.push(...measured);
}
if (rows.length === 0) {
  console.error(`There is no benchmark "${wanted.join(' ')}": each has a file in tools/bench.`);
  process.exit(1);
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
if (!rows.every(isWithin)) process.exitCode = 1;
