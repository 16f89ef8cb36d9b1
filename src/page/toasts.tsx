// Toasts: short messages that appear over the screen for a few seconds.
import { useCallback, useState } from 'react';
import { Notice } from './kit/layout.tsx';

const TOAST_MS = 5_000;

/** The text, or a function that returns it if the texts of a new language may still be loading. */
export type ToastText = string | (() => string);

interface Toast {
  /** Unique, even for two toasts at the same time. */
  id: number;
  text: ToastText;
}

/** The toasts to show, and a function to add one. Each disappears by itself after a while. */
export function useToasts(): [toasts: readonly Toast[], toast: (text: ToastText) => void] {
  const [toasts, setToasts] = useState<readonly Toast[]>([]);
  const toast = useCallback((text: ToastText) => {
    const added = { id: Date.now() + Math.random(), text };
    setToasts((list) => [...list, added]);
    setTimeout(() => setToasts((list) => list.filter(({ id }) => id !== added.id)), TOAST_MS);
  }, []);
  return [toasts, toast];
}

export function Toasts({ toasts }: { toasts: readonly Toast[] }) {
  return (
    <div className="toasts" aria-live="polite">
      {toasts.map(({ id, text }) => (
        <Notice key={id} tone="info">
          {typeof text === 'string' ? text : text()}
        </Notice>
      ))}
    </div>
  );
}
