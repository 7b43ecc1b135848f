// What the file utilities, stream editors, archivers, compressors, PDF tools and `find` write, read from their options the
// way these programs read them.
import { posix } from "node:path";
import { quoteWords } from "../../env.js";
import { type Command, hasLetter, hasOption, optionValue, type Rule, type Steps, withoutValues } from "./command.js";
import { VESK_FOLDER, VESK_NAME } from "./paths.js";
import { type Deed, FD_ACTIONS, FIND_ACTIONS, KEEPS_CONTENT } from "./search.js";
import { writesAnything } from "./writes.js";

// ---- stream editors ----

/** What a sed script writes and runs; undefined when it is none that this reader knows. */
function sedScript(script: string): { files: string[]; commands: string[] } | undefined {
  const files: string[] = [];
  const commands: string[] = [];
  let i = 0;
  const skip = (pattern: RegExp) => {
    pattern.lastIndex = i;
    const text = pattern.exec(script)?.[0] ?? "";
    i += text.length;
    return text;
  };
  /** Past the next delimiter that no backslash escapes. */
  const section = (delimiter: string): boolean => {
    for (; i < script.length; i++) {
      if (script[i] === "\\") i++;
      else if (script[i] === delimiter) return i++ >= 0;
    }
    return false;
  };
  while (i < script.length) {
    skip(/[\s;{}]*/y);
    for (let address = true; address; ) {
      skip(/[\d$,~+!\s]*/y);
      address = script[i] === "/" || script[i] === "\\";
      if (!address) break;
      if (script[i] === "\\") i++;
      if (!section(script[i++]!)) return undefined;
      skip(/[IM]*/y);
    }
    const command = script[i++];
    if (command === undefined) break;
    if (command === "s" || command === "y") {
      const delimiter = script[i++];
      if (!delimiter || !section(delimiter) || !section(delimiter)) return undefined;
      if (command === "y") continue;
      if (skip(/[gpiIMme\d]*/y).includes("e")) commands.push("");
      if (script[i] === "w") files.push(skip(/[^\n]*/y).slice(1));
    } else if (command === "w" || command === "W") {
      files.push(skip(/[^\n]*/y));
    } else if (command === "e") {
      commands.push(skip(/[^\n]*/y));
    } else if ("aic".includes(command)) {
      skip(/(?:\\[\s\S]|[^\\\n])*/y);
    } else if ("rR#".includes(command)) {
      skip(/[^\n]*/y);
    } else if (":btTvlLqQ".includes(command)) {
      skip(/[^;\n}]*/y);
    } else if (!"dDgGhHnNpPxzF=}".includes(command)) {
      return undefined;
    }
  }
  return { files, commands };
}

const sed: Rule = ({ name, args }, steps) => {
  const inPlace = args.some((arg) => /^-[a-zA-Z]*i/.test(arg) || arg.startsWith("--in-place"));
  const scripts: (string | undefined)[] = [];
  const files: string[] = [];
  for (let i = 0; i < args.length; i++) {
    const arg = args[i]!;
    const [, option, value] = /^--(expression|file)=([\s\S]*)$/.exec(arg) ?? [];
    if (/^-[nErsuz]*e$/.test(arg) || arg === "--expression") scripts.push(args[++i]);
    else if (option === "expression") scripts.push(value);
    else if (/^-[nErsuz]*f$/.test(arg) || arg === "--file" || option)
      scripts.push(steps.script(value ?? args[++i] ?? "") ?? "");
    else if (arg === "-i" && /^(?:\.\w+)?$/.test(args[i + 1] ?? "-")) i++;
    else if (!arg.startsWith("-")) files.push(arg);
  }
  if (scripts.length === 0) scripts.push(files.shift());
  for (const script of scripts) {
    if (!script) continue;
    const read = sedScript(script);
    const written = read?.files ?? [...script.matchAll(/(?:^|[^\\a-zA-Z])w\s+([^;\n}]+)/g)].map(([, file]) => file!);
    const targets = written.map((file) => file.replace(/[;\n}][\s\S]*$/, "").trim());
    steps.write(
      targets.filter((file) => !file.startsWith("/dev/std")),
      name,
    );
    for (const command of read?.commands ?? []) {
      if (command.trim()) steps.nested(command, "sh");
      else steps.unlisted(`${name} script that runs commands`);
    }
  }
  return inPlace ? files : undefined;
};

