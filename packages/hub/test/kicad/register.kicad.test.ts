// The register with the real KiCad, and with the files of others around a made-up home.

import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { runChecks } from "@gavrovesk/hub/kicad/checks";
import { Kicads, majorOf } from "@gavrovesk/hub/kicad/register";
import { around, layoutOf } from "@gavrovesk/hub/kicad/register/around";
import { placeNamed, places } from "@gavrovesk/hub/kicad/register/places";
import { mustSee } from "@gavrovesk/hub/kicad/register/sandbox";
import { readLibTables } from "@gavrovesk/hub/library/tables";
import { expect, it, vi } from "vitest";
import { copyOf, kicadMajor, scratch } from "../../../../testing/kicad.js";

// Needs a machine with exactly one KiCad, installed under /usr. The match looks at the listed
// fields alone, so the version and stamp may differ between machines.
it("finds each KiCad once, with what lies around it", async () => {
  const kicads = new Kicads();
  const all = await kicads.all();
  expect(all).toHaveLength(1);
  expect(all[0]).toMatchObject({
    id: "/usr/bin/kicad-cli",
    cli: { file: "/usr/bin/kicad-cli" },
    editors: { pcbnew: { file: "/usr/bin/pcbnew", args: [] } },
    python: { file: "/usr/bin/python3" },
    stock: { symbols: "/usr/share/kicad/symbols" },
  });
  expect(majorOf(all[0]!)).toBe(kicadMajor());
  // With a single KiCad there is nothing to choose between, so the current one and the ones for
  // boards of versions 9 and 10 must be the same entry.
  expect([await kicads.current(), await kicads.forBoard(9), await kicads.forBoard(10)]).toEqual([
    all[0],
    all[0],
    all[0],
  ]);
  // A path with no program behind it still resolves to an entry, with an empty version and no
  // python, so callers have to look at the version instead of counting on a rejection.
  expect(await kicads.named("/nowhere/kicad-cli")).toMatchObject({ version: "", python: null });
});

it("works with a KiCad that is upgraded in place, without being told, and asks it once", async () => {
  const folder = scratch("upgraded");
  const [cli, asked] = [join(folder, "kicad-cli"), join(folder, "asked")];
  // The script stands in for kicad-cli. Asked for --version, it first adds one empty line to the
  // asked file, then runs the given shell words. "echo 99.0.7 && exit" answers and stops there,
  // while ":" does nothing and falls through to the real program. Other commands go to the real
  // program in both cases.
  const become = (version: string) =>
    writeFileSync(
      cli,
      `#!/bin/sh\n[ "$1" = --version ] && echo >> ${asked} && ${version}\nexec /usr/bin/kicad-cli "$@"\n`,
      { mode: 0o755 },
    );
  // The path stays the same for the whole test and one Kicads object lives through both versions,
  // so what it notices can come from the file at that path alone.
  const kicads = new Kicads(() => cli);
  const changed = vi.fn();
  kicads.onChange(changed);
  const root = copyOf("pic_programmer");
  const design = { pro: "pic_programmer.kicad_pro", sch: "pic_programmer.kicad_sch", pcb: null };
  // Asks for the current KiCad anew on each call, which is what lets the replaced script be
  // noticed. The empty problems list shows that the checks really ran, so a count of 0 is not a
  // failed run.
  const unknownLibraries = async () => {
    const { findings, problems } = await runChecks(root, design, (await kicads.current())!);
    expect(problems).toEqual([]);
    return findings.filter(({ description }) => description.includes("does not include the")).length;
  };

  // KiCad reads the library tables of its own version's folder only; without any, KiCad 9 finds no fault
  become("echo 99.0.7 && exit");
  // The script claims 99.0.7 while the real program does the checking, so the tables it looks for
  // are not where the claimed version has them. From 10 on that gives findings; a real 9 gives 0,
  // and the comparison is then false on both sides.
  expect((await unknownLibraries()) > 0).toBe(kicadMajor() >= 10);
  become(":");
  expect(await unknownLibraries()).toBe(0);
  expect(majorOf((await kicads.current())!)).toBe(kicadMajor());
  // The listener was added before the first question, yet it hears one change for the two
  // versions: the replacement counts, the first finding does not.
  expect(changed).toHaveBeenCalledTimes(1);
  // Each line break is one --version call. The current KiCad was asked for three times, but the
  // two scripts were questioned once each.
  expect(readFileSync(asked, "utf8")).toBe("\n\n");
});

