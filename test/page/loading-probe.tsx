// A component that loads what the test tells it to, when the test answers.
import { useState } from 'react';
import { createRoot } from 'react-dom/client';
import { type AsyncState, useAsync } from '../../src/page/kit/requests.ts';

declare global {
  var probe: {
    setKey(key: string): void;
    /** The loads in the order in which they began. */
    runs: { key: string; answer(value: string): void; fail(message: string): void }[];
    state: AsyncState<string>;
  };
}

function Probe() {
  const [key, setKey] = useState('a');
  const state = useAsync(
    () =>
      new Promise<string>((resolve, reject) => {
        probe.runs.push({ key, answer: resolve, fail: (message) => reject(new Error(message)) });
      }),
    key,
  );
  Object.assign(probe, { setKey, state });
  return <output>{JSON.stringify(state)}</output>;
}

globalThis.probe = { runs: [] } as unknown as typeof probe;
createRoot(document.body).render(<Probe />);
