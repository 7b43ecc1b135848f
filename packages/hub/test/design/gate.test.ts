/*
 * Holds the gate to fixed command texts and the exact answers expected for them, without running
 * any of the commands. A text is split into tokens by words, walked by shellWrites into a record
 * of what it writes, removes or may touch, and that record goes with a path lookup to the
 * functions that decide for Plan chats, Staged chats and the project's documents. The tests follow
 * the same path: first the tokens, then the records for shells, utilities, code and tools, then
 * the decisions. Records are compared as one line of text made by told, so a surplus entry fails a
 * case just as a missing one does. Scripts and folders come from a shared set of options that
 * answers from memory.
 */
import { homedir } from "node:os";
import {
  braces,
  cmdAsPowerShell,
  dialectsFor,
  hostPath,
  isVeskDocument,
  namedFiles,
  namesDesignFile,
  planHit,
  privateHistory,
  reviewHit,
  type ShellOptions,
  type ShellWrites,
  searchHit,
  shellWrites,
  shellWritesIn,
  takesVeskDocuments,
  veskDocumentHit,
  type Within,
  withinHost,
  words,
} from "@gavrovesk/hub/design/gate";
import { describe, expect, test } from "vitest";

/**
 * A record in one line: files "+a", folders "+a/*", removed "-a", wholesale "!what", documents "§what", unlisted
 * "?what", and "~what" for what is done to files that a search finds.
 */
const told = (writes: ShellWrites): string =>
  [
    ...writes.files.map((path) => `+${path}`),
    ...writes.folders.map((path) => `+${path}/*`),
    ...writes.removed.map((path) => `-${path}`),
    ...(writes.wholesale === null ? [] : [`!${writes.wholesale}`]),
    ...(writes.veskDocuments === null ? [] : [`§${writes.veskDocuments}`]),
    ...writes.unlisted.map(({ what, paths }) => `?${what}${paths.length > 0 ? ` [${paths.join(" ")}]` : ""}`),
    ...writes.unseen.map(({ what, deed }) => `~${what} ${deed}`),
  ].join(" ");

/**
 * The contents that options.read hands out. A name that isn't a key gives undefined, which is how
 * a script that can't be read, such as gone.sh, ends up as unlisted.
 */
const SCRIPTS: Record<string, string> = {
  "build.sh": 'rm x; cp /tmp/new "$1"',
  "gen.py": "open('board.kicad_pcb', 'w').write('')",
  "fix.py": "import sys\nfor p in sys.argv[1:]: open(p, 'w').write('')",
  "save.py": "import pcbnew, sys\npcbnew.LoadBoard(sys.argv[1]).Save(sys.argv[1])",
};
// These are keyed with "./", just as a command calls them, and their first line tells the gate
// which interpreter and flags to assume.
SCRIPTS["./swap.pl"] = "#!/usr/bin/perl -pi\ns/a/b/";
SCRIPTS["./list.awk"] = '#!/usr/bin/awk -f\n{ print > "list.txt" }';
// Takes over the body of gen.py, so the object above must be filled first.
SCRIPTS["./own.py"] = `#!/usr/bin/env python3\n${SCRIPTS["gen.py"]}`;
/**
 * Only the folders named here are known as such: "cp /tmp/board.kicad_pcb hw" therefore writes
 * hw/board.kicad_pcb, whereas an unknown target is taken as the file itself.
 */
const options: ShellOptions = {
  read: (path) => SCRIPTS[path],
  isFolder: (path) => ["hw", ".gavrovesk", "/jobs/amp", "/jobs/amp/hw"].includes(path),
  root: "/jobs/amp",
  system: "linux",
};

type Cases = [command: string, writes: string][];
/**
 * Makes one test of each case, titled with its command. The order of the record counts too, as
 * told puts files first, then folders, removals and the rest.
 */
const reads = (cases: Cases, dialect: "sh" | "powershell" = "sh") =>
  test.each(cases)("%s", (command, writes) => {
    expect(told(shellWrites(command, dialect, options))).toBe(writes);
  });

