// Reports the player's keys and clicks in the page's frame. This script runs apart from the page's own scripts, so they
// can neither change it nor fake a key or a click.
import { leaveBrowserHabits } from './browser-habits.ts';
import { keepFocus } from './kept-focus.ts';

/** What the main process hands to this script. */
declare const tell: (text: string) => void;

leaveBrowserHabits((event) => tell(JSON.stringify(event)));
keepFocus();
