// What the bridge script hands to the page.
import type { OrvaneBridge } from '../bridge/bridge.ts';

declare global {
  /** Missing in a plain browser tab. */
  var orvane: OrvaneBridge | undefined;
}
