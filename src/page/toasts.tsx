// Short words about what has just been done, over the screen for a few seconds.
import { useCallback, useState } from 'react';
import { Notice } from './kit/layout.tsx';

const TOAST_MS = 5_000;

/** A function where the words may be those of a language that is still on its way. */
export type ToastText = string | (() => string);

interface Toast {
  /** Differs also between two toasts of one moment. */
  id: number;
  text: ToastText;
}

/** The toasts to show and the way to add one. Each leaves by itself; none replaces another. */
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
