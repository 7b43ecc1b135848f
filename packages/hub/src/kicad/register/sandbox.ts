// What the Flatpak's KiCad can see of this machine. A design on a disk that it can't would be read without its sheets,
// and that would pass for an answer.

import { join } from "node:path";
import { shQuote } from "../../env.js";
import { readTextOrNull } from "../../files.js";
import { canonical, relativeIn } from "../../paths.js";
import { FLATPAK_ID, type Host, installationOf, isFlatpak, thisHost } from "./places.js";

/** By KiCad's own manifest on Flathub. */
const SEEN = ["home", "/media", "/run/media"];

/** What a Flatpak does not see of the machine although it is allowed all of it: it has these folders of its own. */
const NEVER_SEEN = /^\/(?:app|bin|boot|dev|etc|lib\w*|proc|root|run|sbin|sys|tmp|usr|var)(?=\/|$)/;

/** Fails with a sentence for a folder that a KiCad can't see. */
export async function mustSee(kicad: { id: string }, folder: string, host: Host = thisHost()): Promise<void> {
  if (!isFlatpak(kicad.id)) return;
  for (const seen of [...SEEN, ...(await allowed(host))]) {
    if (seen === "host" && NEVER_SEEN.test(canonical(folder))) continue;
    const place = seen === "host" ? "/" : seen.replace(/^(?:home|~)(?=\/|$)/, () => host.home);
    if (relativeIn(canonical(place), canonical(folder)) !== null) return;
  }
  throw new Error(
    `KiCad is a Flatpak here and can’t see ${folder}. Keep it in your home folder, or allow KiCad that folder: flatpak override --user --filesystem=${shQuote(folder)} ${FLATPAK_ID}`,
  );
}

/** The folders that the person, or whoever keeps the machine, has allowed in addition. */
async function allowed(host: Host): Promise<string[]> {
  const files = ["flatpak:user", "flatpak:system"].map((place) =>
    readTextOrNull(join(installationOf(place, host), "overrides", FLATPAK_ID)),
  );
  const lists = (await Promise.all(files)).flatMap((text) => /^filesystems=(.*)$/m.exec(text ?? "")?.[1] ?? []);
  return lists
    .flatMap((list) => list.split(";").map((entry) => entry.replace(/:(?:ro|rw|create)$/, "")))
    .filter(Boolean);
}
