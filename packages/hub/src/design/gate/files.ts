// What the file utilities, stream editors, archivers, compressors, PDF tools and `find` write, read from their options
// the way these programs read them.
import { posix } from "node:path";
import { quoteWords } from "../../env.js";
import { type Command, type Given, type GivenRule, given, type Rule, rules, type Steps, wordSet } from "./command.js";
import { VESK_FOLDER, VESK_NAME } from "./paths.js";
import { type Deed, FD_ACTIONS, FIND_ACTIONS, KEEPS_CONTENT, PLACEHOLDERS } from "./search.js";
import { writesAnything } from "./writes.js";

// ---- stream editors ----

/** What a sed script writes and runs; undefined when it is none that this reader knows. */
function sedScript(script: string): { files: string[]; commands: string[] } | undefined {
  // Both lists are filled in one walk over the script, with `i` as the position that the two
  // helpers and the main loop share. An empty entry in `commands` stands for a command that exists
  // only when sed runs.
  const files: string[] = [];
  const commands: string[] = [];
  let i = 0;
  // The patterns need the `y` flag: it makes them match exactly at `i` rather than further on.
  // Without a match nothing is skipped and the answer is "".
  const skip = (pattern: RegExp) => {
    pattern.lastIndex = i;
    const text = pattern.exec(script)?.[0] ?? "";
    i += text.length;
    return text;
  };
  /** Past the next delimiter that no backslash escapes. */
  const section = (delimiter: string): boolean => {
    // A backslash moves `i` twice, so in `a\/b/` the first slash is passed over and the second one
    // ends the section. The position is then behind the delimiter; false means that the script
    // ended first.
    for (; i < script.length; i++) {
      if (script[i] === "\\") i++;
      else if (script[i] === delimiter) return i++ >= 0;
    }
    return false;
  };
  while (i < script.length) {
    skip(/[\s;{}]*/y);
    // In `/a/,/b/d` the first round passes `/a/`, the second the comma and `/b/`, and the third
    // finds `d` and stops.
    for (let address = true; address; ) {
      skip(/[\d$,~+!\s]*/y);
      address = script[i] === "/" || script[i] === "\\";
      if (!address) break;
      // After a backslash the next character is the address's own delimiter, as in `\%a/b%d`.
      if (script[i] === "\\") i++;
      if (!section(script[i++]!)) return undefined;
      skip(/[IM]*/y);
    }
    const command = script[i++];
    if (command === undefined) break;
    if (command === "s" || command === "y") {
      const delimiter = script[i++];
      // Two sections follow the opening delimiter: for `s` the pattern and the replacement, for
      // `y` the two sets of characters.
      if (!delimiter || !section(delimiter) || !section(delimiter)) return undefined;
      if (command === "y") continue;
      // With the `e` flag sed runs the text that the replacement produced, which can't be known
      // here, hence the empty entry.
      if (skip(/[gpiIMme\d]*/y).includes("e")) commands.push("");
      // The flags stop before `w`, since a file name follows it. In `s/a/b/w out.txt` the slice
      // drops the `w`; the caller trims the space.
      if (script[i] === "w") files.push(skip(/[^\n]*/y).slice(1));
    } else if (command === "w" || command === "W") {
      files.push(skip(/[^\n]*/y));
    } else if (command === "e") {
      // A bare `e` runs the line that sed is working on, and leaves a blank entry like the flag of
      // `s`.
      commands.push(skip(/[^\n]*/y));
    } else if ("aic".includes(command)) {
      // A backslash takes the next character along, even a line break, so further lines of an
      // inserted text are not read as commands.
      skip(/(?:\\[\s\S]|[^\\\n])*/y);
    } else if ("rR#".includes(command)) {
      skip(/[^\n]*/y);
    } else if (":btTvlLqQ".includes(command)) {
      // Labels and exit codes end at a semicolon, too, unlike file names and comments, so the
      // commands after them are still read.
      skip(/[^;\n}]*/y);
    } else if (!"dDgGhHnNpPxzF=}".includes(command)) {
      // Past an unknown letter the position means nothing any more. The whole reading is given up,
      // and the caller looks for `w` by pattern instead.
      return undefined;
    }
  }
  return { files, commands };
}

