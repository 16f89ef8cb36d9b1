// The box in which the player chooses a folder and a name. It stays open from one folder to the next, so that no key
// reaches the page while a folder is being read.

import { boxButton, buttonRow, openBox } from './question-box.ts';
import type { SaveChoice, SaveStep } from './window-calls.ts';

const LIST_ROWS = 12;
const PARENT = '..';

let box: HTMLDialogElement | null = null;

/** Shows one folder and resolves with what the player does in it. */
export async function chooseSave(step: SaveStep): Promise<SaveChoice> {
  // The player dismissed the box while this folder was being read.
  if (box?.open === false) return null;
  box ??= openBox(step.title);
  const open = box;
  const heading = open.querySelector('h1')!;
  return new Promise((resolve) => {
    const folder = document.createElement('p');
    folder.textContent = step.problem ?? step.folder;
    const name = document.createElement('input');
    name.value = step.name;
    name.required = true;
    const list = folderList(step, name, (chosen) => resolve({ folder: chosen, name: name.value }));
    const label = document.createElement('label');
    label.append(step.words.name, name);
    const save = () => {
      if (!name.reportValidity()) return;
      // What is typed from here on would be lost: the next folder draws the field anew.
      name.inert = true;
      resolve({ name: name.value });
    };
    const saveButton = boxButton(step.words.save, save);
    saveButton.className = 'main';
    const cancelButton = boxButton(step.words.cancel, () => open.close());
    name.addEventListener('keydown', (event) => {
      if (event.key === 'Enter' && !event.isComposing) save();
    });
    open.onclose = () => resolve(null);
    const buttons = buttonRow([saveButton, cancelButton]);
    const kind = document.createElement('span');
    kind.className = 'kind';
    kind.textContent = step.kind;
    buttons.prepend(kind);
    open.replaceChildren(heading, folder, list, label, buttons);
    name.focus();
    name.setSelectionRange(0, Math.max(step.name.lastIndexOf('.'), 0) || step.name.length);
  });
}

export function endSave(): void {
  box?.close();
  box = null;
}

/** The folders to go into and the files that are there; choosing a file takes over its name. */
function folderList(
  step: SaveStep,
  name: HTMLInputElement,
  enter: (folder: string) => void,
): HTMLSelectElement {
  const list = document.createElement('select');
  list.size = LIST_ROWS;
  list.ariaLabel = step.folder;
  const folders = [PARENT, ...step.folders].map((folder) => new Option(`${folder}/`, folder));
  const files = step.files.map((file) => new Option(file, file));
  for (const file of files) file.className = 'file';
  list.append(...folders, ...files);
  const openChosen = () => {
    const chosen = folders.find((folder) => folder.selected);
    if (chosen) enter(chosen.value);
  };
  list.addEventListener('change', () => {
    const file = files.find((option) => option.selected);
    if (file) name.value = file.value;
  });
  list.addEventListener('dblclick', openChosen);
  list.addEventListener('keydown', (event) => {
    if (event.key === 'Enter') openChosen();
  });
  return list;
}
