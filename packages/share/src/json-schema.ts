// Checks values against the JSON schemas of shared files. These schemas use so few keywords that no library is needed.
// A schema with any other keyword is refused.

import { readFileSync } from 'node:fs';
import { isPlainObject } from '@orvane/base';
import type { JsonObject } from './findings.ts';
import { ShareError } from './share-error.ts';

type Schema = boolean | JsonObject;

interface ValidationOptions {
  maxErrors?: number;
  /** Where the value stands, such as "$.installation". */
  path?: string;
}

const CONTRIBUTION_SCHEMA_FILE = 'ranked-match-contribution.v1.schema.json';
const BUNDLE_SCHEMA_FILE = 'contribution-bundle.v1.schema.json';
export const MAX_FINDINGS = 200;

const SCHEMA_FILES = [CONTRIBUTION_SCHEMA_FILE, BUNDLE_SCHEMA_FILE];
const FOLDER = new URL('../schema/', import.meta.url);
const ANNOTATIONS = ['$schema', '$id', 'title', 'description', '$comment', '$defs'];
const KEYWORDS = [
  '$ref',
  'type',
  'const',
  'enum',
  'properties',
  'required',
  'additionalProperties',
  'items',
  'prefixItems',
  'minItems',
  'maxItems',
  'minimum',
  'maximum',
  'minLength',
  'maxLength',
  'pattern',
];
const TYPES = ['null', 'boolean', 'string', 'number', 'integer', 'array', 'object'];

// ---- The schema files. ----

const loaded = new Map<string, JsonObject>();

function loadSchema(file: string): JsonObject {
  const known = loaded.get(file);
  if (known) return known;
  if (!SCHEMA_FILES.includes(file)) throw new ShareError(`Unknown schema file ${JSON.stringify(file)}`);
  const schema: unknown = JSON.parse(readFileSync(new URL(file, FOLDER), 'utf8'));
  if (!isPlainObject(schema)) throw new ShareError(`${file} is not a JSON object`);
  assertSupportedSchema(schema, `${file}#`);
  loaded.set(file, schema);
  return schema;
}

export function contributionSchema(): JsonObject {
  return loadSchema(CONTRIBUTION_SCHEMA_FILE);
}

export function bundleSchema(): JsonObject {
  return loadSchema(BUNDLE_SCHEMA_FILE);
}

/** Throws when this validator would ignore a part of the schema: data that the schema forbids could then be shared. */
export function assertSupportedSchema(schema: unknown, at = '#'): void {
  if (typeof schema === 'boolean') return;
  assert(isPlainObject(schema), `${at}: must be a schema`);
  for (const [member, value] of Object.entries(schema)) {
    const here = `${at}/${member}`;
    assert([...ANNOTATIONS, ...KEYWORDS].includes(member), `${at}: unsupported schema keyword "${member}"`);
    switch (member) {
      case 'properties':
      case '$defs':
        assert(isPlainObject(value), `${here}: must be an object`);
        for (const [name, part] of Object.entries(value)) assertSupportedSchema(part, `${here}/${name}`);
        break;
      case 'items':
        assertSupportedSchema(value, here);
        break;
      case 'prefixItems':
        assert(Array.isArray(value), `${here}: must be an array`);
        for (const [index, part] of value.entries()) assertSupportedSchema(part, `${here}/${index}`);
        break;
      case 'additionalProperties':
        assert(typeof value === 'boolean', `${here}: only boolean additionalProperties is supported`);
        break;
      case 'type':
        for (const name of [value].flat()) {
          assert(TYPES.includes(name as string), `${here}: unknown type ${JSON.stringify(name)}`);
        }
        break;
      case 'pattern':
        assert(typeof value === 'string', `${here}: must be a string`);
        patternOf(value);
        break;
      case 'required':
        assert(isTextList(value), `${here}: must be an array of strings`);
        break;
      case 'enum':
        assert(Array.isArray(value), `${here}: must be an array`);
        break;
      case '$ref':
        assert(typeof value === 'string', `${here}: must be a string`);
    }
  }
}

function assert(isMet: boolean, message: string): asserts isMet {
  if (!isMet) throw new ShareError(message);
}

function isSchema(value: unknown): value is Schema {
  return typeof value === 'boolean' || isPlainObject(value);
}

function isTextList(value: unknown): boolean {
  return Array.isArray(value) && value.every((item) => typeof item === 'string');
}

const patterns = new Map<string, RegExp>();

function patternOf(text: string): RegExp {
  return patterns.getOrInsertComputed(text, () => new RegExp(text, 'u'));
}

interface Target {
  schema: Schema;
  /** The document in which the schema's own references are looked up. */
  root: JsonObject;
}

/** Schemas found before, by root document and reference. Each of thousands of matches needs the same few. */
const targets = new WeakMap<JsonObject, Map<string, Target>>();

/** The schema that a reference in the root document names. */
export function resolveRef(ref: string, root: JsonObject): Target {
  const known = targets.getOrInsertComputed(root, () => new Map());
  return known.getOrInsertComputed(ref, () => findTarget(ref, root));
}