const sed: Rule = ({ name, args }, steps) => {
  const inPlace = args.some((arg) => /^-[a-zA-Z]*i/.test(arg) || arg.startsWith("--in-place"));
  const scripts: (string | undefined)[] = [];
  const files: string[] = [];
  // In `-i .bak s/a/b/ x.txt` the word after `-i` is passed over as a suffix, which leaves
  // `s/a/b/` and `x.txt` in `files`. Without that the suffix would be taken for the script.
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
  // Only when no option gave a script is the first plain word the script; it must leave `files`,
  // or it would count as a file edited in place.
  if (scripts.length === 0) scripts.push(files.shift());
  for (const script of scripts) {
    if (!script) continue;
    const read = sedScript(script);
    // For a script that `sedScript` gave up on, whatever follows a lone `w` and white space counts
    // as a file.
    const written = read?.files ?? [...script.matchAll(/(?:^|[^\\a-zA-Z])w\s+([^;\n}]+)/g)].map(([, file]) => file!);
    steps.write(
      written.map((file) => file.replace(/[;\n}][\s\S]*$/, "").trim()),
      name,
    );
    // A command with text is read as shell text of its own, so its writes are recorded by name. A
    // blank one can only be noted as running something unknown.
    for (const command of read?.commands ?? []) {
      if (command.trim()) steps.nested(command, "sh");
      else steps.unlisted(`${name} script that runs commands`);
    }
  }
  // What the scripts write is recorded by now in either case; the input files change only when
  // edited in place.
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
  // A lone "-" ends the options, as it names the standard input. `i` outlives the loop because
  // `rest` begins where it stops.
  for (; i < args.length && args[i]!.startsWith("-") && args[i] !== "-"; i++) {
    const word = args[i]!;
    if (word === "--") {
      i++;
      break;
    }
    // `-0777ne CODE` goes from `0` past its digits to `n`, then to `e`, which has nothing left in
    // its word and takes the next one.
    for (let at = 1; at < word.length; at++) {
      const letter = word[at]!;
      if (letter === "i") inPlace = true;
      if (letter === "e" || letter === "E") code.push(word.slice(at + 1) || (args[++i] ?? ""));
      if (letter === "M" || letter === "m") modules.push(`use ${word.slice(at + 1)};`);
      // These letters use up their word, so the suffix in `-i.bak` is not read as more options.
      // The break has to come after the tests above, which still need the letter.
      if ("iMmIxCdDeEF".includes(letter)) break;
      // Digits are the value of these two; more letters may follow.
      if (letter === "0" || letter === "l") at += /^(?:x[\da-f]+|[0-7]*)/i.exec(word.slice(at + 1))![0].length;
    }
  }
  return { inPlace, code, modules, rest: args.slice(i) };
}

const perl: Rule = ({ args }) => {
  const { inPlace, rest } = perlOptions(args);
  // Code that doesn't edit in place may still write files by itself, so the command goes on to the
  // later rules.
  return inPlace ? rest.filter((arg) => !arg.startsWith("-")) : "pass";
};

// ---- copies, moves, removals ----

/** Sources and destination of a copy or a move, and whether an option named the destination as a folder. */
function copied({ files, values }: Given): { sources: string[]; destination: string | undefined; named: boolean } {
  // With `-t out a b` both plain words are sources; in `a b out` the last one is the destination.
  // A single word without `-t` gives a destination and no sources, which callers must check.
  const [folder] = values("-t", "--target-directory");
  if (folder !== undefined) return { sources: files, destination: folder, named: true };
  return { sources: files.slice(0, -1), destination: files.at(-1), named: false };
}

const copy: GivenRule = (command, steps) => {
  const { name, args, files, has } = command;
  // With `-d`, `install` makes folders, and each plain word is one of them.
  if (name === "install" && has("-d")) return files;
  const { sources, destination, named } = copied(command);
  if (destination === undefined || (!named && sources.length === 0)) return [];
  // What is written by the new name changes the old one's file.
  if (name === "ln" && sources.length > 0) steps.unlisted(name, sources);
  const recursive = has("-r", "-R", "-a", "--recursive", "--archive");
  // These copies can bring whole trees, so the destination is also recorded as a folder that gets
  // files of unknown names.
  if (recursive || name === "rsync" || name === "ditto") steps.write([destination], name, { folder: true });
  // The prefix also covers forms such as `--delete-after`; they remove files in the destination
  // that the source lacks.
  if (name === "rsync" && args.some((arg) => arg.startsWith("--delete"))) steps.remove([destination], name);
  if (has("--remove-source-files")) steps.remove(sources, name);
  // The added slash makes a relative destination count as a folder: `cp -t out a.txt` gives
  // `out/a.txt`, not `out`.
  return steps.copies(sources, named ? `${destination}/` : destination);
};

