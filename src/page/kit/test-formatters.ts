// Makes the formatters available to a test that calls them in a browser.
import * as formatters from './formatters.ts';
import * as messages from './messages.tsx';

export const kit = { ...formatters, ...messages };
Object.assign(globalThis, { kit });
