// Runs in the page's frame, but in a world of its own: what the page's scripts change in theirs, it never sees. So a key
// or a click that the main process hears of is one of the player's.
import { leaveBrowserHabits } from './browser-habits.ts';
import { keepFocus } from './kept-focus.ts';

/** What the main process hands to this script. */
declare const tell: (text: string) => void;

leaveBrowserHabits((event) => tell(JSON.stringify(event)));
keepFocus();
