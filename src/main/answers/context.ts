// What the requests for the player's own record work with.
import type { Store } from '@orvane/store';
import type { CatalogView } from '../catalog/view-types.ts';

export interface RecordContext {
  store: Store;
  /** The view in use: another one after each change of the language. */
  view: () => CatalogView;
}
