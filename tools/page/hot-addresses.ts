// Where the page asks the development server for its messages, and where it sends its own.
export const HOT_HEAR = '/@hot/hear';
export const HOT_TELL = '/@hot/tell';