/** How perl reads its leading options. Letters may be joined; some take the rest of their word as a value. */
export function perlOptions(args: readonly string[]): {
  inPlace: boolean;
  code: string[];
  modules: string[];
  rest: string[];
} {
  const code: string[] = [];
  const modules: string[] = [];
  let inPlace = false;
  let i = 0;
  for (; i < args.length && args[i]!.startsWith("-") && args[i] !== "-"; i++) {
    const word = args[i]!;
    if (word === "--") {
      i++;
      break;
    }
    for (let at = 1; at < word.length; at++) {
      const letter = word[at]!;
      if (letter === "i") inPlace = true;
      if (letter === "e" || letter === "E") code.push(word.slice(at + 1) || (args[++i] ?? ""));
      if (letter === "M" || letter === "m") modules.push(`use ${word.slice(at + 1)};`);
      if ("iMmIxCdDeEF".includes(letter)) break;
      // Digits are the value of these two; more letters may follow.
      if (letter === "0" || letter === "l") at += /^(?:x[\da-f]+|[0-7]*)/i.exec(word.slice(at + 1))![0].length;
    }
  }
  return { inPlace, code, modules, rest: args.slice(i) };
}

const perl: Rule = ({ args }) => {
  const { inPlace, rest } = perlOptions(args);
  return inPlace ? rest.filter((arg) => !arg.startsWith("-")) : "pass";
};

// ---- copies, moves, removals ----

/** Options of copies and moves after which a value follows. */
const COPY_VALUES = /^(?:-[a-zA-Z]*S|--suffix)$/;
const INSTALL_VALUES = /^(?:-[a-zA-Z]*[mogS]|--(?:mode|owner|group|suffix))$/;
const RSYNC_VALUES = /^(?:-[a-zA-Z]*[ef]|--(?:rsh|filter|(?:ex|in)clude(?:-from)?|files-from|link-dest|backup-dir))$/;

/** The files and folders that a copy or a move is given. */
function filesOf({ name, args, plain }: Command): string[] {
  const takesValue = name === "install" ? INSTALL_VALUES : name === "rsync" ? RSYNC_VALUES : COPY_VALUES;
  if (!args.some((arg) => takesValue.test(arg))) return plain;
  return args.filter((arg, i) => !arg.startsWith("-") && !takesValue.test(args[i - 1] ?? ""));
}

/** Sources and destination of a copy or a move, and whether an option named the destination as a folder. */
function copied(command: Command): {
  sources: string[];
  destination: string | undefined;
  named: boolean;
} {
  const { name, args } = command;
  const files = filesOf(command);
  const letters =
    name === "rsync" || name === "ditto" ? /^--target-directory$/ : /^(?:-[a-zA-Z]*t|--target-directory)$/;
  const option = args.findIndex((arg) => letters.test(arg) || arg.startsWith("--target-directory="));
  if (option < 0) return { sources: files.slice(0, -1), destination: files.at(-1), named: false };
  const inline = /^--target-directory=([\s\S]*)$/.exec(args[option]!)?.[1];
  const destination = inline ?? args[option + 1];
  const at = inline === undefined && destination !== undefined ? files.indexOf(destination) : -1;
  return { sources: files.filter((_, i) => i !== at), destination, named: true };
}

const copy: Rule = (command, steps) => {
  const { name, args } = command;
  if (name === "install" && hasLetter(args, "d")) return filesOf(command);
  const { sources, destination, named } = copied(command);
  if (destination === undefined || (!named && sources.length === 0)) return [];
  // What is written by the new name changes the old one's file.
  if (name === "ln" && sources.length > 0) steps.unlisted(name, sources);
  const recursive = hasLetter(args, "rRa") || hasOption(args, "--recursive", "--archive");
  if (recursive || name === "rsync" || name === "ditto") steps.write([destination], name, { folder: true });
  if (name === "rsync" && args.some((arg) => arg.startsWith("--delete"))) steps.remove([destination], name);
  if (name === "rsync" && args.includes("--remove-source-files")) steps.remove(sources, name);
  return steps.copies(sources, named ? `${destination}/` : destination);
};

