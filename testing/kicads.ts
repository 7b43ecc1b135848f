// Made-up KiCads, for tests in which none runs.

import type { Kicad, Register } from "@gavrovesk/hub/kicad/register";

/**
 * A KiCad by the path of its kicad-cli; one below "/kicad/" has the version that its path tells, others don't answer.
 */
export function kicadAt(path: string): Kicad {
  const version = /^\/kicad\/(.*)/.exec(path)?.[1] ?? "";
  const command = (file: string) => ({ file, args: [] });
  const settings = `/settings/${version.replace(/\.\d+$/, "")}`;
  return {
    id: path,
    version,
    stamp: "",
    cli: command(path),
    editors: { kicad: command("/k/kicad"), pcbnew: command("/k/pcbnew"), eeschema: command("/k/eeschema") },
    python: version === "" ? null : command("/bin/python3"),
    settings,
    data: settings,
    stock: null,
    scratch: "/tmp",
  };
}

/** A register with these KiCads, the newest first; `chosen` tells the person's choice. */
export const registerOf = (found: readonly Kicad[], chosen: () => string | undefined = () => undefined): Register => ({
  all: async () => found.filter(({ version }) => version !== ""),
  async current() {
    const path = chosen();
    return path ? kicadAt(path) : (found[0] ?? null);
  },
  forBoard: async () => found[0] ?? null,
  named: async (path) => kicadAt(path),
  refresh: async () => {},
  onChange: () => {},
});
