// Reads the fields of a request that came from outside: each reader answers a value of its type or refuses.
import { isPlainObject } from '@orvane/base';
import { IpcValidationError } from './invalid-request.ts';

/** `name` is how the refusal calls the value. */
export type Reader<T> = (value: unknown, name: string) => T;

type Readers = Record<string, Reader<unknown>>;
/** The object that these readers make. */
type Read<R extends Readers> = { [K in keyof R]: ReturnType<R[K]> };

export function refuse(detail: string): never {
  throw new IpcValidationError(detail);
}

/** An object with these fields and no others. */
export function record<R extends Readers>(readers: R): Reader<Read<R>> {
  const read = partial(readers);
  return (value, name) => {
    const fields = read(value, name);
    const missing = Object.keys(readers).find((field) => !Object.hasOwn(fields, field));
    return missing === undefined ? (fields as Read<R>) : refuse(`${missing} is missing`);
  };
}

/** The same, but any may be left out. One that is there must have its form, so null does not count as left out. */
export function partial<R extends Readers>(readers: R): Reader<Partial<Read<R>>> {
  return (value, name) => {
    if (!isPlainObject(value)) refuse(`${name} must be an object`);
    const unknown = Object.keys(value).find((field) => !Object.hasOwn(readers, field));
    if (unknown !== undefined) refuse(`unexpected field "${unknown}"`);
    const given = Object.entries(readers).filter(([field]) => Object.hasOwn(value, field));
    const fields = given.map(([field, read]) => [field, read(value[field], field)]);
    return Object.fromEntries(fields) as Partial<Read<R>>;
  };
}

export const flag: Reader<boolean> = (value, name) =>
  typeof value === 'boolean' ? value : refuse(`${name} must be true or false`);

export function whole({ min, max }: { min: number; max: number }): Reader<number> {
  return (value, name) =>
    isWithin(value, { min, max }) ? value : refuse(`${name} must be a whole number from ${min} to ${max}`);
}

export function isWithin(value: unknown, { min, max }: { min: number; max: number }): value is number {
  return Number.isInteger(value) && (value as number) >= min && (value as number) <= max;
}

export function oneOf<const T extends string>(values: readonly T[]): Reader<T> {
  return (value, name) =>
    values.includes(value as T) ? (value as T) : refuse(`${name} must be one of ${values.join(', ')}`);
}

/** A text that matches a pattern; `form` says in the refusal what it must be. */
export function text(pattern: RegExp, form: string): Reader<string> {
  return (value, name) =>
    typeof value === 'string' && pattern.test(value) ? value : refuse(`${name} must be ${form}`);
}

export function orNull<T>(read: Reader<T>): Reader<T | null> {
  return (value, name) => (value === null ? null : read(value, name));
}

/** An id of the game: decimal text, since such numbers are too large for JSON. */
export const gameId: Reader<string> = (value, name) => {
  const isId = typeof value === 'string' && /^(0|[1-9]\d{0,18})$/.test(value) && BigInt(value) < 2n ** 63n;
  return isId ? value : refuse(`${name} must be a decimal string below 2^63`);
};