const move: Rule = (command, steps) => {
  const { sources, destination, named } = copied(command);
  steps.remove(sources, command.name);
  if (destination !== undefined && (named || sources.length > 0))
    steps.write(steps.copies(sources, named ? `${destination}/` : destination), command.name);
  if (command.xargs || (sources.length === 0 && !named)) fromElsewhere(command, steps, "moves");
};

/** A program that gets its files from `xargs`, or from nowhere that anybody sees. */
function fromElsewhere({ name, xargs }: Command, steps: Steps, deed: Deed): undefined {
  const what = xargs ? `xargs ${name}` : name;
  if (xargs) steps.unseen(what, deed, steps.piped());
  steps.unlisted(what);
}

const remove: Rule = (command, steps) => {
  steps.remove(command.plain, command.name);
  if (command.xargs || command.plain.length === 0) fromElsewhere(command, steps, "removes");
};

const TOUCH_VALUES = ["-r", "-t", "-d", "-m", "-s", "-A", "--reference", "--date", "--mode", "--size"];
const touch: Rule = ({ args }) => withoutValues(args, TOUCH_VALUES);
const change: Rule = ({ args }) => withoutValues(args, TOUCH_VALUES).slice(1);

const mktemp: Rule = ({ name, args }, steps) => {
  const folder = optionValue(args, "-p", "--tmpdir");
  const [template] = withoutValues(args, ["-p", "--tmpdir", "-t"]);
  if (folder) steps.write([`${folder}/${template ?? "tmp.XXXXXX"}`], name);
  else if (template && !args.includes("-t")) steps.write([template], name);
};

// ---- archives ----

export function tarWrites(args: readonly string[]): { folders: string[]; files: string[] } {
  let mode = "";
  let folder: string | undefined;
  let archive: string | undefined;
  let i = 0;
  const values = (letters: string) => {
    for (const letter of letters) {
      if (letter === "f") archive = args[++i];
      if (letter === "C") folder = args[++i];
    }
  };
  if (/^[a-zA-Z]+$/.test(args[0] ?? "")) {
    mode = args[0]!;
    values(mode);
    i++;
  }
  for (; i < args.length; i++) {
    const arg = args[i]!;
    const [, name, value] = /^--([a-z-]+)(?:=([\s\S]*))?$/.exec(arg) ?? [];
    if (name === "directory") folder = value ?? args[++i];
    else if (name === "file") archive = value ?? args[++i];
    else if (name === "extract" || name === "get") mode += "x";
    else if (name === "create") mode += "c";
    else if (name === "append" || name === "update" || name === "catenate") mode += "r";
    else if (/^-[a-zA-Z]+$/.test(arg)) {
      mode += arg.slice(1);
      values(arg.slice(-1));
    } else {
      const [, letters, option, joined] = /^-([a-zA-Z]*?)([fC])([\s\S]+)$/.exec(arg) ?? [];
      mode += letters ?? "";
      if (option === "f") archive = joined;
      if (option === "C") folder = joined;
    }
  }
  if (mode.includes("x")) return { folders: [folder ?? "."], files: [] };
  const makes = /[cruA]/.test(mode) && archive !== undefined && archive !== "-";
  return { folders: [], files: makes ? [archive!] : [] };
}

const tar: Rule = ({ name, args, plain }, steps) => {
  const { folders, files } = tarWrites(args);
  steps.write(files, name);
  steps.write(folders, name, { folder: true });
  if (args.includes("--remove-files")) steps.remove(plain, name);
  const packer = optionValue(args, "-I", null) ?? optionValue(args, "-F", null);
  if (packer !== null && !/^(?:un)?(?:zstd|gzip|pigz|p?bzip2|xz|lz4|lzip)\b/.test(packer))
    steps.unlisted(`${name} ${packer}`);
};

