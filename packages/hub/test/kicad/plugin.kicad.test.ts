import { execFileSync } from "node:child_process";
import { chmodSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { icon, installPlugin, pluginFiles, pluginInstalled } from "@gavrovesk/hub/kicad/plugin";
import { createCanvas, loadImage } from "@napi-rs/canvas";
import { expect, it } from "vitest";
import { scratch } from "../../../../testing/kicad.js";

it("installs a button that KiCad's schema describes, and knows when it is another one", async () => {
  const dir = scratch("plugins");
  expect(await pluginInstalled(dir)).toBe(false);
  const folder = await installPlugin(dir);
  expect(await pluginInstalled(dir)).toBe(true);
  const manifest = JSON.parse(readFileSync(join(folder, "plugin.json"), "utf8"));
  const schema = JSON.parse(readFileSync("/usr/share/kicad/schemas/api.v1.schema.json", "utf8"));
  expect(manifest.$schema).toBe(schema.$id);
  expect(Object.keys(manifest)).toEqual(expect.arrayContaining(schema.definitions.Plugin.required));

  const launcher = join(folder, manifest.actions[0].entrypoint);
  // A changed mode still counts as the same plugin, whereas the changed content written below does
  // not.
  chmodSync(launcher, 0o700);
  expect(await pluginInstalled(dir)).toBe(true);
  writeFileSync(launcher, "#!/bin/sh\n");
  expect(await pluginInstalled(dir)).toBe(false);
});

it("opens a link that names KiCad's socket", () => {
  const dir = scratch("launcher");
  // Found first on the PATH, this xdg-open prints its argument without a newline, so the link
  // arrives as the script's output.
  writeFileSync(join(dir, "xdg-open"), '#!/bin/sh\nprintf %s "$1"\n', { mode: 0o755 });
  // Points the other opener to a path that doesn't exist, so that the script can't use it in place
  // of the xdg-open above.
  const script = String(pluginFiles("linux")[1]!.data).replaceAll("/usr/bin/open", "/nowhere/open");
  const env = { PATH: `${dir}:${process.env.PATH}`, KICAD_API_SOCKET: "ipc:///tmp/a b&c#d?e%20.sock" };
  const link = execFileSync("sh", ["-c", script], { env, encoding: "utf8" });
  // The percent sign is escaped as well: %20 in the socket's name becomes %2520, so decoding once
  // gives back the exact name.
  expect(link).toBe("gavrovesk://kicad/show?socket=ipc:///tmp/a%20b%26c%23d%3Fe%2520.sock");
  expect(new URL(link).searchParams.get("socket")).toBe(env.KICAD_API_SOCKET);

  const [manifest, program] = pluginFiles("win32");
  expect(JSON.parse(String(manifest!.data)).actions[0].entrypoint).toBe(program!.name);
  // Once each CRLF is taken out, a line feed that remains would be one without its carriage
  // return.
  expect(String(program!.data).replaceAll("\r\n", "")).not.toContain("\n");
});

it("draws its icon in every size", async () => {
  for (const size of [24, 48]) {
    const canvas = createCanvas(size, size);
    const context = canvas.getContext("2d");
    context.drawImage(await loadImage(icon(size, [232, 10, 0])), 0, 0);
    // Points are given on a grid of 24 and scaled: at size 48, (12, 17) reads the pixel (24, 34).
    const at = (x: number, y: number) => [...context.getImageData((x * size) / 24, (y * size) / 24, 1, 1).data];
    // the frame, the letter's foot, and nothing between its arms or outside
    expect([at(12, 2), at(12, 17), at(12, 7), at(0, 0)]).toEqual([
      [232, 10, 0, 255],
      [232, 10, 0, 255],
      [0, 0, 0, 0],
      [0, 0, 0, 0],
    ]);
  }
});
