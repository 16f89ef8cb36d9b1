// Uploads the matches of a store, unless it is killed before. Its first output tells the test that the upload has begun,
// its last line how it ended.
import { writeSync } from 'node:fs';
import { Store } from '@orvane/store';
import { installKeypair, shareContext } from './context.ts';
import { Uploader } from './uploader.ts';

const [dataDir, origin, bundleBytes] = process.argv.slice(2) as [string, string, string];
const store = Store.open({ dataDir });
const uploader = new Uploader({
  share: shareContext({
    ...installKeypair(store),
    store,
    appVersion: '0.1.0',
    clientBuild: null,
    log: (_level, event) => writeSync(1, `${event}\n`),
  }),
  origin,
  sharing: () => true,
  onMatchesStored: () => () => {},
  bundleBytes: Number(bundleBytes),
});
const { state } = await uploader.run('manual');
writeSync(1, `${state}\n`);
store.close();