describe("words", () => {
  // Shows operators in angle brackets and the body of a here-document in braces, so that a quoted
  // ">" can't pass for a redirection in the expected lists.
  const text = (command: string, dialect: "sh" | "powershell" = "sh", inner?: string[]) =>
    words(command, dialect, inner)?.map((token) =>
      token.op ? `<${token.text}>` : token.input ? `{${token.text}}` : token.text,
    );

  test("are split as the shell does", () => {
    expect(text(`a'b'c "" x\\ y`)).toEqual(["abc", "", "x y"]);
    // The copy "2>&1" leaves no token because it names no file, while "2>>" keeps its descriptor
    // and stays apart from the word that follows.
    expect(text("cmd 2>&1 >out 2>>err &>all >|f")).toEqual([
      "cmd",
      "<>>",
      "out",
      "<2>>>",
      "err",
      "<&>>",
      "all",
      "<>|>",
      "f",
    ]);
    expect(text("echo 2>b")).toEqual(["echo", "<2>>", "b"]);
    // The body of a here-document comes after the remaining words of its line, so "> o.txt" is
    // still read as part of cat. With "<<-" the closing word may be indented by tabs, and the
    // command after it starts anew.
    expect(text("cat <<-EOF > o.txt\nhi\n\tEOF\nrm x")).toEqual([
      "cat",
      "<<<->",
      "<>>",
      "o.txt",
      "{hi}",
      "<;>",
      "rm",
      "x",
    ]);
    expect(text("x <<< 'rm y'")).toEqual(["x", "<<<<>", "rm y"]);
    // Parentheses are told as command separators, so cd and rm are each found at the start of a
    // command.
    expect(text("(cd x && rm y)")).toEqual(["<;>", "cd", "x", "<&&>", "rm", "y", "<;>"]);
    // A "#" opens a comment only at the start of a word, and the apostrophe in that comment must
    // not open a quote that would swallow the next line.
    expect(text("ls # it's\nrm x#y")).toEqual(["ls", "<;>", "rm", "x#y"]);
    // Text that ends inside a quote or substitution gives undefined rather than a partial list,
    // and the walk reports such a command as one it could not read.
    expect(["echo 'x", 'echo "x', "echo $(x", "echo `x"].map((command) => text(command))).toEqual(
      Array(4).fill(undefined),
    );
    // A name glued to the comma before it is marked as part of a list; with a space after the
    // comma the mark is absent.
    expect(words("Remove-Item a.txt,b.txt", "powershell")?.at(-1)).toEqual({ text: "b.txt", list: true });
    expect(words("Remove-Item a.txt, b.txt", "powershell")?.at(-1)).toEqual({ text: "b.txt" });
  });

  test("give the commands inside substitutions", () => {
    // The third argument of words is filled as it goes, so the commands inside substitutions come
    // out in the order in which they stand.
    const inner = (command: string) => {
      const found: string[] = [];
      words(command, "sh", found);
      return found;
    };
    expect(inner('echo "$(rm x)" $(touch y) `mkdir z` "`rm q`"')).toEqual(["rm x", "touch y", "mkdir z", "rm q"]);
    // Arithmetic is no command, and its "<<" opens no here-document, yet a substitution within it
    // is still run by the shell and has to be found.
    expect(inner("echo $((1+2)) $((1 << $(rm x)))")).toEqual(["rm x"]);
    // The shell expands a here-document whose closing word is bare and leaves one with a quoted
    // word alone, so only the first rm counts.
    expect(inner("cat <<E <<'F'\n$(rm x)\nE\n$(rm y)\nF")).toEqual(["rm x"]);
    // The apostrophe and the open parenthesis belong to the body of the inner here-document.
    // Counted as syntax, they would make the substitution seem unclosed.
    expect(inner("git commit -m \"$(cat <<'E'\nIt's (done\nE\n)\"")).toEqual(["cat <<'E'\nIt's (done\nE\n"]);
  });

  test("are read in the dialects that a tool may speak", () => {
    // The program's name is matched without regard to case or its .exe ending.
    expect(dialectsFor("PWSH.EXE", "win32")).toEqual(["powershell"]);
    // On Linux a named pwsh adds PowerShell to sh instead of replacing it, so a command is held to
    // both readings.
    expect([dialectsFor(null, "linux"), dialectsFor("pwsh", "linux")]).toEqual([["sh"], ["sh", "powershell"]]);
    expect(dialectsFor("bash", "win32")).toEqual(["sh", "powershell", "cmd"]);
    // Switches before the name go and leave their spaces, the caret gives way to a plain "&", and
    // the "/c" after the name stays.
    expect(cmdAsPowerShell("del /q /f a^&b /c")).toBe("del   a&b /c");
  });
});

