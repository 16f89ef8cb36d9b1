// What all readers of decoded packets need: a way to a value inside a packet, and a bounded list of what went wrong.
import { at, type Decoded, orderedValues, type ProtocolSchema } from '@orvane/capture';

/** Field positions, each inside the record before it. */
export type Path = readonly number[];

/** Nobody reads more, and a hostile packet could bring any number. */
const MAX_ISSUES = 100;

export function valueAt(object: Decoded, schema: ProtocolSchema, path: Path): Decoded {
  return path.reduce<Decoded>((value, position) => at(orderedValues(value, schema), position), object);
}

export function listOf(value: Decoded): Decoded[] {
  return Array.isArray(value) ? value : [];
}

/** Whether there was room for the issue. */
export function addIssue(issues: string[], issue: string): boolean {
  if (issues.length >= MAX_ISSUES) return false;
  issues.push(issue);
  return true;
}

/** For what every unit and every hit of a fight would say again. */
export function addIssueOnce(issues: string[], issue: string): void {
  if (!issues.includes(issue)) addIssue(issues, issue);
}
