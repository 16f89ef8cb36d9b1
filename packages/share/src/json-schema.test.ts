import { expect, test } from 'vitest';
import { assertSupportedSchema, bundleSchema, resolveRef, validateAgainstSchema } from './json-schema.ts';

test('findings say where and what, and a wrong type says it all', () => {
  expect(validateAgainstSchema(bundleSchema(), 5)).toEqual(['$: must be object, got integer']);
  const schema = { type: ['string', 'null'], minLength: 3, pattern: '^a' };
  expect(validateAgainstSchema(schema, 1.5)).toEqual(['$: must be string or null, got number']);
  expect(validateAgainstSchema(schema, '😀', { path: '$.x[1]' })).toEqual([
    '$.x[1]: must be at least 3 characters',
    '$.x[1]: must match pattern ^a',
  ]);
  expect(validateAgainstSchema({ items: { const: 1 } }, Array(10).fill(2), { maxErrors: 3 })).toHaveLength(3);
  const missing = validateAgainstSchema(bundleSchema(), { note: 1 });
  expect(missing.slice(-2)).toEqual([
    '$: missing required property "signature"',
    '$: unexpected property "note"',
  ]);
});

test.each<[object, string]>([
  [{ properties: { a: { format: 'x' } } }, '#/properties/a: unsupported schema keyword "format"'],
  [{ additionalProperties: {} }, '#/additionalProperties: only boolean additionalProperties is supported'],
  [{ type: ['text'] }, '#/type: unknown type "text"'],
  [{ prefixItems: [1] }, '#/prefixItems/0: must be a schema'],
])('a schema that would be half obeyed is refused', (schema, message) => {
  expect(() => assertSupportedSchema(schema)).toThrow(message);
});

test('a reference leads to a schema, or fails', () => {
  expect(() => resolveRef('#/$defs/constructor', { $defs: {} })).toThrow(
    'Unresolvable $ref "#/$defs/constructor"',
  );
  expect(() => resolveRef('#nothing', {})).toThrow('Unsupported $ref "#nothing"');
  expect(() => resolveRef('../../secret.json', {})).toThrow('Unknown schema file "../../secret.json"');
});
