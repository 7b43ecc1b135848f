// KiCad's newest stable release, from the listing of its source mirror, where every file carries its SHA-256.

import { isText, type Json, listOf, recordOf } from "@gavrovesk/protocol/json";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { USER_AGENT } from "../download.js";

export interface ReleaseAsset {
  name: string;
  url: string;
  size: number;
  /** Null when the listing publishes none. */
  sha256: string | null;
}

export interface KicadRelease {
  /** "10.0.2" */
  version: string;
  dmg: ReleaseAsset | null;
  exe: { x64: ReleaseAsset | null; arm64: ReleaseAsset | null };
}

export const RELEASE_HOST = "api.github.com";
const LISTING = `https://${RELEASE_HOST}/repos/KiCad/kicad-source-mirror/releases?per_page=30`;

/**
 * A release that was found is kept for six hours, a null for ten minutes, so a lost connection
 * doesn't hide the release for long.
 */
const KEEP_MS = 6 * 3_600_000;
const KEEP_FAILURE_MS = 600_000;

let known: { at: number; release: KicadRelease | null } | undefined;

/** Null when it can't be had. */
export async function kicadRelease(): Promise<KicadRelease | null> {
  // This clock doesn't follow changes to the computer's time, so setting that back can't stretch
  // the life of the kept answer.
  const at = performance.now();
  if (known && at - known.at < (known.release ? KEEP_MS : KEEP_FAILURE_MS)) return known.release;
  const headers = { accept: "application/vnd.github+json", ...USER_AGENT };
  // The ten seconds cover the reading of the body too. Running out of them rejects, and that ends
  // in the catch as null, so callers need no error handling of their own.
  const release = await fetch(LISTING, { headers, signal: AbortSignal.timeout(10_000) })
    .then(async (response) => (response.ok ? pickKicadRelease(await response.json()) : null))
    // no connection, or an answer that is no JSON
    .catch(() => null);
  known = { at, release };
  return release;
}

export function pickKicadRelease(listing: unknown, major = 10): KicadRelease | null {
  // Both anchors matter: for major 10, "10.0.2" passes, while "10.0.2-rc1" and "9.0.7" don't. The
  // draft and prerelease flags are checked besides.
  const stable = new RegExp(`^${major}\\.\\d+\\.\\d+$`);
  const [newest] = listOf(listing)
    .map(recordOf)
    .flatMap(({ tag_name: version, draft, prerelease, assets }) =>
      isText(version) && stable.test(version) && !draft && !prerelease ? [{ version, assets }] : [],
    )
    .sort((a, b) => naturalOrder(b.version, a.version));
  if (!newest) return null;
  const { version } = newest;
  const named = (name: string) => assetOf(listOf(newest.assets).map(recordOf), name);
  return {
    version,
    dmg: named(dmgName(version)),
    exe: { x64: named(`kicad-${version}-x86_64.exe`), arm64: named(`kicad-${version}-arm64.exe`) },
  };
}

export const dmgName = (version: string): string => `kicad-unified-universal-${version}.dmg`;

/**
 * Null when no asset has exactly this name: the empty object then has no size, which fails the
 * first check.
 */
function assetOf(assets: Json[], name: string): ReleaseAsset | null {
  const { size, browser_download_url: url, digest } = assets.find((asset) => asset.name === name) ?? {};
  if (typeof size !== "number" || !isText(url)) return null;
  // A missing digest becomes the text "undefined", which doesn't match and gives null. Hex digits
  // are lowered, so the hash has one spelling.
  return { name, url, size, sha256: /^sha256:([0-9a-f]{64})$/i.exec(String(digest))?.[1]?.toLowerCase() ?? null };
}