const unzip: Rule = ({ name, args }, steps) => {
  if (args.some((arg) => /^-(?!d)[a-zA-Z]*[ltvZpcz]/.test(arg))) return;
  const joined = args.findIndex((arg) => /^-[a-z]+d$/.test(arg));
  const folder = joined < 0 ? optionValue(args, "-d", null) : args[joined + 1];
  steps.write([folder ?? "."], name, { folder: true });
};

const zip: Rule = ({ name, args, plain }, steps) => {
  steps.write(plain.slice(0, 1), name);
  if (hasLetter(args, "m") || args.includes("--move")) steps.remove(plain.slice(1), name);
};

const sevenZip: Rule = ({ name, args, plain }, steps) => {
  const [command = "", archive, ...packed] = plain;
  if (command === "x" || command === "e") {
    const folder = args.find((arg) => arg.startsWith("-o"))?.slice(2);
    steps.write([folder || "."], name, { folder: true });
  } else if (["a", "u", "d", "rn"].includes(command)) {
    steps.write([archive], name);
    if (args.includes("-sdel")) steps.remove(packed, name);
  }
};

const PACKED = /\.(?:gz|bz2|xz|zst|lz4|tgz)$/i;

const compress: Rule = ({ name, args, plain }, steps) => {
  if (hasLetter(args, "clt") || hasOption(args, "--stdout", "--to-stdout", "--list", "--test")) return;
  const unpacks = /^(?:un|gunzip|bunzip2)/.test(name) || hasLetter(args, "d") || args.includes("--decompress");
  steps.remove(plain, name);
  steps.write(
    plain.map((file) => (unpacks ? file.replace(PACKED, "") : `${file}.gz`)),
    name,
  );
};

const PATCH_VALUES = [
  ...["-i", "-d", "-o", "-r", "-B", "-z", "-V", "-D", "-F", "-Y", "-g", "-p"],
  ...["--input", "--directory", "--output", "--reject-file"],
];

const patch: Rule = ({ name, args }, steps) => {
  if (hasOption(args, "--dry-run", "--check")) return;
  const output = optionValue(args, "-o", "--output");
  const [file] = withoutValues(args, PATCH_VALUES);
  if (output ?? file) steps.write([output ?? file], name);
  else steps.write([optionValue(args, "-d", "--directory") ?? "."], name, { folder: true });
  const rejects = optionValue(args, "-r", "--reject-file");
  if (rejects !== "-") steps.write([rejects], name);
  if (VESK_NAME.test(steps.text)) steps.veskDocuments(`${name} in ${VESK_FOLDER}`);
};

// ---- programs that write one output ----

const pdftotext: Rule = ({ name, args }, steps) => {
  const input = args.findIndex((arg) => !arg.startsWith("-") && /\.pdf$/i.test(arg));
  if (input < 0) return;
  const output = args.slice(input + 1).find((arg) => arg === "-" || !arg.startsWith("-"));
  if (output !== "-") steps.write([output ?? args[input]!.replace(/\.pdf$/i, ".txt")], name);
};

const lastOfTwo: Rule = ({ name, plain }, steps) => {
  if (plain.length > 1) steps.write(plain.slice(-1), name);
};

/** The first file may be "-" for the input. */
const secondFile: Rule = ({ name, args }, steps) =>
  steps.write([args.filter((arg) => !/^-.|^\+?(?:0x[\da-f]+|\d+)$/i.test(arg))[1]], name);

/** A program that writes nothing but the value of one option. */
const output =
  (short: string | null, long: string | null): Rule =>
  ({ name, args }, steps) =>
    steps.write([optionValue(args, short, long)], name);

const sort: Rule = ({ name, args }, steps) => {
  // "o" may end a word of letters: `sort -uo out.txt`.
  const joined = args.findIndex((arg) => /^-[a-zA-Z]+o$/.test(arg));
  steps.write([joined < 0 ? optionValue(args, "-o", "--output") : args[joined + 1]], name);
};

