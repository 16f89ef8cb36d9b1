// Makes traffic from the command line, into a file or over real sockets.
import { parseArgs } from 'node:util';
import { writeCapture } from './capture.ts';
import { playLive } from './live.ts';
import { playScenario, playSeason, SCENARIOS, type ScenarioName } from './scenarios.ts';
import type { CaptureOptions, Played } from './types.ts';

/**
 * The scenario names come from SCENARIOS, so a new one is listed by itself. A season is named
 * separately because playSeason makes it, not playScenario.
 */
const USAGE = `Usage: npx node tools/traffic/make.ts [--scenario=evening] --out=FILE [options]
       npx node tools/traffic/make.ts [--scenario=evening] --live [--speed=1]

Scenarios: season, ${Object.keys(SCENARIOS).join(', ')}

  --seed=N            another evening of the same kind
  --start=INSTANT     when it begins, such as 2026-11-18T20:30:00Z; a live run begins now
  --matches=N         length of a season (300)
  --size=MEGABYTES    plays a season until the file is about this large
  --format=FORMAT     pcapng, pcap or pcap-ns
  --link=LINK         ethernet, raw, null or loop
  --ipv6              over IPv6
  --wrap              lets TCP's sequence numbers wrap around
  --lose=RATE         segments lost by the capture, such as 0.01; likewise --reorder and --repeat
  --cut=BYTES         bytes missing at the end of the file`;

/**
 * Numbers arrive as text and are converted where they are used. Options without a default stay
 * undefined when left out, which is how the code below tells whether they were given. An unknown
 * option makes parseArgs throw before the usage text can be shown.
 */
const { values } = parseArgs({
  options: {
    scenario: { type: 'string', default: 'evening' },
    out: { type: 'string' },
    help: { type: 'boolean' },
    live: { type: 'boolean', default: false },
    speed: { type: 'string', default: '1' },
    seed: { type: 'string', default: '1' },
    start: { type: 'string' },
    matches: { type: 'string', default: '300' },
    size: { type: 'string' },
    format: { type: 'string', default: 'pcapng' },
    link: { type: 'string', default: 'ethernet' },
    ipv6: { type: 'boolean', default: false },
    wrap: { type: 'boolean', default: false },
    lose: { type: 'string', default: '0' },
    reorder: { type: 'string', default: '0' },
    repeat: { type: 'string', default: '0' },
    cut: { type: 'string', default: '0' },
  },
});

/** Ends the season once its capture would have about this many bytes. */
function* upTo(bytes: number, evenings: Iterable<Played>): Iterable<Played> {
  let written = 0;
  for (const played of evenings) {
    // The evening is handed on before it is counted, so the season ends only after a whole evening
    // and the result may exceed the size asked for. A frame of 1000 bytes counts as 1430.
    yield played;
    // Headers and acknowledgements make up nearly a third more.
    for (const frame of played.frames) written += frame.bytes.length * 1.3 + 130;
    if (written >= bytes) return;
  }
}

function play(): Iterable<Played> {
  // Without a start, the plan leaves the field out and the scenario's own default applies. A start
  // that is given wins over the current time, in a live run too.
  const plan: { seed: number; start?: number } = { seed: Number(values.seed) };
  if (values.start !== undefined) plan.start = Date.parse(values.start);
  else if (values.live) plan.start = Date.now();
  // The cast holds because the check of known at the end of the file runs before play is called.
  if (values.scenario !== 'season') return [playScenario(values.scenario as ScenarioName, plan)];
  if (values.size === undefined) return playSeason({ ...plan, matches: Number(values.matches) });
  // Long evenings, so that a large file does not spread over years.
  return upTo(Number(values.size) * 1e6, playSeason({ ...plan, matches: 1e9, perEvening: 30 }));
}

/**
 * Object.hasOwn turns down inherited names such as toString, which the in operator would accept.
 */
const known = values.scenario === 'season' || Object.hasOwn(SCENARIOS, values.scenario);
// Asking for help ends with exit code 0; an unknown scenario, or neither a file nor a live run,
// ends with 2.
if (values.help || !known || (values.out === undefined && !values.live)) {
  console.error(USAGE);
  process.exitCode = values.help ? 0 : 2;
} else if (values.out !== undefined) {
  // With both a file and a live run asked for, only the file is written. The one seed goes to the
  // scenario and to the capture writer alike.
  writeCapture(play(), values.out, {
    format: values.format as NonNullable<CaptureOptions['format']>,
    link: values.link as NonNullable<CaptureOptions['link']>,
    ipv6: values.ipv6,
    sequenceWrap: values.wrap,
    lose: Number(values.lose),
    reorder: Number(values.reorder),
    repeat: Number(values.repeat),
    cut: Number(values.cut),
    seed: Number(values.seed),
  });
} else {
  // Evenings are played strictly one after another. The speed is 1 unless given, so the waits
  // between frames are kept, whereas playLive by itself would leave them out; --speed=Infinity
  // does the same here.
  for (const played of play()) await playLive(played, { speed: Number(values.speed) });
}
