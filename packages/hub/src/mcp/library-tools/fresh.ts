// How long a tool waits for the library's index.

import type { Hub } from "../../hub.js";
import type { LibraryService } from "../../library/service.js";
import { within } from "../../within.js";

/** Agents give up on a call after 60 s, and the first indexing may take longer. */
const INDEX_WAIT_MS = 20_000;

/** The library once its index is up to date, or with what that holds after a while. */
export async function freshLibrary(hub: Hub): Promise<LibraryService> {
  const library = await hub.library();
  await within(library.refresh(), INDEX_WAIT_MS);
  return library;
}