describe("the walk", () => {
  // After "cd /tmp; rm x" both x and /tmp/x are listed, because the cd may fail and rm still runs;
  // after "&&" only /tmp/x is. An unset $OUT could be any path, so the redirection is told as
  // unlisted and as an edit of unknown files, while hw/$X.txt keeps its known folder. Wrappers
  // such as sudo, env and timeout are looked through to the command they start. An unclosed quote
  // is always unlisted, and also wholesale if the text names a design file.
  reads([
    ["echo hi > notes.txt; ls 2>&1 > /dev/null; ls 2>$null", "+notes.txt"],
    ["echo hi > $OUT", "?a redirection to $OUT ~a redirection to $OUT edits"],
    [
      'echo hi > "$DIR/board.kicad_pcb"',
      "!a redirection to $DIR/board.kicad_pcb ?a redirection to $DIR/board.kicad_pcb ~a redirection to $DIR/board.kicad_pcb edits",
    ],
    ["T=$(mktemp -d); cp board.kicad_pcb $T/x; echo x > $TMPDIR/y", ""],
    ["TMP=.; echo x > $TMP/y; O=/tmp/o; echo x > $O/$$.txt; echo x > hw/$X.txt", "+./y +/tmp/o/$$.txt +hw/$X.txt"],
    ["touch $PWD/a.txt ~/a.txt", `+./a.txt +${homedir()}/a.txt`],
    ["cd /tmp && rm x; rm y", "+/tmp/x +y +/tmp/y -/tmp/x -y -/tmp/y"],
    ["cd /tmp; rm x", "+x +/tmp/x -x -/tmp/x"],
    ["cd hw && rm ../board.kicad_pcb", "+board.kicad_pcb -board.kicad_pcb"],
    ["rm -rf ..", "+.. +. -.. -."],
    ["sudo -u bob rm x; timeout 30s rm x; nice -n 5 rm x", "+x +x +x -x -x -x"],
    ["env a=1 rm x; env -S 'rm x'; if true; then rm x; fi", "+x +x +x -x -x -x"],
    ["PATH=.; GIT_EXTERNAL_DIFF=x git diff; LC_ALL=C TZ=UTC date", "?PATH=. ?GIT_EXTERNAL_DIFF=x"],
    ["rg --hostname-bin ./x --pre=y a", "?rg --hostname-bin"],
    ["command -v rm > out.txt", "+out.txt"],
    ["echo x >& a.txt; true &&> b.txt; : <> c.txt", "+a.txt +b.txt +c.txt"],
    ['bash -c "rm x"; sh -ec "rm x"', "+x +x -x -x"],
    ["cat <<EOF | bash\nrm x\nEOF", "+x -x"],
    ["bash build.sh board.kicad_pcb", "+x +board.kicad_pcb -x"],
    ["bash -euo pipefail build.sh z; bash -ceuo pipefail 'rm y'", "+x +z +y -x -y"],
    ["bash gone.sh", "?bash gone.sh"],
    ["eval 'rm x'; . build.sh y; alias ll='ls -l' ls='rm x'", "+x +x +y +x -x -x -x"],
    ["pwsh -Command 'Remove-Item x'", "+x -x"],
    ["pwsh -enc AAAA", "!an encoded PowerShell command ?pwsh -EncodedCommand"],
    ["cmd /c del /q board.kicad_pcb", "+board.kicad_pcb -board.kicad_pcb"],
    ["./build.sh; someprog run build; myprog -o=out/x.txt", "?build.sh ?someprog ?myprog [out/x.txt]"],
    ["script -c 'rm x' /dev/null", "?script [/dev/null .]"],
    ["ls -la; cat a.txt | grep x; [[ a > b ]] && (( 3 > 2 )) && echo $((1<<4))", ""],
    ["case $x in a|b) ls;; *) cat c;; esac; files=(*.txt)", ""],
    ["case $x in a) rm x;; esac", "+x -x"],
    ["echo $((1<<4))\nrm x", "+x -x"],
    ["echo 'x > board.kicad_pcb", "!a command Vesk could not read ?a command Vesk could not read"],
    ["echo 'x", "?a command Vesk could not read"],
  ]);

  test("stops at five nested shells", () => {
    // Wraps the command in n calls of eval. Each layer writes an inner quote as '\'' so that it
    // survives the quotes around it.
    const nest = (command: string, n: number): string =>
      n === 0 ? command : nest(`eval '${command.replaceAll("'", "'\\''")}'`, n - 1);
    // The outermost command counts as the first of the five, so four evals are still read and the
    // fifth is reported, with nothing said of the rm inside.
    expect(told(shellWrites(nest("rm x", 4)))).toBe("+x -x");
    expect(told(shellWrites(nest("rm x", 5)))).toBe("?commands nested too deep");
  });

  test("takes every dialect that a Windows shell may speak", () => {
    // The records of the dialects are joined with their duplicates, so the board stands three
    // times under removed, and a reading that doesn't know del adds it as unlisted.
    const writes = shellWritesIn("del board.kicad_pcb", dialectsFor(null, "win32"), options);
    expect(writes.removed).toEqual(Array(3).fill("board.kicad_pcb"));
    expect(writes.unlisted).toEqual([{ what: "del", paths: ["board.kicad_pcb"] }]);
    // On Windows NUL is the null device, so the redirection makes no file.
    expect(told(shellWrites("dir > NUL", "powershell", { system: "win32" }))).toBe("");
  });
});

