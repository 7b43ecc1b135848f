// Gemini CLI (0.72) takes the design tools only in a folder that it trusts, and there also obeys the settings
// that the folder brings. What the person has told it holds. Where they have said nothing, a project that
// brings no settings is trusted.

import { existsSync, readFileSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { isRecord, type Json, recordOf } from "@gavrovesk/protocol/json";
import type { Env } from "../env.js";
import { isMissing } from "../files.js";
import { canonical, relativeIn, samePath } from "../paths.js";
import type { Harness } from "./types.js";

const VARIABLE = "GEMINI_CLI_TRUST_WORKSPACE";

/** What Gemini CLI obeys in a trusted folder and in those above it. */
const OBEYED = [".gemini", ".agents", ".env"];

/** A program gets the environment with which the hub was started. */
const OUT_OF_ENV = "take that variable away and restart Vesk";

/** The variables to add to `env`, the program's own; and the sentence for the person when it won't trust the folder. */
export function geminiTrust(
  { label, command }: Pick<Harness, "label" | "command">,
  folder: string,
  env: Env,
): { env: Record<string, string>; notice?: string } {
  const untrusted = (why: string, remedy: string) => ({
    env: {},
    notice: `${label} has none of Vesk’s design tools here: it takes them only in a folder that it trusts, and ${why}. To give it the tools, ${remedy}, then start a new chat.`,
  });
  if (env.GEMINI_RESTRICTED_MODE === "true") return untrusted("GEMINI_RESTRICTED_MODE lets it trust none", OUT_OF_ENV);
  if (env[VARIABLE] === "false") return untrusted(`${VARIABLE} lets it trust none`, OUT_OF_ENV);

  const home = env.GEMINI_CLI_HOME || env[process.platform === "win32" ? "USERPROFILE" : "HOME"] || homedir();
  const own = join(home, ".gemini");
  const { folderTrust } = recordOf(readCommented(join(own, "settings.json"))?.security);
  if (env[VARIABLE] === "true" || recordOf(folderTrust).enabled === false) return { env: {} };

  const list = env.GEMINI_CLI_TRUSTED_FOLDERS_PATH || join(own, "trustedFolders.json");
  const rules = readCommented(list);
  if (!rules) return untrusted(`${list} can’t be read`, "mend that file");
  const told = ruleFor(folder, rules);
  if (told === "TRUST_FOLDER" || told === "TRUST_PARENT") return { env: {} };
  const run = `run ${command} in the project’s folder`;
  if (told !== undefined)
    return untrusted("you told it not to trust this one", `${run} and change that with /permissions`);
  const brought = obeyedAround(folder);
  if (brought) return untrusted(`it would then also obey ${brought}`, `${run} and trust the folder`);
  return { env: { [VARIABLE]: "true" } };
}

/** Of the rules that cover a folder, the one with the longest path holds. */
function ruleFor(folder: string, rules: Json): unknown {
  const covering = Object.entries(rules).filter(
    ([path, rule]) => relativeIn(canonical(rule === "TRUST_PARENT" ? dirname(path) : path), canonical(folder)) !== null,
  );
  return covering.sort(([a], [b]) => b.length - a.length)[0]?.[1];
}

/** What lies in the home folder is the person's own. */
function obeyedAround(folder: string): string | undefined {
  const here = samePath(folder, homedir()) ? undefined : OBEYED.map((name) => join(folder, name)).find(existsSync);
  return here ?? (dirname(folder) === folder ? undefined : obeyedAround(dirname(folder)));
}

const TEXT_OR_COMMENT = /("(?:[^"\\]|\\.)*")|\/\/.*|\/\*[\s\S]*?\*\//g;

/** A JSON object that may hold comments: empty without the file, null when it can't be read. */
function readCommented(file: string): Json | null {
  try {
    const value: unknown = JSON.parse(readFileSync(file, "utf8").replace(TEXT_OR_COMMENT, "$1"));
    return isRecord(value) ? value : null;
  } catch (error) {
    return isMissing(error) ? {} : null;
  }
}
