// Questions and messages over the page.
import type { Question, Words } from './window-calls.ts';

/** From this many characters on, the box is wider. */
const LONG_TEXT = 600;

/** Opens a box with its title; it takes the focus and keeps the page from being used until it is gone. */
export function openBox(title: string): HTMLDialogElement {
  const box = document.createElement('dialog');
  const heading = document.createElement('h1');
  heading.textContent = title;
  box.append(heading);
  box.ariaLabel = title;
  box.addEventListener('close', () => box.remove());
  document.body.append(box);
  box.showModal();
  return box;
}

function write(element: HTMLElement, words: Words): void {
  for (const part of typeof words === 'string' ? [words] : words) {
    if (typeof part === 'string') {
      element.append(part);
      continue;
    }
    const marked = document.createElement('span');
    marked.lang = part.lang;
    marked.textContent = part.text;
    element.append(marked);
  }
}

export function boxButton(label: Words, onClick: () => void): HTMLButtonElement {
  const button = document.createElement('button');
  button.type = 'button';
  write(button, label);
  button.addEventListener('click', onClick);
  return button;
}

export function buttonRow(buttons: readonly HTMLButtonElement[]): HTMLElement {
  const row = document.createElement('div');
  row.className = 'buttons';
  row.append(...buttons);
  return row;
}

/** Resolves with the index of the chosen button, or with the question's `cancel` when the box is dismissed. */
export function ask(question: Question): Promise<number> {
  const box = openBox(question.title);
  const message = document.createElement('h2');
  write(message, question.message);
  box.append(message);
  if (question.detail) {
    const detail = document.createElement('p');
    write(detail, question.detail);
    detail.tabIndex = 0; // So that the keyboard can scroll it.
    detail.classList.toggle('long', detail.textContent.length > LONG_TEXT);
    box.append(detail);
  }
  return new Promise((resolve) => {
    const buttons = question.buttons.map((label, index) =>
      boxButton(label, () => {
        resolve(index);
        box.close();
      }),
    );
    buttons[question.default]?.classList.add('main');
    box.append(buttonRow(buttons));
    box.addEventListener('close', () => resolve(question.cancel));
    box.tabIndex = -1;
    // Without a suggested button, the box itself gets the focus: a key that was meant for the page then chooses
    // nothing.
    (buttons[question.default] ?? box).focus();
  });
}

/**
 * Opens the browser's own dialog for a file. We cannot put words into it, so the box behind it says what the file is
 * for.
 */
export function chooseFile(title: string, kind: string, extensions: readonly string[]): Promise<File | null> {
  const box = openBox(title);
  const offered = document.createElement('h2');
  offered.textContent = kind;
  const input = document.createElement('input');
  input.type = 'file';
  input.accept = extensions.map((extension) => `.${extension}`).join(',');
  input.hidden = true;
  box.append(offered, input);
  return new Promise((resolve) => {
    input.addEventListener('change', () => {
      resolve(input.files?.[0] ?? null);
      box.close();
    });
    input.addEventListener('cancel', () => box.close());
    box.addEventListener('close', () => resolve(null));
    input.click();
  });
}
