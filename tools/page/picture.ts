// Takes pictures of the page over the sample data: `node tools/run.mjs picture --help` tells what can be chosen.
import { mkdirSync } from 'node:fs';
import { parse, resolve } from 'node:path';
import { parseArgs } from 'node:util';
import type { Page } from 'playwright-core';
import { launchLocale } from '../../src/main/contracts/locale.ts';
import { galleryFiles } from './gallery/files.ts';
import { type OpenedPage, openPage, startBrowser } from './opened-page.ts';
import { type SampleAnswers, sampleAnswers } from './sample-answers.ts';
import { DETAILS, goToScreen, SOON } from './ways.ts';

const HELP = `node tools/run.mjs picture [options] [steps]

  --out=FILE          where to save it (picture.png); with more than one width, theme or language
                      the name gets them as an ending
  --screen=NAME       a screen of the rail, or: ${Object.keys(DETAILS).join(', ')} (history)
  --width=1280,960    one picture for each (1280)
  --height=860        of the window (860)
  --theme=dark,light  one picture for each (dark)
  --lang=en,ko,en-XA  one picture for each (en); the game data follows
  --full              as high as the screen's content
  --matches=28        how many matches the sample has
  --no-catalog        without names and pictures of the game
  --drift             as if the game had changed
  --gallery           every piece of the kit on one page, instead of a screen

Steps are taken in their order, each as often as needed, before the picture:
  --click=SELECTOR  --hover=SELECTOR  --press=KEY  --type=TEXT  --scroll=SELECTOR

A selector is one of Playwright: "text=Battle", "#id", ".row >> nth=2".`;

// Prints the message alone: a stack trace does not help somebody who has mistyped a name.
process.on('uncaughtException', ({ message }) => {
  console.error(`${message}\n\nnode tools/run.mjs picture --help tells what can be chosen.`);
  process.exit(1);
});

const { values, tokens } = parseArgs({
  tokens: true,
  options: {
    help: { type: 'boolean' },
    out: { type: 'string', default: 'picture.png' },
    screen: { type: 'string', default: 'history' },
    width: { type: 'string', default: '1280' },
    height: { type: 'string', default: '860' },
    theme: { type: 'string', default: 'dark' },
    lang: { type: 'string', default: 'en' },
    full: { type: 'boolean', default: false },
    matches: { type: 'string', default: '28' },
    'no-catalog': { type: 'boolean', default: false },
    drift: { type: 'boolean', default: false },
    gallery: { type: 'boolean', default: false },
    click: { type: 'string', multiple: true },
    hover: { type: 'string', multiple: true },
    press: { type: 'string', multiple: true },
    type: { type: 'string', multiple: true },
    scroll: { type: 'string', multiple: true },
  },
});

type Step = (page: Page, value: string) => Promise<unknown>;

const STEPS: Readonly<Record<string, Step>> = {
  click: (page, value) => page.locator(value).first().click(SOON),
  hover: async (page, value) => {
    await page.locator(value).first().hover(SOON);
    if (await page.locator(value).first().getAttribute('data-tip')) await page.locator('.tip').waitFor(SOON);
  },
  press: (page, value) => page.keyboard.press(value),
  type: (page, value) => page.keyboard.insertText(value),
  scroll: (page, value) => page.locator(value).first().scrollIntoViewIfNeeded(SOON),
};

/** Makes the window so high that nothing in it has to scroll. */
async function showAll(page: Page, width: number): Promise<void> {
  const height = await page.evaluate(() => {
    const scrollers = [...document.querySelectorAll('main > :not([hidden]), main > :not([hidden]) *')].filter(
      (element) => getComputedStyle(element).overflowY === 'auto',
    );
    const beyond = scrollers.map(({ scrollHeight, clientHeight }) => scrollHeight - clientHeight);
    return innerHeight + Math.max(0, ...beyond);
  });
  await page.setViewportSize({ width, height });
}

if (values.help) {
  console.log(HELP);
  process.exit();
}
const files = values.gallery ? await galleryFiles() : null;
const all = (list: string) => list.split(',');
const several = [values.width, values.theme, values.lang].some((list) => all(list).length > 1);

function sampleIn(lang: string): SampleAnswers {
  const localeOverride = launchLocale(lang);
  if (localeOverride === null) throw new Error(`There is no language "${lang}"`);
  return sampleAnswers({
    localeOverride,
    count: Number(values.matches),
    drift: values.drift,
    ...(values['no-catalog'] && { catalog: null }),
  });
}

async function goThere(opened: OpenedPage): Promise<void> {
  const { page, settled } = opened;
  await page.locator('[data-rail]').waitFor();
  await settled();
  if (!values.gallery) await goToScreen(opened, values.screen);
  for (const token of tokens) {
    if (token.kind !== 'option') continue;
    const step = STEPS[token.name];
    if (step === undefined) continue;
    await step(page, token.value ?? '');
    await settled();
  }
}

async function save(page: Page, ending: string): Promise<void> {
  const { dir, name } = parse(resolve(values.out));
  const path = `${dir}/${name}${several ? ending : ''}.png`;
  mkdirSync(dir, { recursive: true });
  await page.screenshot({ path });
  console.log(path);
}

async function takePicture(sample: SampleAnswers, lang: string, theme: string, width: string): Promise<void> {
  const opened = await openPage(browser, {
    answer: sample.answer,
    width: Number(width),
    height: Number(values.height),
    theme: theme === 'light' ? 'light' : 'dark',
    ...(files && { files }),
  });
  const { page, settled, close } = opened;
  try {
    await goThere(opened);
    if (values.full) await showAll(page, Number(width));
    await settled();
    await save(page, `-${width}-${theme}-${lang}`);
  } finally {
    for (const line of await page.consoleMessages()) if (line.type() === 'error') console.error(line.text());
    await close();
  }
}

const browser = await startBrowser();
try {
  for (const lang of all(values.lang)) {
    const sample = sampleIn(lang);
    for (const theme of all(values.theme))
      for (const width of all(values.width)) await takePicture(sample, lang, theme, width);
    sample.close();
  }
} finally {
  await browser.close();
}