const move: GivenRule = (command, steps) => {
  const { sources, destination, named } = copied(command);
  // The deed tells a move from a deletion: a history folder whose files no search lists can still
  // be moved away as a whole.
  steps.remove(sources, command.name, "moves");
  if (destination !== undefined && (named || sources.length > 0))
    steps.write(steps.copies(sources, named ? `${destination}/` : destination), command.name);
  // With `xargs` the visible words are not the full list, even where sources are named, so this is
  // recorded on top of them.
  if (command.xargs || (sources.length === 0 && !named)) fromElsewhere(command, steps, "moves");
};

/** A program that gets its files from `xargs`, or from nowhere that anybody sees. */
function fromElsewhere({ name, xargs }: Command, steps: Steps, deed: Deed): undefined {
  const what = xargs ? `xargs ${name}` : name;
  // The pipeline's searches tell which files `xargs` may pass on, as in `find . -name "*.txt" |
  // xargs rm`. The note below has no paths and applies with or without `xargs`.
  if (xargs) steps.unseen(what, deed, steps.piped());
  steps.unlisted(what);
}

const remove: Rule = (command, steps) => {
  steps.remove(command.plain, command.name);
  if (command.xargs || command.plain.length === 0) fromElsewhere(command, steps, "removes");
};

/**
 * Without this list, `touch -d yesterday a.txt` would count `yesterday` as a file.
 */
const TOUCH_VALUES = "-r -t -d -m -s -A --reference --date --mode --size";

const mktemp: GivenRule = ({ name, has, values, files: [template] }, steps) => {
  // `mktemp -p out` without a template is recorded as `out/tmp.XXXXXX`, the program's default
  // pattern.
  const [folder] = values("-p", "--tmpdir");
  if (folder) steps.write([`${folder}/${template ?? "tmp.XXXXXX"}`], name);
  else if (!has("-t")) steps.write([template], name);
};

// ---- archives ----

const TAR_VALUES = wordSet("-f -C -I -F --file --directory");

const tar: Rule = ({ name, args }, steps) => {
  let words = args;
  // Without a "-", the letters of the first word take their values from the words after it.
  if (/^[a-zA-Z]+$/.test(args[0] ?? "")) {
    const rest = args.slice(1);
    const options = [...args[0]!].map((letter) => `-${letter}`);
    // `tar xfC a.tgz out` becomes `-x -f a.tgz -C out`. Each splice takes its value out of `rest`
    // before the final spread, which therefore adds only what is left.
    words = [...options.flatMap((option) => [option, ...(TAR_VALUES.has(option) ? rest.splice(0, 1) : [])]), ...rest];
  }
  const { has, values, files } = given(words, TAR_VALUES);
  const archive = values("-f", "--file").at(-1);
  // The names inside the archive are unknown, so the folder is recorded: the last `-C`, or the
  // current one. An archive called "-" is standard output and writes no file.
  if (has("-x", "--extract", "--get")) steps.write([values("-C", "--directory").at(-1) ?? "."], name, { folder: true });
  else if (archive !== "-" && has(..."-c -r -u -A --create --append --update --catenate".split(" ")))
    steps.write([archive], name);
  if (has("--remove-files")) steps.remove(files, name);
  // These options name a program for tar to run. Known compressors pass, also with arguments as in
  // `zstd -19`; another program could write anything.
  for (const packer of values("-I", "-F"))
    if (!/^(?:un)?(?:zstd|gzip|pigz|p?bzip2|xz|lz4|lzip)\b/.test(packer)) steps.unlisted(`${name} ${packer}`);
};

const unzip: GivenRule = ({ name, has, values }, steps) => {
  // With one of these options unzip lists, tests or prints the contents instead of extracting
  // them.
  if (!has("-l", "-t", "-v", "-Z", "-p", "-c", "-z")) steps.write([values("-d")[0] ?? "."], name, { folder: true });
};

const zip: GivenRule = ({ name, has, files: [archive, ...packed] }, steps) => {
  steps.write([archive], name);
  // `-m` deletes the files once they are in the archive.
  if (has("-m", "--move")) steps.remove(packed, name);
};

const sevenZip: Rule = ({ name, args, plain }, steps) => {
  const [command = "", archive, ...packed] = plain;
  if (command === "x" || command === "e") {
    // 7z joins the folder to its option: `-oout` gives `out`. Without the option it extracts into
    // the current folder.
    const folder = args.find((arg) => arg.startsWith("-o"))?.slice(2);
    steps.write([folder || "."], name, { folder: true });
  } else if (["a", "u", "d", "rn"].includes(command)) {
    steps.write([archive], name);
    if (args.includes("-sdel")) steps.remove(packed, name);
  }
};