function findTarget(ref: string, root: JsonObject): Target {
  const [file = '', pointer = ''] = ref.split('#');
  const base = file === '' ? root : loadSchema(file);
  // "#/" stands for the whole document, like "#".
  if (pointer === '' || pointer === '/') return { schema: base, root: base };
  if (!pointer.startsWith('/')) throw new ShareError(`Unsupported $ref "${ref}"`);
  let target: unknown = base;
  for (const segment of pointer.slice(1).split('/')) {
    const name = segment.replaceAll('~1', '/').replaceAll('~0', '~');
    target = isPlainObject(target) && Object.hasOwn(target, name) ? target[name] : null;
  }
  if (!isSchema(target)) throw new ShareError(`Unresolvable $ref "${ref}"`);
  return { schema: target, root: base };
}

// ---- Values. ----

/** A generator, so that checking stops as soon as there are enough findings. */
type Findings = Generator<string>;

/** What is wrong with the value, each as a place and a fault. */
export function validateAgainstSchema(
  schema: JsonObject,
  value: unknown,
  { maxErrors = MAX_FINDINGS, path = '$' }: ValidationOptions = {},
): string[] {
  return validateNode(schema, value, schema, path).take(maxErrors).toArray();
}

function* validateNode(schema: Schema, value: unknown, root: JsonObject, at: string): Findings {
  if (schema === true) return;
  if (schema === false) {
    yield `${at}: no value is allowed here`;
    return;
  }
  if (typeof schema.$ref === 'string') {
    const target = resolveRef(schema.$ref, root);
    yield* validateNode(target.schema, value, target.root, at);
  }
  const { type } = schema;
  if (type !== undefined) {
    const names = (Array.isArray(type) ? type : [type]) as string[];
    if (!names.some((name) => typeMatches(name, value))) {
      yield `${at}: must be ${names.join(' or ')}, got ${describe(value)}`;
      return;
    }
  }
  if ('const' in schema && value !== schema.const) {
    yield `${at}: must equal ${JSON.stringify(schema.const)}`;
  }
  if (Array.isArray(schema.enum) && !schema.enum.includes(value)) {
    yield `${at}: must be one of ${schema.enum.map((item) => JSON.stringify(item)).join(', ')}`;
  }
  if (typeof value === 'string') yield* checkText(schema, value, at);
  else if (typeof value === 'number') yield* checkNumber(schema, value, at);
  else if (Array.isArray(value)) yield* checkItems(schema, value, root, at);
  else if (isPlainObject(value)) yield* checkMembers(schema, value, root, at);
}

function typeMatches(type: string, value: unknown): boolean {
  switch (type) {
    case 'null':
      return value === null;
    case 'array':
      return Array.isArray(value);
    case 'object':
      return isPlainObject(value);
    case 'integer':
      return Number.isInteger(value);
    case 'number':
      return Number.isFinite(value);
    case 'boolean':
      return typeof value === 'boolean';
    default:
      return typeof value === 'string';
  }
}

function describe(value: unknown): string {
  if (value === null) return 'null';
  if (Array.isArray(value)) return 'array';
  return Number.isInteger(value) ? 'integer' : typeof value;
}

function* checkText({ minLength, maxLength, pattern }: JsonObject, value: string, at: string): Findings {
  if (isBelow(value.length, minLength)) yield `${at}: must be at least ${minLength} characters`;
  if (isBelow(maxLength, value.length)) yield `${at}: must be at most ${maxLength} characters`;
  if (typeof pattern === 'string' && !patternOf(pattern).test(value)) {
    yield `${at}: must match pattern ${pattern}`;
  }
}

function* checkNumber({ minimum, maximum }: JsonObject, value: number, at: string): Findings {
  if (isBelow(value, minimum)) yield `${at}: must be >= ${minimum}`;
  if (isBelow(maximum, value)) yield `${at}: must be <= ${maximum}`;
}

/** False where there is no such bound. */
function isBelow(a: unknown, b: unknown): boolean {
  return typeof a === 'number' && typeof b === 'number' && a < b;
}

function* checkItems(schema: JsonObject, value: readonly unknown[], root: JsonObject, at: string): Findings {
  const { minItems, maxItems, items } = schema;
  if (isBelow(value.length, minItems)) yield `${at}: must have at least ${minItems} items`;
  if (isBelow(maxItems, value.length)) yield `${at}: must have at most ${maxItems} items`;
  const first = (schema.prefixItems ?? []) as Schema[];
  for (let index = 0; index < value.length; index++) {
    const part = index < first.length ? first[index] : items;
    if (part !== undefined) yield* validateNode(part as Schema, value[index], root, `${at}[${index}]`);
  }
}

function* checkMembers(schema: JsonObject, value: JsonObject, root: JsonObject, at: string): Findings {
  const properties = (schema.properties ?? {}) as Record<string, Schema>;
  for (const name of (schema.required ?? []) as string[]) {
    if (!Object.hasOwn(value, name)) yield `${at}: missing required property "${name}"`;
  }
  for (const [name, part] of Object.entries(properties)) {
    if (Object.hasOwn(value, name)) yield* validateNode(part, value[name], root, `${at}.${name}`);
  }
  if (schema.additionalProperties !== false) return;
  for (const name of Object.keys(value)) {
    if (!Object.hasOwn(properties, name)) yield `${at}: unexpected property "${name}"`;
  }
}
