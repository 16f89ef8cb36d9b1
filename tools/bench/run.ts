// Runs all benchmarks, or those named on the command line, and prints how each result compares with what is allowed.
import { fork } from 'node:child_process';
import { once } from 'node:events';
import type { Measurement } from './measurement.ts';

const BENCHMARKS = ['application', 'import', 'live', 'match-screen', 'memory'];

const wanted = process.argv.slice(2);

// Each benchmark runs in a process of its own. Otherwise its memory would count for the next benchmark too.
if (process.send) {
  console.error(`${wanted[0]} ...`);
  const { bench }: { bench: () => Promise<Measurement[]> } = await import(`./${wanted[0]}.ts`);
  const measured = await bench();
  await new Promise((sent) => process.send!(measured, sent));
  process.exit();
}

const unknown = wanted.find((name) => !BENCHMARKS.includes(name));
if (unknown !== undefined) {
  console.error(`There is no benchmark "${unknown}", but ${BENCHMARKS.join(', ')}.`);
  process.exit(1);
}
const rows: Measurement[] = [];
for (const name of wanted.length > 0 ? wanted : BENCHMARKS) {
  const child = fork(import.meta.filename, [name]);
  const [measured] = await Promise.race([once(child, 'message'), once(child, 'exit')]);
  if (!Array.isArray(measured)) throw new Error(`The benchmark ${name} ended with code ${measured}`);
  rows.push(...measured);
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
