/*
 * Reads colours written as light and dark pairs out of a style sheet and checks, for both themes,
 * that the contrast of each text tone with each of the three grounds is at least 4.5. The same
 * reader takes the pairs from the window's own document, whose values must agree with those of the
 * page.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';

function coloursIn(file: string) {
  const text = readFileSync(new URL(file, import.meta.url), 'utf8');
  // A colour in any other spelling, such as a three-digit one, is not found and so goes unchecked.
  const pairs = text.matchAll(/--([\w-]+): light-dark\((#\w{6}), (#\w{6})\)/g);
  return new Map([...pairs].map(([, name = '', light, dark]) => [name, { light, dark }]));
}

const colours = coloursIn('./values.css');

function luminance(colour: string): number {
  const [red = 0, green = 0, blue = 0] = [1, 3, 5].map((at) => {
    const part = Number.parseInt(colour.slice(at, at + 2), 16) / 255;
    return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

function contrast(one: string, other: string): number {
  const [dark = 0, light = 0] = [luminance(one), luminance(other)].sort((a, b) => a - b);
  // Black and white give (1 + 0.05) / (0 + 0.05) = 21, two equal colours give 1.
  return (light + 0.05) / (dark + 0.05);
}

test.each(['light', 'dark'] as const)(
  'every text tone can be read on every ground of the %s theme',
  (theme) => {
    const grounds = ['ground', 'panel', 'raised'];
    const tones = [...colours.keys()].filter((name) => ![...grounds, 'line'].includes(name));
    expect(tones).toEqual(expect.arrayContaining(['ink', 'dim', 'self', 'foe', 'victory', 'defeat', 'hold']));
    const faint = tones.flatMap((tone) =>
      grounds.flatMap((ground) => {
        const ratio = contrast(colours.get(tone)![theme]!, colours.get(ground)![theme]!);
        return ratio < 4.5 ? [`${tone} on ${ground}: ${ratio.toFixed(2)}`] : [];
      }),
    );
    expect(faint).toEqual([]);
  },
);

test('the menu bar and the questions around the page have its colours', () => {
  const around = coloursIn('../../window/window.html');
  // An empty map would match anything, and the next line would prove nothing.
  expect(around.size).toBeGreaterThan(0);
  expect(Object.fromEntries(colours)).toMatchObject(Object.fromEntries(around));
});
