// Guards the folders that hold data files: a path from a file must not lead out of the folder it is joined to.

const LEADS_OUT = /^\/|(?:^|\/)\.\.(?:\/|$)|[\\:\0]/;

/** Whether a path with "/" between its parts stays below the folder it is joined to, on any system. */
export function staysInside(path: string): boolean {
  return !LEADS_OUT.test(path);
}