describe("file utilities", () => {
  reads([
    ["tee a.txt b.txt; ls | tee", "+a.txt +b.txt ?tee"],
    ["sed -i 's/a/b/' board.kicad_pcb; sed 's/a/b/' in.txt > out.txt", "+board.kicad_pcb +out.txt"],
    ["sed -n 'w out.txt' in.txt; sed 's/a/b/gw o.txt' in.txt; sed 's/ w x/y/' in.txt", "+out.txt +o.txt"],
    ["sed -i '' -e 's/a/b/' f.txt; sed -i.bak 's/a/b/' g.txt; sed '1e rm x' f", "+f.txt +g.txt +x -x"],
    ["perl -pi -e 's/a/b/' f.txt; perl -0pi -e 's/a/b/' g.txt", "+f.txt +g.txt"],
    ["cp a.txt b.txt; cp a.txt b.txt sub/; cp -t out a b; cp a", "+b.txt +sub/a.txt +sub/b.txt +out/a +out/b ?cp"],
    ["cp /tmp/board.kicad_pcb hw; cp /tmp/board.kicad_pcb /jobs/amp", "+hw/board.kicad_pcb +/jobs/amp/board.kicad_pcb"],
    ["cp -r src dst", "+dst +dst/*"],
    ["install -Dm 644 /tmp/x a.kicad_pcb; cp -S .bak a b.txt; install -m 755 -d out", "+a.kicad_pcb +b.txt +out"],
    ["rsync -a --delete src/ dst/", "+dst/ +dst/src +dst//* -dst/"],
    ["mv a.txt b.txt; mv .gavrovesk old", "+a.txt +b.txt +.gavrovesk +old -a.txt -.gavrovesk"],
    ["rm -rf build; xargs rm < list.txt", "+build -build ?xargs rm ~xargs rm removes"],
    ["find . -name '*.kicad_pcb' | xargs rm", "?xargs rm ~xargs rm removes"],
    ["shopt -s dotglob; rm -r *", "+* -* ~rm removes"],
    ["setopt GLOB_DOTS; rm -r *", "+* -* ~rm removes"],
    ["parallel -j 4 --joblog log cp {} {.}.bak ::: *.txt", "+log +{}.bak"],
    ["mkdir -p out/x; chmod 644 f.txt; chown -R me dir; truncate -s 0 g.txt", "+out/x +f.txt +dir +g.txt"],
    ["touch -d 2020-01-01 f.txt; dd if=a of=b.img; rm -- -x", "+f.txt +b.img +-x --x"],
    ["mktemp -p out x.XXXX; mktemp x.XXXX; mktemp; mktemp -t x", "+out/x.XXXX +x.XXXX"],
    ["tar xzf a.tgz -C out; tar -czf out.tgz src; tar tf a.tar; tar -xf/tmp/a.tar", "+out.tgz +out/* +./*"],
    ["unzip a.zip -d out; unzip -l a.zip; unzip -dout a.zip; zip out.zip a b", "+out.zip +out/* +out/*"],
    ["7z x a.7z -oout; 7z a out.7z src", "+out.7z +out/*"],
    ["gzip f.txt; gzip -c f.txt > f.gz", "+f.txt +f.txt.gz +f.gz -f.txt"],
    ["bunzip2 board.kicad_pcb.bz2", "+board.kicad_pcb.bz2 +board.kicad_pcb -board.kicad_pcb.bz2"],
    ["patch -p1 < fix.diff; patch f.txt fix.diff; patch --dry-run -p1 < fix.diff", "+f.txt +./*"],
    ["pdftotext a.pdf; pdftotext a.pdf -; pdftoppm -png a.pdf out", "+a.txt +out"],
    [
      "sort -o out.txt in.txt; sort in.txt; uniq in.txt o.txt; xxd -l 16 file; yq -i '.a = 1' c.yaml",
      "+out.txt +o.txt +c.yaml",
    ],
    ["find build -name '*.o' -delete", "?find -delete [build] ~find -delete removes"],
    ["find . -name '*.txt' -exec rm {} \\;", "?find -exec rm [. ./found] ~find -exec rm removes"],
    ["find /tmp/x -name a -exec cp {} . \\;", "?find -exec cp [/tmp/x ./found]"],
    ["find . -exec cat {} \\;; find . -fprint list.txt", "+list.txt"],
  ]);
});

describe("code", () => {
  // Follows whenever the code both writes and names a design file as something it may write to.
  const wholesale = "!a python3 script that writes design files";
  // The bracket holds the paths that the gate picks out of the code and its arguments. They are
  // candidates, so more may be listed than the script would touch.
  const writes = (paths: string) => `?python3 code that writes files [${paths}]`;
  // Whether a design file is the target decides the outcome: shutil.copy onto a.kicad_pcb is
  // wholesale, but copying from it to /tmp is not. The path in open('/etc/hosts').read() is left
  // out because it is only read. Calls that merely look like writing must stay silent, such as
  // replace on a string, or ">" as a comparison or inside a string in awk. The second argument of
  // fileinput.input turns on editing in place, so True there makes it a write.
  reads([
    ['python3 -c "print(1)"; python3 --version; python3 -m json.tool a.json', ""],
    [`python3 -c "open('out.txt','w').write('x')"`, "?python3 code that writes files [out.txt]"],
    [`python3 -c "open(os.path.join('/tmp', 'a.b'), 'w')"`, "?python3 code that writes files [/tmp a.b .]"],
    [`python3 -c "open('out','w').write(open('/etc/hosts').read())"`, "?python3 code that writes files [out]"],
    ["python3 gen.py", `${wholesale} ?python3 gen.py code that writes files [board.kicad_pcb]`],
    ["python3 save.py board.kicad_pcb", `${wholesale} ?python3 save.py code that writes files [board.kicad_pcb]`],
    [
      "for f in *.kicad_sch; do python3 fix.py $f; done",
      "!a python3 script that writes design files ?python3 fix.py code that writes files [*.kicad_sch .]",
    ],
    ["python3 gone.py", "?python3 gone.py"],
    ["python3 - <<EOF\nimport os\nos.remove(x)\nEOF", "?python3 code that writes files"],
    ["python -m pip install x", "?python -m pip"],
    [`node -e "fs.writeFileSync('a.json','{}')"; node -p 1`, "?node code that writes files [a.json]"],
    [`ruby -e 'puts 1' -e 'File.write("x.txt","y")'`, "?ruby code that writes files [x.txt]"],
    [`perl -e 'unlink "a.txt"'; perl -ne 'print if /x/' f`, "?perl code that writes files [a.txt]"],
    [`awk '{print > "out.txt"}' in.txt; awk '{print $1}' in.txt`, "?awk code that writes files [out.txt in.txt]"],
    ["gawk -i inplace '{print}' f.txt", "?gawk code that writes files [f.txt]"],
    ["osascript -e x", "?osascript"],
    ["perl -e ''; rm x", "+x -x"],
    [`python3 -c "print(open('a.kicad_pcb').read())"; awk '{print $1, ($2 > 3 ? "a > b" : 1)}' f`, ""],
    [
      `python3 -c "open('.gavrovesk/x', 'w')"`,
      "§a python3 script that writes in .gavrovesk ?python3 code that writes files [.gavrovesk/x]",
    ],
    [`python3 -c "print(open('a.kicad_pcb').read().replace('a', 'b'))"`, ""],
    [`python3 -c "import fileinput; fileinput.input('a.kicad_pcb', True)"`, `${wholesale} ${writes("a.kicad_pcb")}`],
    [
      `python3 -c "shutil.copy('/tmp/a.kicad_pcb', 'a.kicad_pcb')"`,
      `${wholesale} ${writes("/tmp/a.kicad_pcb a.kicad_pcb")}`,
    ],
    [`python3 -c "shutil.copy('a.kicad_pcb', '/tmp/a.kicad_pcb')"`, writes("a.kicad_pcb /tmp/a.kicad_pcb")],
    [
      `awk '/"/ {print > "o"}' f.txt; awk '/x/ {print $1 " > " $2 / 2}' f.txt`,
      "?awk code that writes files [/ {print >  f.txt o]",
    ],
  ]);
});

