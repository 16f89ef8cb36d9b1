// The help texts of the project's commands and of the window's options.

const WINDOW_OPTIONS = `
  --fixture                  shows sample data; --fixture-seed=N shows other matches, --fixture-drift a changed game
  --data-dir=FOLDER          keeps the record there
  --locale=TAG               speaks another language, such as ko; in en-XA, texts that bypass translation stand out
  --screenshot-dir=FOLDER    takes pictures of every screen and quits; with --screenshot-walk=battle, of fights
  --smoke                    opens out of sight and quits
  --allow-upload             lets matches be uploaded, with --intake=ADDRESS to the stand-in for the service
                             that \`npx node tools/intake/serve.ts\` starts`;

/**
 * Options written straight into this text, such as --write or --help, stay unknown to
 * unknownOption, which searches WINDOW_OPTIONS alone.
 */
export const HELP = `npm start [-- OPTIONS]        opens the window
npm run dev [-- OPTIONS]      opens it on the page's sources, and shows each change at once
${WINDOW_OPTIONS}

npm run import -- --help      reads captures, or the network, in the terminal
npm test [-- PATH...]         types, lint, rooms and all tests, or those of some folders or files
npm run check [-- --write]    types, lint, format and rooms; --write puts the format right
npm run trial                 records a match from this computer's own network and shows every screen
npm run bench [-- NAME...]    speed against its bars
npm run generate              all data files of the invented game
node tools/run.mjs picture --help
                              a picture of any screen over the sample data`;

/** The first argument that the help above does not name, or that lacks its "=". Undefined when all are right. */
export function unknownOption(args) {
  // A name counts as known once it stands in the text, with its "=" if one follows directly:
  // "--smoke" and "--data-dir=" are two such entries.
  const known = WINDOW_OPTIONS.match(/--[\w-]+=?/g);
  // The value is cut off behind the first "=", so "--locale=ko" is looked up as "--locale=" and
  // found. A bare "--locale" is reported, and so is "--smoke=1", which becomes "--smoke=". The s
  // flag lets a value contain line breaks.
  return args.find((arg) => !known.includes(arg.replace(/=.+$/s, '=')));
}
