// Stands in the place of a page that could not be served, and says why.
import { errorMessage } from '@orvane/base';
import type { Serve, ServedFile } from './shell.ts';

/** Always answers the request for the page itself: a document that fails would be loaded again and again. */
export function orFailurePage(serve: Serve, onFailure: (problem: string) => void): Serve {
  return async (path) => {
    if (!/^\/(\?|$)/.test(path)) return serve(path);
    let problem: string;
    try {
      const page = await serve(path);
      if (page !== null && page.body.length > 0) return page;
      problem = page === null ? 'Its file is missing.' : 'Its file is empty.';
    } catch (error) {
      problem = errorMessage(error);
    }
    onFailure(problem);
    return failurePage(problem);
  };
}

function failurePage(problem: string): ServedFile {
  const words = problem.replaceAll('&', '&amp;').replaceAll('<', '&lt;');
  const body = `<!doctype html>
<html lang="en">
  <meta name="color-scheme" content="light dark" />
  <title>Orvane cannot show its page</title>
  <style>
    body { max-width: 560px; margin: 18vh auto; padding: 0 24px; font: 14px/1.5 system-ui, sans-serif; }
    h1 { font-size: 20px; }
    p { overflow-wrap: anywhere; }
  </style>
  <h1>Orvane cannot show its page</h1>
  <p>${words}</p>
  <p>Press F5 to try again. If this does not help, start Orvane again.</p>
</html>`;
  return { type: 'text/html', body };
}