const PACKED = /\.(?:gz|bz2|xz|zst|lz4|tgz)$/i;

const compress: GivenRule = ({ name, has, files }, steps) => {
  if (has("-c", "-l", "-t", "--stdout", "--to-stdout", "--list", "--test")) return;
  // `gunzip a.txt.gz` and `gzip -d a.txt.gz` both lead to `a.txt` as the written file and
  // `a.txt.gz` as the removed one.
  const unpacks = /^(?:un|gunzip|bunzip2)/.test(name) || has("-d", "--decompress");
  steps.remove(files, name);
  steps.write(
    files.map((file) => (unpacks ? file.replace(PACKED, "") : `${file}.gz`)),
    name,
  );
};

const patch: GivenRule = ({ name, has, values, files }, steps) => {
  if (has("--dry-run", "--check")) return;
  // An output option wins over the file to patch. With neither, the patch itself names its files,
  // so the whole folder is recorded.
  const file = values("-o", "--output")[0] ?? files[0];
  if (file) steps.write([file], name);
  else steps.write([values("-d", "--directory")[0] ?? "."], name, { folder: true });
  steps.write(
    values("-r", "--reject-file").filter((rejects) => rejects !== "-"),
    name,
  );
  // The test reads the text rather than the arguments because the names of the patched files can
  // stand in a patch given as a here-document.
  if (VESK_NAME.test(steps.text)) steps.veskDocuments(`${name} in ${VESK_FOLDER}`);
};

// ---- programs that write one output ----

const pdftotext: Rule = ({ name, args }, steps) => {
  const input = args.findIndex((arg) => !arg.startsWith("-") && /\.pdf$/i.test(arg));
  if (input < 0) return;
  // `pdftotext plan.pdf` writes `plan.txt`. The test for "-" comes first, since that word also
  // begins with a dash but means standard output.
  const output = args.slice(input + 1).find((arg) => arg === "-" || !arg.startsWith("-"));
  if (output !== "-") steps.write([output ?? args[input]!.replace(/\.pdf$/i, ".txt")], name);
};

const lastOfTwo: Rule = ({ name, plain }, steps) => {
  // A single word is the input, not something to write.
  if (plain.length > 1) steps.write(plain.slice(-1), name);
};

/** The first file may be "-" for the input. */
const secondFile: Rule = ({ name, args }, steps) =>
  steps.write([args.filter((arg) => !/^-.|^\+?(?:0x[\da-f]+|\d+)$/i.test(arg))[1]], name);

/** A program that writes nothing but what one option names. */
const output: GivenRule = ({ name, values }, steps) => steps.write(values("-o", "--output", "--log-file"), name);

const yq: Rule = ({ name, args, plain }, steps) => {
  // The first plain word is the expression: `yq -i '.a = 1' x.yaml` writes `x.yaml` only.
  if (args.some((arg) => /^(?:-y?i|--inplace|--in-place)$/.test(arg))) steps.write(plain.slice(1), name);
};

// ---- find ----

