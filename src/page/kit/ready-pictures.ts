// Loads the pictures of all matches while the player still looks at the list: each that a match has to ask for
// when it is opened keeps it from being drawn.

/** The list itself comes first, with all that the player does at once. */
const START_MS = 1000;
/** So many at once: what the player asks for meanwhile never waits behind more. */
const TOGETHER = 6;
/** The browser has a picture ready as long as somebody holds it. */
const held: HTMLImageElement[] = [];

export async function readyPictures(addresses: readonly string[]): Promise<void> {
  await new Promise((resolve) => setTimeout(resolve, START_MS));
  for (let at = 0; at < addresses.length; at += TOGETHER) {
    await new Promise((resolve) => requestIdleCallback(resolve));
    await Promise.all(addresses.slice(at, at + TOGETHER).map(hold));
  }
}

/** Settles also for a picture that does not load: whoever shows it has something in its place. */
async function hold(address: string): Promise<void> {
  const picture = new Image();
  await new Promise((resolve) => {
    picture.onload = resolve;
    picture.onerror = resolve;
    picture.src = address;
  });
  held.push(picture);
}
