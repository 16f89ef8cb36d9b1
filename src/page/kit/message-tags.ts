// Renderers for the tags in messages that colour their words.
import { wrap } from './messages.tsx';

export const dim = wrap('span', { className: 'dim' });
export const mute = wrap('span', { className: 'mute' });
export const hold = wrap('span', { className: 'tone', 'data-tone': 'hold' });
export const win = wrap('span', { className: 'tone', 'data-tone': 'victory' });
