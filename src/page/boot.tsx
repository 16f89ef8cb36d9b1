// Starts the page: first its language, then everything else.
import { createRoot } from 'react-dom/client';
import { App } from './App.tsx';
import { onCaughtError, onUncaughtError, WindowBoundary } from './kit/boundaries.tsx';
import { loadLocale } from './locale.ts';
import './style/values.css';
import './style/base.css';

async function boot(): Promise<void> {
  // Not awaited: a Cosmo Gate that doesn't answer must not keep the window from opening. Asked for before the language,
  // the answer is usually there with it, and the first rail has all its screens.
  let cosmoSection = false;
  globalThis.orvane?.cosmo.settings.get().then(
    ({ sectionEnabled }) => {
      cosmoSection = sectionEnabled;
    },
    () => undefined, // The window asks again, and hears of every change.
  );
  await loadLocale();
  const root = document.getElementById('root');
  if (root === null) throw new Error('renderer: #root missing');
  createRoot(root, { onCaughtError, onUncaughtError }).render(
    <WindowBoundary>
      <App cosmoSection={cosmoSection} />
    </WindowBoundary>,
  );
}

void boot();