const find: Rule = ({ name, args }, steps) => {
  const program = name === "find" ? "find" : "fd";
  const actions = program === "find" ? FIND_ACTIONS : FD_ACTIONS;
  // `-fprint`, `-fprint0`, `-fprintf` and `-fls` write to the file named right after them,
  // whatever the search finds.
  for (const [i, arg] of args.entries()) if (/^-f(?:print0?|printf|ls)$/.test(arg)) steps.write([args[i + 1]], "find");

  const starts = steps.found.flatMap(({ from }) => from);
  const touched: string[] = [];
  const deeds: Deed[] = [];
  let writer = args.includes("-delete") ? "-delete" : undefined;
  if (writer) deeds.push("removes");
  for (let i = 0; i < args.length; i++) {
    if (!actions.includes(args[i]!)) continue;
    const from = i + 1;
    // The action's command runs up to `;` or `+`, or to the end. Moving `i` along keeps its words
    // from being read as actions of the search.
    while (i + 1 < args.length && args[i + 1] !== ";" && args[i + 1] !== "+") i++;
    const command = args.slice(from, i + 1);
    // What the action would do to one file that it finds.
    const found = `${starts[0]!.replace(/\/+$/, "")}/found`;
    // fd appends the found path when the command has no placeholder, so the same is done before
    // the command is read.
    if (program === "fd" && command.every((word) => word.search(PLACEHOLDERS) < 0)) command.push("{}");
    // For `find src -exec rm {} ;` the text read is `rm src/found`. What it does to that sample
    // path shows what happens to the files found.
    const writes = steps.read(quoteWords(command.map((word) => word.replace(PLACEHOLDERS, found))), "sh");
    if (!writesAnything(writes)) continue;
    // The first action that writes gives the words for the record, such as `-exec rm`; `-delete`
    // goes before it.
    writer ??= `${args[from - 1]} ${command[0] ?? ""}`;
    touched.push(...writes.files, ...writes.folders, ...writes.removed);
    // An action that writes unnamed places counts as touching the project folder.
    for (const { paths } of writes.unlisted) touched.push(...(paths.length > 0 ? paths : ["."]));
    // Normalizing makes `./found` and `found` the same path when the search starts at ".". Changes
    // by a program that `KEEPS_CONTENT` matches are not counted.
    const isFound = (path: string) =>
      posix.normalize(path) === posix.normalize(found) && !KEEPS_CONTENT.test(writes.by.get(path) ?? "");
    // Where more files are written than removed, the found file has gone somewhere else, which is
    // a move.
    if (writes.removed.some(isFound)) deeds.push(writes.files.length > writes.removed.length ? "moves" : "removes");
    else if ([writes.files, ...writes.unlisted.map(({ paths }) => paths)].flat().some(isFound)) deeds.push("edits");
    // An action may hold a search of its own; its deeds are passed on.
    for (const { deed } of writes.unseen) deeds.push(deed);
  }
  // Actions that only read, such as `-exec grep`, leave nothing to record here.
  if (writer === undefined) return;
  // The set keeps each deed to one record, even when several actions do the same.
  for (const deed of new Set(deeds)) steps.unseen(`${program} ${writer}`, deed, steps.found);
  steps.unlisted(`${program} ${writer}`, [...new Set([...starts, ...touched])]);
};

/**
 * Program names must be parted by exactly one space, while the options that take values may span
 * lines, as for `rsync`. Rules with an empty list either need no values or read `args` themselves.
 * `chmod` and its like drop their first word, the mode or owner; `dd of=x` answers `x`.
 */
export const FILE_RULES: readonly [string, Rule][] = [
  ...rules("tee", "", ({ plain }) => plain),
  ...rules("sed gsed", "", sed),
  ...rules("perl", "", perl),
  ...rules("cp ln ditto", "-S -t --suffix --target-directory", copy),
  ...rules("install", "-m -o -g -S -t --mode --owner --group --suffix --target-directory", copy),
  ...rules(
    "rsync",
    `-e -f --rsh --filter --exclude --include --exclude-from --include-from --files-from --link-dest --backup-dir
    --target-directory`,
    copy,
  ),
  ...rules("truncate touch mkdir", TOUCH_VALUES, ({ files }) => files),
  ...rules("chmod chown chgrp", TOUCH_VALUES, ({ files }) => files.slice(1)),
  ...rules("dd", "", ({ args }) => args.filter((arg) => arg.startsWith("of=")).map((arg) => arg.slice(3))),
  ...rules("mv", "-S -t --suffix --target-directory", move),
  ...rules("rm rmdir unlink shred trash trash-put rmtrash rimraf", "", remove),
  ...rules("mktemp", "-p --tmpdir", mktemp),
  ...rules("tar bsdtar gtar", "", tar),
  ...rules("unzip", "-d", unzip),
  ...rules("zip", "", zip),
  ...rules("7z 7za 7zz", "", sevenZip),
  ...rules("gzip gunzip bzip2 bunzip2 xz unxz zstd unzstd lz4", "", compress),
  ...rules("patch", "-i -d -o -r -B -z -V -D -F -Y -g -p --input --directory --output --reject-file", patch),
  ...rules("pdftotext", "", pdftotext),
  ...rules("pdftoppm pdftocairo pdfimages pdfseparate pdfunite", "", lastOfTwo),
  ...rules("uniq xxd", "", secondFile),
  ...rules("sort base64 iconv xmllint tree less", "-o --output --log-file", output),
  ...rules("history", "", ({ name, args }, steps) =>
    steps.write([/^-[an]*w|^-a/.test(args[0] ?? "") ? args[1] : null], name),
  ),
  ...rules("yq", "", yq),
  ...rules("find fd fdfind", "", find),
];
