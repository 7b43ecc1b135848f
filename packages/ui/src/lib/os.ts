// The person's operating system, as far as words and paths depend on it.

export type OsKind = "mac" | "windows" | "other";

export function osKind(userAgent = ""): OsKind {
  if (userAgent.includes("Mac")) return "mac";
  return userAgent.includes("Win") ? "windows" : "other";
}

export const OS_KIND = osKind(globalThis.navigator?.userAgent);

export const revealLabel = OS_KIND === "mac" ? "Show in Finder" : "Show in folder";

/** The path with the home folder as "~". */
export const homeRelative = (path: string): string =>
  path.replace(/^\/(?:Users|home)\/[^/]+/, "~").replace(/^[a-z]:[\\/]Users[\\/][^\\/]+/i, "~");

/** The last segment of a path of any system. */
export const baseName = (path: string): string => path.split(/[\\/]/).findLast(Boolean) ?? path;
