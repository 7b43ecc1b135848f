// Finds ngspice's shared library: the one that the person chose, else KiCad's own, else the system's.

import { existsSync, readdirSync } from "node:fs";
import { dirname, isAbsolute, join, resolve } from "node:path";
import { plainOrder } from "@gavrovesk/protocol/order";
import type { Env } from "../../env.js";
import { isFlatpak } from "../../kicad/register/places.js";
import type { Kicad } from "../../kicad/register.js";

export interface NgspiceInstall {
  lib: string;
  /** XSPICE's ".cm" files. Without them a POLY source fails. */
  codemodels: string[];
}

export const ENGINE_FAILED =
  "The KiCad simulator (ngspice) was not found. Install KiCad 9 or later; on Linux, install the ngspice package (libngspice0).";

const IN_FLATPAK =
  "This KiCad is a Flatpak: its ngspice library is inside the sandbox and Vesk cannot load it from outside. Install ngspice from your distribution’s packages (Settings › Setup), or set GAVROVESK_NGSPICE to a libngspice.so.0 outside the sandbox.";

/** Where a library may be, and the folders that may hold its code models. */
type Candidate = [lib: string, codemodels: string[]];

/**
 * Shared by the whole process. `Engine` keeps its last find, so a change here reaches it only
 * after `reset` or with another KiCad.
 */
let override: string | null = null;

/** The library chosen in Settings. GAVROVESK_NGSPICE wins over it. */
export function useNgspiceOverride(lib: string | null): void {
  override = lib;
}

export function findNgspice(
  kicad: Pick<Kicad, "id"> | null,
  env: Env = process.env,
  platform: NodeJS.Platform = process.platform,
): NgspiceInstall | null {
  // An empty variable counts as unset. A chosen library is the sole candidate: if its file doesn't
  // exist the result is null, with no fall back to the other places.
  const chosen = env.GAVROVESK_NGSPICE || override;
  const found = (chosen ? [around(chosen)] : candidates(kicad, platform)).find(([lib]) => existsSync(lib));
  if (!found) return null;
  // The first folder with any ".cm" file supplies them all; folders are never mixed. With none,
  // the library still counts as found, with an empty list.
  return { lib: found[0], codemodels: found[1].map(codeModelsIn).find((files) => files.length > 0) ?? [] };
}

/** Why this KiCad's ngspice can't be used, where that is known. */
export const ngspiceWhy = (kicad: Pick<Kicad, "id"> | null): string | null =>
  kicad && isFlatpak(kicad.id) ? IN_FLATPAK : null;

function around(chosen: string): Candidate {
  const lib = resolve(chosen);
  // For /opt/x/bin/libngspice.so.0 these are /opt/x/bin/ngspice, /opt/x/ngspice and
  // /opt/x/lib/ngspice.
  return [lib, ["ngspice", "../ngspice", "../lib/ngspice"].map((folder) => join(dirname(lib), folder))];
}

function candidates(kicad: Pick<Kicad, "id"> | null, platform: NodeJS.Platform): Candidate[] {
  // Null for a Flatpak as well, which leaves only the places that don't depend on KiCad's path.
  const cli = kicad && !ngspiceWhy(kicad) ? kicad.id : null;
  if (platform === "darwin") {
    // The lazy match ends at the outermost bundle:
    // /Applications/KiCad.app/Contents/MacOS/kicad-cli gives /Applications/KiCad.app. A path
    // without one adds no folder.
    const bundles = [cli?.match(/^.*?\.app(?=\/|$)/)?.[0] ?? []].flat();
    const folders = [...bundles.map((app) => join(app, "Contents/PlugIns/sim")), "/opt/homebrew/lib", "/usr/local/lib"];
    return folders.map((folder) => [join(folder, "libngspice.0.dylib"), [join(folder, "ngspice")]]);
  }
  if (platform === "win32") {
    if (cli === null) return [];
    const bin = dirname(cli);
    const codemodels = [join(bin, "../lib/ngspice"), join(bin, "ngspice")];
    return ["libngspice-0.dll", "ngspice.dll"].map((name) => [join(bin, name), codemodels]);
  }
  // Two levels up from the program: /opt/kicad/bin/kicad-cli gives /opt/kicad. A bare command name
  // has no folder to start from.
  const own = cli !== null && isAbsolute(cli) ? [dirname(dirname(cli))] : [];
  const below = ["lib/x86_64-linux-gnu", "lib/aarch64-linux-gnu", "lib64", "lib"];
  // For /usr/bin/kicad-cli both prefixes are /usr, and the set keeps one. KiCad's own comes first,
  // so its library wins over the system's.
  const prefixes = [...new Set([...own, "/usr"])];
  const folders = [...prefixes.flatMap((prefix) => below.map((lib) => join(prefix, lib))), "/usr/local/lib"];
  const codemodels = [...folders.map((folder) => join(folder, "ngspice")), "/usr/lib/ngspice"];
  // The folder beside the library is tried first, then those of all the others, so a library may
  // get code models from another prefix.
  return folders.map((folder) => [join(folder, "libngspice.so.0"), [join(folder, "ngspice"), ...codemodels]]);
}

function codeModelsIn(folder: string): string[] {
  try {
    const names = readdirSync(folder).filter((name) => name.endsWith(".cm"));
    // Sorted, since the order in which a folder is read isn't guaranteed.
    return names.sort(plainOrder).map((name) => join(folder, name));
  } catch {
    return []; // no such folder
  }
}
