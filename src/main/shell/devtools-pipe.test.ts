import { PassThrough } from 'node:stream';
import { expect, test } from 'vitest';
import { DevtoolsPipe } from './devtools-pipe.ts';

test('a message longer than memory can hold is passed over, and the next one is heard', async () => {
  const fromBrowser = new PassThrough();
  const pipe = new DevtoolsPipe(new PassThrough(), fromBrowser);
  const heard = Promise.withResolvers<unknown>();
  pipe.on('Target.targetDestroyed', heard.resolve);
  const megabyte = 'x'.repeat(2 ** 20);
  fromBrowser.write('{"method":"Target.targetDestroyed","params":"');
  for (let written = 0; written < 600; written += 1)
    if (!fromBrowser.write(megabyte)) await new Promise((resolve) => fromBrowser.once('drain', resolve));
  fromBrowser.write('"}\0{"method":"Target.targetDestroyed","par');
  fromBrowser.write('ams":{"targetId":"next"}}\0');
  expect(await heard.promise).toEqual({ targetId: 'next' });
});