describe("tools", () => {
  // Git commands that change the repository are told as writing its folder, which "-C sub" moves
  // to sub; checkout adds a wholesale mark and clean a removal of files nobody named. Without -o,
  // kicad-cli writes to the working folder and not beside its input, so hw/board.kicad_pcb gives
  // board.step, and the ERC report of a.kicad_sch is a-erc.rpt, or a-erc.json with that format.
  // Download names come from the address with its escapes decoded, so f%201.zip is stored as "f
  // 1.zip". "robocopy /MIR" also removes, because mirroring deletes what the source lacks.
  reads([
    ["git status; git log -p; git branch -a; git stash list; git tag; git config --get user.name; git -C sub diff", ""],
    ["git commit -m x; git branch -D old; git stash drop", "+. +. +."],
    ["git checkout -- board.kicad_pcb", "+. !git checkout"],
    ["git -C sub clean -fd", "+sub !git clean ~git clean removes"],
    ["git diff --output=patch.diff", "+patch.diff"],
    ["kicad-cli pcb export gerbers -o out/ board.kicad_pcb; kicad-cli version", "+out/"],
    ["kicad-cli pcb export step hw/board.kicad_pcb; kicad-cli pcb export svg hw/board.kicad_pcb", "+board.step +."],
    ["kicad-cli sch erc hw/a.kicad_sch; kicad-cli sch erc --format json a.kicad_sch", "+a-erc.rpt +a-erc.json"],
    ["kicad-cli pcb drc --save-board hw/b.kicad_pcb", "+hw/b.kicad_pcb +b-drc.rpt"],
    ["kicad-cli sym upgrade lib.kicad_sym", "+lib.kicad_sym !kicad-cli … upgrade"],
    ["kicad-cli pcb drc -o $OUT board.kicad_pcb", "?kicad-cli pcb drc on $OUT"],
    ["flatpak run --command=kicad-cli org.kicad.KiCad sch erc -o /tmp/a.rpt a.kicad_sch", "+/tmp/a.rpt"],
    ["flatpak run --command=kicad-cli org.kicad.KiCad sch erc a.kicad_sch; flatpak run x", "+a-erc.rpt ?flatpak"],
    ["kikit panelize in.kicad_pcb out.kicad_pcb", "+out.kicad_pcb +out.kicad_pro +out.kicad_dru"],
    ["python3 -m kikit fab jlcpcb in.kicad_pcb fab/", "+fab/"],
    [
      "curl -sSLo a.bin https://x.y/z; curl -O https://x.y/z/f%201.zip; curl -c c.txt https://x.y; curl -o - https://x.y",
      "+a.bin +f 1.zip +c.txt",
    ],
    [
      "wget https://x.y/a.tgz -P dl; wget -r https://x.y:8/a; wget https://x.y/; wget -qO- https://x.y",
      "+dl/a.tgz +x.y:8 +index.html",
    ],
    ["xcopy src dst /E", "+dst +dst/*"],
    ["robocopy src dst /MIR", "+dst +dst/* -dst"],
    ["mklink link target; expand a.txt", "+link +./a.txt +./*"],
  ]);
});

describe("PowerShell", () => {
  // An assignment runs its right side when that is a command, so "$x = Remove-Item a.txt" removes
  // the file, but 'rm c' in quotes is only a string. Remove-Item fed by a pipeline or a loop
  // variable can't name its files and is told as removing unseen ones. Calls on .NET objects
  // bypass the cmdlets, so they are unlisted, and wholesale if a design file is named. Both kinds
  // of comment are skipped, including the apostrophe in "it's".
  reads(
    [
      ["Set-Content -Path a.txt -Value x; Set-Content b.txt x; Get-Date | Out-File log.txt", "+a.txt +b.txt +log.txt"],
      ["Remove-Item -Recurse -Force build", "+build -build"],
      ["Copy-Item a.txt -Destination out/; Copy-Item a.txt,b.txt out", "+out/a.txt +out/a.txt +out/b.txt"],
      [
        "Get-ChildItem *.kicad_pcb | Remove-Item",
        "?Remove-Item with paths from a pipeline ~Remove-Item with paths from a pipeline removes",
      ],
      ["foreach ($f in gci -Recurse) { Remove-Item $f }", "?Remove-Item on $f ~Remove-Item on $f removes"],
      ["Invoke-WebRequest https://x.y -OutFile f.zip; New-Item -ItemType Directory out", "+f.zip +out"],
      ["$x = Remove-Item a.txt; $y=Get-Content b; $z = 'rm c'; $n = 5; $x", "+a.txt -a.txt"],
      ["(Get-Item a.txt).Delete()", "?a .NET file call"],
      ["[IO.File]::WriteAllText('board.kicad_pcb', '')", "!a .NET file call ?a .NET file call"],
      ["Get-ChildItem 2>$null # it's fine\n<# rm x #> Get-Date", ""],
      ['Write-Output "$(Remove-Item x)"', "+x -x"],
      ["try { Get-Date } catch { 'none' }; . gone.ps1", "?. gone.ps1"],
    ],
    "powershell",
  );
});

