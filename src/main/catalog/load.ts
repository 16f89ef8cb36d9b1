// Loads the code that shows a match, each function compiled along with its module.
import { setFlagsFromString } from 'node:v8';

/**
 * V8 leaves a function uncompiled until its first call, and Node's compile cache holds only what was compiled when the
 * module was loaded. Each process would compile some 200 functions while the player waits for the first match. A module
 * that was loaded before stays as it is: a program that shows matches gets this code from here, before anything else
 * imports it.
 */
export async function loadMatchCode() {
  setFlagsFromString('--no-lazy');
  try {
    const [{ createCatalog }, { createCatalogView }, { decorateDetail, decorateSummary }] = await Promise.all(
      [import('@orvane/catalog'), import('./view.ts'), import('./decorate.ts')],
    );
    return { createCatalog, createCatalogView, decorateDetail, decorateSummary };
  } finally {
    setFlagsFromString('--lazy');
  }
}
