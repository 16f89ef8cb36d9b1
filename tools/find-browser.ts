// Ends with code 0 when this computer has a browser that can show the window, else with 1.
import { findBrowsers } from '../src/main/shell/find-browser.ts';
import { thisUser } from '../src/main/shell/user-system.ts';

process.exitCode = findBrowsers(thisUser, process.env.ORVANE_BROWSER ?? null).length > 0 ? 0 : 1;