it("knows where each system has the rest of a KiCad", () => {
  const bundle = "/Applications/KiCad/KiCad.app/Contents";
  // The system is an argument and the paths need not exist, so the layouts of macOS and Windows
  // can be checked on any machine.
  const mac = layoutOf(`${bundle}/MacOS/kicad-cli`, "darwin");
  expect(mac.pythons[0]).toBe(`${bundle}/Frameworks/Python.framework/Versions/Current/bin/python3`);
  expect(mac.editors("pcbnew")).toEqual({ file: "open", args: ["-a", `${bundle}/Applications/pcbnew.app`] });
  const windows = layoutOf("C:\\KiCad\\9.0\\bin\\kicad-cli.exe", "win32");
  expect([windows.pythons, windows.editors("kicad").file, windows.shared]).toEqual([
    ["C:\\KiCad\\9.0\\bin\\python.exe"],
    "C:\\KiCad\\9.0\\bin\\kicad.exe",
    ["C:\\KiCad\\9.0\\share\\kicad"],
  ]);
  // The folder beside the program's own bin comes before the system's, so a KiCad in /opt/kicad10
  // is matched with its own shared files first.
  expect(layoutOf("/opt/kicad10/bin/kicad-cli", "linux").shared).toEqual([
    "/opt/kicad10/share/kicad",
    "/usr/share/kicad",
  ]);
});

it("finds a Flatpak's KiCad with its libraries, also by the script of earlier versions", async () => {
  const home = scratch("flatpak");
  const host = { platform: "linux", env: {}, home } as const;
  const installation = join(home, ".local/share/flatpak");
  // This empty folder is enough for the Flatpak to be listed. The last place is the one compared,
  // so other KiCads found on the machine may stand before it.
  mkdirSync(join(installation, "app/org.kicad.KiCad"), { recursive: true });
  expect((await places(host)).at(-1)).toBe("flatpak:user");
  // The script's path lies under /x and not under the made-up home, so it is recognised by how it
  // ends.
  expect(placeNamed("/x/.gavrovesk/kicad-config/flatpak-kicad-cli", host)).toBe("flatpak:user");
  const kicad = around("flatpak:user", host);
  expect(kicad).toMatchObject({
    cli: { file: "flatpak", args: ["run", "--command=kicad-cli", "org.kicad.KiCad"] },
    settingsHome: join(home, ".var/app/org.kicad.KiCad/config/kicad"),
    scratch: join(home, ".cache/gavrovesk/scratch"),
  });
  expect(kicad.stock!.symbols).toContain(`${installation}/runtime/org.kicad.KiCad.Library.Symbols/`);

  // KiCad 10 names its stock table by where it sees it itself
  const settings = join(home, "10.0");
  // These paths are worked out before anything exists there, so the test has to make the folders
  // itself before it fills them.
  const { symbols, tables } = kicad.stock!;
  for (const folder of [settings, symbols, tables[0]!]) mkdirSync(folder, { recursive: true });
  const row = (name: string, type: string, uri: string) =>
    `(sym_lib_table (lib (name "${name}")(type "${type}")(uri "${uri}")))`;
  // The person's table has one row that points to another table, by a path that exists inside the
  // sandbox alone. The reader has to turn it into the table folder outside, written next, and list
  // that table's rows: the result is Device, not KiCad. Its status is ok because Device.kicad_sym
  // lies in the symbols folder.
  writeFileSync(join(settings, "sym-lib-table"), row("KiCad", "Table", "/app/template/sym-lib-table"));
  writeFileSync(join(tables[0]!, "sym-lib-table"), row("Device", "KiCad", "$(KICAD10_SYMBOL_DIR)/Device.kicad_sym"));
  writeFileSync(join(symbols, "Device.kicad_sym"), "");
  const whole = { ...kicad, version: "10.0.3", stamp: "", python: null, settings, data: home };
  expect(await readLibTables(whole)).toMatchObject([{ nickname: "Device", status: "ok" }]);

  const elsewhere = scratch("disk");
  // The board's folder was never made, so a path under the home passes without having to exist.
  await mustSee(kicad, join(home, "board"), host);
  await expect(mustSee(kicad, elsewhere, host)).rejects.toThrow(`can’t see ${elsewhere}.`);
  // The link lies inside the home but leads out of it. What counts is where it ends, so it is
  // refused like the folder itself.
  symlinkSync(elsewhere, join(home, "link"));
  await expect(mustSee(kicad, join(home, "link"), host)).rejects.toThrow("can’t see");
  mkdirSync(join(installation, "overrides"));
  // The list is split at semicolons and the ":rw" ending is not part of the path, so a board below
  // the granted folder now passes.
  writeFileSync(join(installation, "overrides/org.kicad.KiCad"), `[Context]\nfilesystems=~/x;${elsewhere}:rw;\n`);
  await mustSee(kicad, join(elsewhere, "board"), host);
  // This replaces the earlier grant. "host" lets /srv/board through but still not the scratch
  // folder, so it must not be read as every path.
  writeFileSync(join(installation, "overrides/org.kicad.KiCad"), "[Context]\nfilesystems=host;\n");
  await mustSee(kicad, "/srv/board", host);
  await expect(mustSee(kicad, elsewhere, host)).rejects.toThrow("can’t see");
});
