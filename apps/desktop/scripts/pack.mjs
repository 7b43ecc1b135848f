// Packs what is built. The application's archive holds one line; its code, the hub and their packages lie as plain
// files among the resources, beside the Node that runs this script, which then runs the hub. So nothing is compiled
// again, and a package is for the system that made it.

import { cpSync, existsSync, mkdirSync, mkdtempSync, readdirSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join, relative } from "node:path";
import { build } from "electron-builder";
import { manifestOf, packagesOf } from "../../../scripts/shipped.mjs";
import { ROOT } from "../../../scripts/steps.mjs";

const DESKTOP = join(ROOT, "apps", "desktop");
/** Of our own packages; sources and tests stay behind. */
const SHIPPED = new Set(["package.json", "dist", "data", "app-icons"]);
/** What SQLite's build leaves beside its one library. */
const BUILD_LEFTOVERS = /better-sqlite3[\\/](deps|src|build[\\/](?!Release([\\/]better_sqlite3\.node)?$))/;

/**
 * @param {{ out: string, target?: "dir", electronDist?: string }} options `target` "dir" makes only the folder that an
 * installer would hold, and `electronDist` is an Electron to use in place of the download.
 */
export async function pack({ out, target, electronDist }) {
  const { productName, version, description, devDependencies } = manifestOf(DESKTOP);
  const app = mkdtempSync(join(tmpdir(), "gavrovesk-app-"));
  const named = { name: "gavro-vesk", productName, desktopName: "gavro-vesk.desktop" };
  const manifest = { ...named, version, description, author: productName, main: "main.mjs" };
  writeFileSync(join(app, "package.json"), JSON.stringify(manifest));
  writeFileSync(join(app, "main.mjs"), 'import "@gavrovesk/desktop/main";\n');
  try {
    await build({
      projectDir: app,
      publish: "never",
      config: {
        appId: "com.gavrovesk.vesk",
        directories: { output: out },
        electronVersion: devDependencies.electron,
        electronDist,
        icon: join(DESKTOP, "app-icons", "black.png"),
        protocols: { name: productName, schemes: ["gavrovesk"] },
        // The packages are ours to add: the builder neither rebuilds nor collects any.
        beforeBuild: () => false,
        afterPack: ({ packager, appOutDir }) => addResources(packager.getResourcesDir(appOutDir)),
        // Has the update files written beside the installer. The address is never asked: the application sets its own.
        publish: { provider: "generic", url: "https://updates.invalid" },
        linux: { target: target ?? "AppImage", category: "Development" },
        // Updates on macOS come as a zip.
        mac: { target: target ?? ["dmg", "zip"], category: "public.app-category.developer-tools", identity: null },
        win: { target: target ?? "nsis" },
      },
    });
  } finally {
    rmSync(app, { recursive: true });
  }
}

/** @param {string} resources */
function addResources(resources) {
  const copy = (/** @type {string} */ from, /** @type {string} */ to) =>
    cpSync(realpathSync(from), join(resources, to), {
      recursive: true,
      filter: (path) => !BUILD_LEFTOVERS.test(path) && !/\.(map|d\.[cm]?ts)$/.test(path),
    });
  for (const folder of packagesOf("@gavrovesk/desktop")) {
    const ours = manifestOf(folder).name.startsWith("@gavrovesk/");
    mkdirSync(join(resources, relative(ROOT, folder)), { recursive: true });
    for (const name of readdirSync(folder))
      if (ours ? SHIPPED.has(name) : name !== "node_modules")
        copy(join(folder, name), join(relative(ROOT, folder), name));
  }
  copy(process.execPath, basename(process.execPath).endsWith(".exe") ? "node.exe" : "node");
  copy(join(ROOT, "packages", "ui", "dist"), "ui");
  copy(join(ROOT, "packages", "hub", "data", "defaults"), "defaults");
  // The builder writes this only for an installer, and the updater downloads nothing without it.
  const updates = join(resources, "app-update.yml");
  if (!existsSync(updates)) writeFileSync(updates, "updaterCacheDirName: gavro-vesk-updater\n");
}
