import { expect, test } from 'vitest';
import { KeptAnswer } from './kept-answer.ts';

test('requests share the answer to one state, and no two answers are in the making', async () => {
  let version = 1;
  const making: PromiseWithResolvers<string>[] = [];
  const kept = new KeptAnswer(
    () => `${version}`,
    () => {
      making.push(Promise.withResolvers());
      return making.at(-1)!.promise;
    },
  );
  const early = [kept.get(), kept.get()];
  await expect.poll(() => making.length).toBe(1);
  making[0]!.resolve('first');
  expect(await Promise.all(early)).toEqual(['first', 'first']);

  version = 2;
  const outdated = kept.get();
  await expect.poll(() => making.length).toBe(2);
  version = 3;
  const waiting = [kept.get(), kept.get()];
  making[1]!.resolve('second');
  expect(await outdated).toBe('second');
  await expect.poll(() => making.length).toBe(3);
  making[2]!.resolve('third');
  expect(await Promise.all([...waiting, kept.get()])).toEqual(['third', 'third', 'third']);
  expect(making).toHaveLength(3);
});

test('a failure is told, and the next request tries again', async () => {
  const outcomes = [Promise.reject(new Error('gone')), Promise.resolve('there')];
  const kept = new KeptAnswer(
    () => '1',
    () => outcomes.shift()!,
  );
  await expect(kept.get()).rejects.toThrow('gone');
  expect(await kept.get()).toBe('there');
});
