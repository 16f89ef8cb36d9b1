// Starts the page: first its language, then everything else.
import { createRoot } from 'react-dom/client';
import { App } from './App.tsx';
import { onCaughtError, onUncaughtError, WindowBoundary } from './kit/boundaries.tsx';
import { loadLocale } from './locale.ts';
import './style/values.css';
import './style/base.css';

async function boot(): Promise<void> {
  await loadLocale();
  const root = document.getElementById('root');
  if (root === null) throw new Error('renderer: #root missing');
  createRoot(root, { onCaughtError, onUncaughtError }).render(
    <WindowBoundary>
      <App />
    </WindowBoundary>,
  );
}

void boot();
