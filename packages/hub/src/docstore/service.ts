// What the services that keep a project document share.

/** What a document's service asks about the design; null when that fails. */
export async function ifKnown<T>(ask: () => Promise<T> | undefined): Promise<T | null> {
  try {
    return (await ask()) ?? null;
  } catch {
    // No design, no KiCad, or a schematic that it can't read: a document works without.
    return null;
  }
}