describe("decisions", () => {
  // Works on the text alone, with /jobs/amp as the project. The slice drops that prefix and its
  // slash, ten characters, so /jobs/amp/hw/a becomes hw/a and /jobs/amp itself becomes ".". Other
  // absolute paths, "~" and ".." lie outside and give null.
  const within: Within = (path) =>
    path.startsWith("/jobs/amp")
      ? path.slice(10) || "."
      : /^(?:[/~]|\.\.)/.test(path)
        ? null
        : path.replace(/^\.\//, "") || ".";
  const shell = (command: string) => shellWrites(command, "sh", options);

  test("the project's documents are kept in every mode", () => {
    // The empty list stands for a call that writes nothing by a file tool, so the answer rests on
    // the shell record alone.
    const hit = (command: string) => veskDocumentHit([], shell(command), within);
    expect(veskDocumentHit([".gavrovesk/brief.json"], null, within)).toBe(".gavrovesk/brief.json");
    // The second entry is the document that the gate names. A pattern is answered with a document
    // it fits, so pla?.json gives plan.json, and case is ignored though the spelling is kept.
    // Where a folder goes as a whole, even by way of its parent /jobs, the answer is .gavrovesk.
    const kept: Cases = [
      ["cp x ./.GAVROVESK/Layout.MD", ".GAVROVESK/Layout.MD"],
      ["rm .gavrovesk/{a,brief}.json", ".gavrovesk/brief.json"],
      ["rm .g*/pla?.json", ".gavrovesk/plan.json"],
      ["cd .gavrovesk && rm sim.md", ".gavrovesk/sim.md"],
      ["cd .gavrovesk/new; echo x > ../brief.md", ".gavrovesk/brief.md"],
      ["cp /tmp/brief.json .gavrovesk", ".gavrovesk/brief.json"],
      ["for f in .gavrovesk/*; do rm $f; done", ".gavrovesk/brief.json"],
      ["tar xf a.tar -C .gavrovesk/new", ".gavrovesk"],
      ["rm -rf /jobs/amp", ".gavrovesk"],
      ["rm -rf /jobs", ".gavrovesk"],
      ["cd .. && rm -rf amp", ".gavrovesk"],
    ];
    expect(kept.map(([command]) => [command, hit(command)])).toEqual(kept);
    // Other files in .gavrovesk are free to change, and a bare "*" passes over names with a
    // leading dot, so "rm -rf *" leaves the folder alone.
    for (const command of ["touch .gavrovesk/parts.json", "rm -rf *", "rm .gavrovesk/x", "cat .gavrovesk/brief.json"])
      expect(hit(command), command).toBeNull();
    // Asks whether a pattern can take the folder .gavrovesk itself.
    expect([".g*", ".[a-z]*", ".[!x]*", ".gav?ovesk", ".gavrovesk/"].every(takesVeskDocuments)).toBe(true);
    // A leading dot must be written out for a shell pattern to match it, which rules out "*" and
    // "[.]"; ".?" is too short, and .gavrovesk/x is only one entry inside.
    expect(["*", ".?", ".gavrovesk/x", "[.]gavrovesk"].some(takesVeskDocuments)).toBe(false);
    expect(isVeskDocument(".gavrovesk\\brief.json")).toBe(true);
  });

  test("a Plan chat writes nothing in the project", () => {
    // An unknown program is refused because it may write where it stands, but not when the paths
    // it names all lie outside: "someprog /tmp/x.txt" passes. This differs from a Staged chat,
    // where a bare someprog is let through.
    const cases: [string, string | null][] = [
      ["touch notes.txt", "writing notes.txt with touch"],
      ["tar xf a.tar", "writing into the project folder with tar"],
      ["git checkout .", "writing . with git checkout"],
      ["find . -name '*.kicad_pcb' -delete", "find -delete (it names .)"],
      ["someprog", "someprog, which may write in the project folder,"],
      ["./swap.pl notes.txt", "writing swap.pl with perl"],
      ["./list.awk notes.txt", "awk -f ./list.awk code that writes files (it names list.txt)"],
      ["someprog out/x.txt", "someprog (it names out/x.txt)"],
      ["someprog /tmp/x.txt", null],
      ["touch /tmp/x.txt", null],
    ];
    expect(cases.map(([command]) => [command, planHit([], shell(command), within)])).toEqual(cases);
    // Paths from a file tool are judged without any shell record, and the answer then names no
    // program.
    expect(planHit(["notes.txt"], null, within)).toBe("writing notes.txt");
  });

  test("a call names the files that it writes, or may write", () => {
    // "writes" means that the call is known to reach the file, or to rewrite files wholesale as
    // "git checkout ." does. "mentions" is the weaker answer for a program the gate can't follow,
    // like sponge, or an archive whose contents aren't known. Null is for calls that leave the
    // file alone: an SVG export only reads the board, but with "git stash" after it the answer is
    // "writes" again.
    const cases: [string, string | null][] = [
      ["sed -i s/a/b/ board.kicad_pcb", "writes"],
      ["python3 gen.py", "writes"],
      ["uv run --with kiutils gen.py", "writes"],
      ["./own.py", "writes"],
      ["unzip parts.zip", "mentions"],
      ["sponge board.kicad_pcb", "mentions"],
      ["git checkout .", "writes"],
      ["python3 -c 'print(1)'; git commit -am x && git push && git stash drop", null],
      [
        "git lfs push origin; git archive -o a.zip HEAD; git format-patch -1; git init lib; git worktree add ../b",
        null,
      ],
      ["git stash -m wip", "writes"],
      ["git stash -- board.kicad_pcb", "writes"],
      ["git lfs pull", "writes"],
      ["kicad-cli pcb export svg board.kicad_pcb; kicad-cli sch export svg -o . a.kicad_sch", null],
      ["kicad-cli pcb export svg board.kicad_pcb; git stash", "writes"],
      [`python3 -c "t = open('board.kicad_pcb').read(); open('n.txt', 'w').write(t[:9])"`, null],
      ["grep -c via board.kicad_pcb", null],
    ];
    // The raw command goes along as the last argument, and the result is a lookup that is asked
    // here for a single file.
    const how = (command: string) => namedFiles([], shell(command), within, command)?.("board.kicad_pcb") ?? null;
    expect(cases.map(([command]) => [command, how(command)])).toEqual(cases);
  });

  test("a script reaches what it asks for of the files that it lists", () => {
    // The script removes everything it lists unless the inserted line skips it, so each case turns
    // on that line alone.
    const loop = (test: string) => `import os\nfor f in os.listdir('.'):\n  ${test}\n  os.remove(f)`;
    // True means that the hidden history is within reach. A test on the name narrows the search:
    // skipping whatever doesn't end in .txt leaves no history file, while skipping the .txt files
    // leaves all the others. A test on the contents, such as '4.7k' in the text read, says nothing
    // about names and narrows nothing. The last script takes its files from its arguments and
    // lists no folder, and its find is the one for strings.
    const cases: [string, boolean][] = [
      [loop("pass"), true],
      [loop("if not f.endswith('.txt'): continue"), false],
      [loop("if not f.endswith('.txt'):\n    continue"), false],
      [loop("if f.endswith('.txt'): continue"), true],
      [loop("print(open('a.txt').read())"), true],
      [loop("if f not in ('a.txt', 'b.txt'): continue"), false],
      [loop("if '4.7k' not in open(f).read(): continue"), true],
      [loop("text = open(f).read()\n  if 'R1.A' not in text: continue"), true],
      [
        "from pathlib import Path\n[p.write_text(p.read_text().replace('R1.A', 'x')) for p in Path('.').rglob('*')]",
        true,
      ],
      [
        "from pathlib import Path\nfor p in Path('.').rglob('*'):\n  if p.suffix in ('.txt', '.csv'): p.unlink()",
        false,
      ],
      [loop("for line in open(f):\n    if line == 'R1.A': break"), true],
      [
        "import os\nfor d, _, files in os.walk('.'):\n  for f in files:\n    if f == 'a.txt': os.remove(os.path.join(d, f))",
        false,
      ],
      ["import os\n[os.remove(f) for f in os.listdir('.') if not f[0] == 'a' and f.endswith('.txt')]", false],
      ["import os\n[os.remove(f) for f in os.listdir('.') if not f.endswith('.txt')]", true],
      ["import sys\nfor p in sys.argv:\n  t = open(p).read()\n  if t.find('x') > 0: open(p, 'w').write(t)", false],
    ];
    // The quoted 'EOF' keeps the shell from expanding the code, so the gate sees it exactly as
    // written here.
    const hit = (code: string) =>
      searchHit(shell(`python3 - a.txt <<'EOF'\n${code}\nEOF`), within, [privateHistory(within)]) !== null;
    expect(cases.map(([code]) => [code, hit(code)])).toEqual(cases);
  });

  test("git clean takes the history along unless it is told to leave it", () => {
    // With -x ignored files go too, and the history is among them unless -e exempts its folder or
    // a path limits the cleaning to hw. With -X only ignored files go, and -e adds to what is
    // ignored, so there the same option hands the folder over instead of sparing it.
    const cases: [string, string | undefined][] = [
      ["git clean -fdx", ".gavrovesk/history.git"],
      ["git clean -fdX -e .gavrovesk", ".gavrovesk/history.git"],
      ["git clean -fdx -e /.gavrovesk/", undefined],
      ["git clean -fdx hw", undefined],
    ];
    const hit = (command: string) => searchHit(shell(command), within, [privateHistory(within)])?.path;
    expect(cases.map(([command]) => [command, hit(command)])).toEqual(cases);
  });

  test("a Staged chat writes no design file", () => {
    // Exports count as well, so board.step is refused like a board, whereas a copy named
    // board.kicad_pcb.bak passes. The three scripts save without spelling out a target: to_file()
    // and save() go back to where the board came from, and f.name is the schematic opened before.
    const cases: [string, string | null][] = [
      ["cp a.kicad_pcb board.kicad_pcb", "writing board.kicad_pcb directly"],
      ["touch board.{kicad_pcb,bak}", "writing board.{kicad_pcb,bak} directly"],
      ["git checkout .", "git checkout, which can rewrite design files"],
      ["tar xf a.tar", "tar into the project folder, which can write design files"],
      ["cp board.kicad_pcb board.kicad_pcb.bak; someprog; touch notes.txt", null],
      ["kicad-cli pcb export step board.kicad_pcb", "writing board.step directly"],
      ...[
        "from kiutils.board import Board; b = Board.from_file('a.kicad_pcb'); b.to_file()",
        "from kipy import KiCad; KiCad().get_board().save()",
        "f = open('a.kicad_sch'); t = f.read(); open(f.name, 'w').write(t)",
      ].map((code): [string, string] => [
        `python3 -c "${code}"`,
        "a python3 script that writes design files, which can rewrite design files",
      ]),
    ];
    expect(cases.map(([command]) => [command, reviewHit([], shell(command), within)])).toEqual(cases);
    // No shell expands the path of a file tool, so these braces are part of a literal name, which
    // is no design file.
    expect(reviewHit(["board.{kicad_pcb,bak}"], null, within)).toBeNull();
  });

  test("patterns name the design files that they fit", () => {
    // Each of these can fit a design file: through a wildcard, a set, a brace range that reaches
    // "b", another case or a folder in front.
    const names = [
      "*",
      "b*",
      "*.kicad_*",
      "*_pcb",
      "fp-*",
      "*-lib-table",
      "*.st?",
      "[bc]oard.kicad_pcb",
      "FP-LIB-TABLE",
      "lib/fp-lib-table",
      "a.kicad_pc{a..c}",
      "board.kicad_pc?",
    ];
    expect(names.filter((name) => !namesDesignFile(name))).toEqual([]);
    // A "?" stands for one character, so "board?" can't reach an ending. The backwards range [z-a]
    // must count as fitting nothing and not raise an error.
    expect(["*.txt", "?", "board?", "*.{sch,txt}", "[z-a]*"].filter(namesDesignFile)).toEqual([]);
    // Groups multiply, two by two giving four words, and braces around a single entry stay as they
    // are, as in bash.
    expect(["x.{a,b}", "{a,b}{c,d}", "a{b}"].map(braces)).toEqual([["x.a", "x.b"], ["ac", "ad", "bc", "bd"], ["a{b}"]]);
    // More words than anybody writes count as naming everything.
    expect(namesDesignFile("{a,b}".repeat(30))).toBe(true);
  });

  test("POSIX names of Windows drives are understood on Windows only", () => {
    const paths = ["/d/jobs/board", "/mnt/e/x/y", "/mnt/c", "/c/", "/c", "/usr/x"];
    // A single letter counts as a drive only with a slash after it, so "/c/" becomes C:\ while
    // "/c" stays; below /mnt the letter alone is enough.
    expect(paths.map((path) => hostPath(path, "win32"))).toEqual([
      "D:\\jobs\\board",
      "E:\\x\\y",
      "C:\\",
      "C:\\",
      "/c",
      "/usr/x",
    ]);
    expect(hostPath("/d/jobs", "linux")).toBe("/d/jobs");
    // The lookup knows only Windows paths. withinHost turns /d/jobs/amp/board.kicad_pcb into its
    // D: form first, and what the expression captures is the path inside the project.
    const windows = withinHost((path) => /^D:\\jobs\\amp\\(.*)/.exec(path)?.[1], "win32");
    expect(reviewHit([], shell("touch /d/jobs/amp/board.kicad_pcb"), windows)).toBe("writing board.kicad_pcb directly");
  });
});

test("a hostile text takes no longer than its length", () => {
  // Twice the text in four times the time would run into the test's own limit.
  const fill = (text: string) => text.repeat((1 << 16) / text.length);
  // Each word is a beginning that is never finished, or a piece that invites a search to start
  // over at every place. The underscores stand for spaces, since the list itself is split at
  // spaces; fill then repeats each piece to about 65,536 characters.
  const texts =
    '( ((a_b_ $(( ${ ` {a, {, *a open( print> a= <<E_ find_-exec_rm_ case_x_in_ "$( cd_a;rm_../b; run(["a",_ import_a, "\\" a=" a=() rm_$a;ls;'.split(
      " ",
    );
  for (const text of texts.map((word) => fill(word.replaceAll("_", " ")))) {
    // The same text is taken as arguments, as PowerShell and as the contents of a script, because
    // a different reader handles each.
    shellWrites(`touch ${text}`);
    shellWrites(text, "powershell");
    shellWrites("python3 x.py; awk -f x.awk", "sh", { read: () => `${text}\nopen('a', 'w')` });
    // Either answer will do; what counts is that one comes back in time.
    expect(typeof namesDesignFile(text)).toBe("boolean");
  }
});
