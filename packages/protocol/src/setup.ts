// What is missing on this computer before agents can design.

export interface SetupRowState {
  group: string;
  dot: string;
}

export const agentReady = (row: SetupRowState): boolean => row.group === "agents" && row.dot === "ready";

/** The state of a program that is there and does not answer. */
export const NOT_WORKING = "Not working";

/** The state of a KiCad that is there, and that the work can't be done with. */
export const TOO_OLD = "Too old";

/** Why something can't be done without KiCad. */
export const NO_KICAD_CLI =
  "kicad-cli not found. Install KiCad 9 or later, or start the hub with GAVROVESK_KICAD_CLI set to a kicad-cli.";

/** Required programs that are missing, and one more when none of the agents is ready. */
export function setupCount(rows: readonly SetupRowState[]): number {
  const missing = rows.filter((row) => row.group === "required" && row.dot === "missing").length;
  const noAgent = rows.some((row) => row.group === "agents") && !rows.some(agentReady);
  return missing + (noAgent ? 1 : 0);
}

/** Named on the button that installs it, in the setup and on the Fab stage. */
export const KIKIT_ORIGIN = { licence: "MIT", host: "pypi.org" };

/** Where the program that installs it comes from, told beside that. */
export const UV_SOURCE = "github.com for uv, if there is none on the PATH";