const yq: Rule = ({ name, args, plain }, steps) => {
  if (args.some((arg) => /^(?:-y?i|--inplace|--in-place)$/.test(arg))) steps.write(plain.slice(1), name);
};

// ---- find ----

const find: Rule = ({ name, args }, steps) => {
  const program = name === "find" ? "find" : "fd";
  const actions = program === "find" ? FIND_ACTIONS : FD_ACTIONS;
  for (const [i, arg] of args.entries()) if (/^-f(?:print0?|printf|ls)$/.test(arg)) steps.write([args[i + 1]], "find");

  const starts = steps.found.flatMap(({ from }) => from);
  const touched: string[] = [];
  const deeds: Deed[] = [];
  let writer = args.includes("-delete") ? "-delete" : undefined;
  if (writer) deeds.push("removes");
  for (let i = 0; i < args.length; i++) {
    if (!actions.includes(args[i]!)) continue;
    const from = i + 1;
    while (i + 1 < args.length && args[i + 1] !== ";" && args[i + 1] !== "+") i++;
    const command = args.slice(from, i + 1);
    // What the action would do to one file that it finds.
    const found = `${starts[0]!.replace(/\/+$/, "")}/found`;
    const writes = steps.read(quoteWords(command.map((word) => word.replaceAll("{}", found))), "sh");
    if (!writesAnything(writes)) continue;
    writer ??= `${args[from - 1]} ${command[0] ?? ""}`;
    touched.push(...writes.files, ...writes.folders, ...writes.removed);
    for (const { paths } of writes.unlisted) touched.push(...(paths.length > 0 ? paths : ["."]));
    const isFound = (path: string) =>
      posix.normalize(path) === posix.normalize(found) && !KEEPS_CONTENT.test(writes.by.get(path) ?? "");
    if (writes.removed.some(isFound)) deeds.push(writes.files.length > writes.removed.length ? "moves" : "removes");
    else if (writes.files.some(isFound)) deeds.push("edits");
    for (const { deed } of writes.unseen) deeds.push(deed);
  }
  if (writer === undefined) return;
  for (const deed of new Set(deeds)) steps.unseen(`${program} ${writer}`, deed, steps.found);
  steps.unlisted(`${program} ${writer}`, [...new Set([...starts, ...touched])]);
};

const rules = (names: string, rule: Rule): [string, Rule][] => names.split(" ").map((name) => [name, rule]);

export const FILE_RULES: readonly [string, Rule][] = [
  ...rules("tee", ({ plain }) => plain),
  ...rules("sed gsed", sed),
  ...rules("perl", perl),
  ...rules("cp install rsync ln ditto", copy),
  ...rules("truncate touch mkdir", touch),
  ...rules("chmod chown chgrp", change),
  ...rules("dd", ({ args }) => args.filter((arg) => arg.startsWith("of=")).map((arg) => arg.slice(3))),
  ...rules("mv", move),
  ...rules("rm rmdir unlink shred", remove),
  ...rules("mktemp", mktemp),
  ...rules("tar bsdtar gtar", tar),
  ...rules("unzip", unzip),
  ...rules("zip", zip),
  ...rules("7z 7za 7zz", sevenZip),
  ...rules("gzip gunzip bzip2 bunzip2 xz unxz zstd unzstd lz4", compress),
  ...rules("patch", patch),
  ...rules("pdftotext", pdftotext),
  ...rules("pdftoppm pdftocairo pdfimages pdfseparate pdfunite", lastOfTwo),
  ...rules("sort", sort),
  ...rules("uniq xxd", secondFile),
  ...rules("base64 iconv", output("-o", "--output")),
  ...rules("tree", output("-o", null)),
  ...rules("less", output("-o", "--log-file")),
  ...rules("history", ({ name, args }, steps) =>
    steps.write([/^-[an]*w|^-a/.test(args[0] ?? "") ? args[1] : null], name),
  ),
  ...rules("xmllint", output(null, "--output")),
  ...rules("yq", yq),
  ...rules("find fd fdfind", find),
];
