// What PowerShell's cmdlets and the Windows copy, link and extract tools write.
import { type Command, copyTargets, type Rule } from "./command.js";
import { lastName } from "./paths.js";
import type { Deed } from "./search.js";

/**
 * Decides how `cmdlet` finds its targets: `content` has a path and then a text, `copy` has sources
 * and a destination, `paths` has nothing but paths, and `download` writes only what an option
 * names.
 */
type Kind = "content" | "copy" | "paths" | "download";

const PS_WRITERS: readonly [names: string, kind: Kind, deed: Deed][] = [
  ["set-content sc add-content ac", "content", "edits"],
  ["copy-item cpi copy cp", "copy", "edits"],
  ["out-file tee-object tee new-item ni clear-content clc", "paths", "edits"],
  ["remove-item ri rm rmdir rd del erase", "paths", "removes"],
  ["move-item mi mv move rename-item rni ren rename", "paths", "moves"],
  ["invoke-webrequest iwr invoke-restmethod irm curl wget", "download", "edits"],
];

const PS_SWITCHES =
  "force recurse nonewline passthru whatif confirm append noclobber container asbytestream verbose debug".split(" ");
const PS_VALUES = (
  "path literalpath filepath destination newname name filter include exclude value encoding itemtype stream credential " +
  "outfile uri method body headers"
).split(" ");

/** Whether a parameter takes no value. A start that both kinds share counts as taking one. */
function psSwitch(word: string): boolean {
  // PowerShell accepts shortened parameter names. `-r` fits only `recurse` and is a switch; `-f`
  // fits `force` but also `filter`, so it takes a value, as does a name that neither list knows.
  const start = word.slice(1).toLowerCase();
  const begins = (name: string) => name.startsWith(start);
  return PS_SWITCHES.some(begins) && !PS_VALUES.some(begins);
}

/** A cmdlet's parameters by name, and its other arguments, each a list of values. */
function parameters({ args, listed }: Command): { named: { name: string; values: string[] }[]; groups: string[][] } {
  // `open` is the same array as the values of the latest named parameter, so pushing to it extends
  // that parameter. It is undefined after a bare argument or a switch.
  const named: { name: string; values: string[] }[] = [];
  const groups: string[][] = [];
  let open: string[] | undefined;
  for (let i = 0; i < args.length; i++) {
    const arg = args[i]!;
    const joined = /^-(\w+):([\s\S]*)$/.exec(arg);
    // A word after a comma joins the list before it: `del a,b c` gives the groups [a, b] and [c],
    // and `-Path a,b` gives one parameter with two values.
    if (listed[i] && i > 0) {
      const list = open ?? groups.at(-1);
      if (list) list.push(arg);
      else groups.push([arg]);
    } else if (!arg.startsWith("-")) {
      groups.push([arg]);
      open = undefined;
    } else if (joined) {
      open = [joined[2]!];
      named.push({ name: joined[1]!.toLowerCase(), values: open });
    } else if (!psSwitch(arg) && args[i + 1] !== undefined && !args[i + 1]!.startsWith("-")) {
      open = [args[++i]!];
      named.push({ name: arg.slice(1).toLowerCase(), values: open });
    } else {
      open = undefined;
    }
  }
  return { named, groups };
}

