// The document of the application's window: the menu bar, the page in its frame, and the boxes over it.
// The page stands at another address, so it can neither touch nor read any of this.
import { leaveBrowserHabits } from '../bridge/browser-habits.ts';
import type { MenuRole, WindowEvent } from '../bridge/json-channel.ts';
import { createMenuBar } from './menu-bar.ts';
import { ask, chooseFile } from './question-box.ts';
import { chooseSave, endSave } from './save-box.ts';
import { openTextMenu } from './text-menu.ts';
import type { DrawnItem, DrawnMenu, Place, PressedAt, WindowCalls } from './window-calls.ts';

/** What the main process hands to this script. Without a page, the window only shows a message or a question. */
declare const start: { tell(text: string): void; title: string; page: string | null };

const ZOOM_STEPS = [0.5, 0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3];
const ZOOM_KEY = 'zoom';

const tell = (event: WindowEvent) => start.tell(JSON.stringify(event));
const frame = document.createElement('iframe');
const choose = (role: MenuRole) => tell({ kind: 'menu', role });
const menuBar = createMenuBar(document.querySelector('#menus')!, { choose, leave: focusPage });

function setMenus(menus: readonly DrawnMenu[], language: string): void {
  document.documentElement.lang = language;
  menuBar.set(menus);
}

function focusPage(): void {
  frame.focus();
}

function reloadPage(): void {
  if (start.page) frame.contentWindow?.location.replace(start.page);
}

/** The page's zoom is kept by the browser, as for any page. */
function currentZoom(): number {
  const kept = Number(localStorage.getItem(ZOOM_KEY));
  return ZOOM_STEPS.includes(kept) ? kept : 1;
}

function zoomPage(step: -1 | 0 | 1): void {
  const next = step === 0 ? 1 : (ZOOM_STEPS[ZOOM_STEPS.indexOf(currentZoom()) + step] ?? currentZoom());
  localStorage.setItem(ZOOM_KEY, String(next));
  frame.style.zoom = String(next);
}

function pagePlace(): Place {
  const { x, y, width, height } = frame.getBoundingClientRect();
  return { x, y, width, height, zoom: currentZoom() };
}

function openTextMenuAt(items: readonly DrawnItem[], { x, y, inPage }: PressedAt): void {
  const page = inPage ? pagePlace() : { x: 0, y: 0, zoom: 1 };
  openTextMenu(items, { x: page.x + x * page.zoom, y: page.y + y * page.zoom }, choose);
}

const windowCalls: WindowCalls = {
  setMenus,
  toggleMenuFocus: menuBar.toggleFocus,
  openTextMenu: openTextMenuAt,
  focusPage,
  reloadPage,
  zoomPage,
  pagePlace,
  ask,
  chooseFile,
  chooseSave,
  endSave,
  copyText: (text) => navigator.clipboard.writeText(text),
};
Object.assign(globalThis, { windowCalls });

document.title = start.title;
leaveBrowserHabits(tell, true);
if (start.page) {
  // What is not named here is forbidden: new windows, leaving the frame, downloads, the browser's own boxes. Forms are
  // allowed because the page's scripts hear of a submit only then. The page's content policy keeps forms from being
  // sent.
  frame.sandbox.add('allow-scripts', 'allow-same-origin', 'allow-forms');
  frame.src = start.page;
  frame.title = start.title;
  frame.style.zoom = String(currentZoom());
  document.body.append(frame);
  focusPage();
}
tell({ kind: 'ready' });
