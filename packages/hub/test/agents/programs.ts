// Stand-ins that answer what the real agent programs answer when they are asked about themselves.

import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { scratch } from "../../../../testing/kicad.js";

/**
 * printf repeats its format for each argument, so both objects get a line of their own, and %s
 * leaves the escaped line break inside the JSON as it is.
 */
const claude = (model: string, name: string) => `printf '%s\\n' \\
  '{"type":"system","subtype":"init","model":"${model}"}' \\
  '{"type":"result","subtype":"success","result":"Current model: \`${name}\`\\nUsage: /model <name>. Available: sonnet, opus, sonnet[1m], opusplan, default, or a full model ID."}'`;

/** By program and its arguments, as shell patterns: what it does. */
const ANSWERS: Record<string, Record<string, string>> = {
  claude: {
    "--version": "echo '2.1.358 (Claude Code)'",
    "auth status": `[ -z "$CLAUDE_SIGNED_OUT" ] || [ -e "$0.account" ] || { echo '{ "loggedIn": false }'; exit 1; }; echo '{ "loggedIn": true, "authMethod": "claude.ai", "apiProvider": "firstParty", "subscriptionType": "max" }'; exit 1`,
    "auth logout": "echo 'Failed: \n no network' >&2; exit 1",
    "auth login": 'touch "$0.account"',
    "-p */model*sonnet[[]1m]": claude("claude-sonnet-5-6[1m]", "Sonnet 5.6"),
    "-p */model*sonnet": claude("claude-sonnet-5-6", "Sonnet 5.6"),
    "-p */model*opus": claude("claude-opus-5-6", "Opus 5.6"),
  },
  "codex-acp": {
    "--version": "echo 'no terminal' >&2; exit 2",
    "cli login status": "printf 'WARNING: a\\n\\033[1mLogged in using ChatGPT\\033[0m\\n' >&2",
  },
  copilot: {
    "--version": `exec '${process.execPath}' --input-type=module -e "import { no } from 'node:zlib'"`,
  },
  opencode: {
    "--version": "echo 1.19.5",
    "auth list": `printf '┌  Credentials \\033[90m~/auth.json\\n│\\n●  Anthropic \\033[90moauth\\n●  OpenRouter \\033[90mapi\\n└  2 credentials\\n\\n┌  Environment\\n●  Mistral \\033[90mMISTRAL_API_KEY\\n'`,
    "auth logout openrouter": "exit 0",
    models:
      "printf 'opencode/big-pickle\\nopenrouter/~anthropic/claude-opus-latest\\nanthropic/claude-opus-5-6\\nanthropic/claude-haiku-4-5-20251001\\nmy-box/m1\\n'",
  },
};

/** Puts the stand-ins on the search path; answers what they were asked so far. */
export function installPrograms(): () => string[] {
  const bin = scratch();
  const log = join(bin, "log");
  // Created before a program runs, so that the log can be read even when nothing was asked; the
  // answer is then a list with one empty text.
  writeFileSync(log, "");
  for (const [program, answers] of Object.entries(ANSWERS)) {
    // Spaces are escaped because a bare one would be a syntax error in a case pattern, while stars
    // and brackets keep their meaning: "[[]1m]" matches the literal "[1m]".
    const cases = Object.entries(answers).map(([args, does]) => `${args.replaceAll(" ", "\\ ")}) ${does};;`);
    // The question is logged before it is matched, so one without an answer is in the log too; it
    // ends with status 9 and no output.
    const script = `#!/bin/sh\necho "${program} $*" >> ${log}\ncase "$*" in\n${cases.join("\n")}\n*) exit 9;;\nesac\n`;
    // Without the execute bit the search path would pass over the file.
    writeFileSync(join(bin, program), script, { mode: 0o755 });
  }
  process.env.PATH = `${bin}:${process.env.PATH}`;
  return () => readFileSync(log, "utf8").trim().split("\n");
}