const cmdlet =
  (kind: Kind, deed: Deed): Rule =>
  (command, steps) => {
    const { word } = command;
    const { named, groups } = parameters(command);
    const valuesOf = (...starts: string[]) =>
      named
        .filter((parameter) => starts.some((start) => parameter.name.startsWith(start)))
        .flatMap(({ values }) => values);
    // Matched by beginnings, so `-Dest` counts as a destination. `fi` takes in both `-FilePath`
    // and `-Filter`; `-Value` and `-Encoding` stay out, as they name no file.
    const paths = valuesOf("p", "l", "fi", "d", "n", "inc");
    let targets: string[];
    if (kind === "download") {
      // Without `-OutFile` the response goes down the pipeline, so no target is normal here and
      // the check for piped paths leaves downloads out.
      targets = valuesOf("o");
    } else if (kind === "copy") {
      const given = valuesOf("p", "l");
      const sources = given.length > 0 ? given : (groups[0] ?? []);
      // Once the source is named, the first bare group is the destination: `-Path a out` takes
      // `out` from group 0, while `copy a,b out` takes it from group 1.
      const destination = valuesOf("d")[0] ?? groups[given.length > 0 ? 0 : 1]?.[0];
      targets = destination === undefined ? [] : steps.copies(sources, destination);
    } else if (kind === "content") {
      // The second bare argument is the text to write, so `sc a.txt hello` has just `a.txt` as a
      // target.
      targets = paths.length > 0 ? paths : (groups[0] ?? []);
    } else {
      targets = [...paths, ...groups.flat()];
    }
    // With no path in the arguments, as in `Get-ChildItem | Remove-Item`, the targets come from
    // the command before the pipe.
    if (targets.length === 0 && kind !== "download") {
      const what = `${word} with paths from a pipeline`;
      steps.unlisted(what);
      steps.unseen(what, deed, steps.piped());
    }
    if (deed === "edits") steps.write(targets, word);
    else steps.remove(targets, word, deed);
    // What is moved into a folder keeps its name there.
    if (deed === "moves" && targets.length > 1) steps.write(steps.copies(targets.slice(0, -1), targets.at(-1)!), word);
  };

/**
 * Each name and alias becomes a key of its own, in lower case.
 */
export const PS_RULES: ReadonlyMap<string, Rule> = new Map(
  PS_WRITERS.flatMap(([names, kind, deed]) => names.split(" ").map((name) => [name, cmdlet(kind, deed)])),
);

// ---- Windows tools ----

const SWITCH = /^\/\/?([A-Za-z?][\w-]*)(?::[\s\S]*)?$/;

const windowsTool: Rule = ({ name, args }, steps) => {
  const words = args.filter((arg) => !SWITCH.test(arg));
  // Holds undefined for arguments that are no switch. `/MIR` and `//MIR` both give `mir`, and
  // `/LOG:x` gives `log`; Git Bash needs the double slash to keep from turning a switch into a
  // path.
  const switches = args.map((arg) => SWITCH.exec(arg)?.[1]?.toLowerCase());
  const has = (...names: string[]) => names.some((option) => switches.includes(option));
  // The first word is the new link; the second is what it points to, which stays as it is.
  if (name === "mklink") return steps.write(words.slice(0, 1), name);
  if (name === "robocopy") {
    const [source, destination] = words;
    if (destination !== undefined) {
      steps.write([destination], name, { folder: true });
      // Both switches delete from the destination what the source does not have, so this is a
      // removal on top of the write.
      if (has("mir", "purge")) steps.remove([destination], name);
    }
    // These two delete the source files after copying them.
    if (source !== undefined && has("mov", "move")) steps.remove([source], name);
    return;
  }
  // A single word is the source, and the copy goes to the current folder.
  const destination = words.length > 1 ? words.at(-1)! : ".";
  const sources = words.length > 1 ? words.slice(0, -1) : words;
  steps.write(words.length > 0 ? steps.copies(sources, destination) : copyTargets(sources, destination), name);
  // `out`, `..` and `lib/` count as folders, `a.txt` as a file. With `/s` or `/e` whole trees are
  // copied, so the destination is a folder whatever its name.
  const folder = /[/\\]$|^\.\.?$/.test(destination) || !lastName(destination).includes(".") || has("s", "e");
  if (folder) steps.write([destination], name, { folder: true });
};

export const WINDOWS_RULES: ReadonlyMap<string, Rule> = new Map(
  ["xcopy", "robocopy", "mklink", "replace", "expand"].map((name) => [name, windowsTool]),
);
