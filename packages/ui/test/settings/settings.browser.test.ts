/*
 * Works through the settings dialog in a browser, from the welcome screen to agents, providers,
 * remote access, licences and the panes of the desktop. The environment given to the hub decides
 * which programs it can find, so agent programs installed on the machine do not sway the outcome.
 * The helpers find a row by its title and move between panes, while the tests compare the page
 * with the files in the hub's home and with the answers of `ask`. Several tests take the hub or
 * KiCad away and bring it back, and there the order of the steps is what is tested.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import jsQR from "jsqr";
import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import { look, openWorkbench } from "../../../../testing/browser.js";
import { scratch } from "../../../../testing/kicad.js";
import { installPrograms } from "../../../hub/test/agents/programs.js";

/**
 * Resolved from this module's own place, so it does not matter which folder the tests are started
 * in.
 */
const STAND_IN = fileURLToPath(new URL("../../../../testing/agents/acp.mjs", import.meta.url));
/**
 * One turn with one sentence, the very one that `chat` waits for.
 */
const script = { turns: [[{ say: "Hello from the stand-in." }]] };
/** With none of this machine's agent programs. */
const PATH = "/usr/bin:/bin";

/** Without one an agent's sign-in could open no browser. */
const SCREEN = { DISPLAY: ":0" };

const button = (within: Page | Locator, name: string) => within.getByRole("button", { name, exact: true });
const field = (within: Page | Locator, name: string) => within.getByRole("textbox", { name, exact: true });
const settingsOf = (page: Page) => page.getByRole("dialog", { name: "Settings" });
/**
 * What `has` is given is looked up inside each row, so it has to start from the page; started from
 * a pane, it would look for that pane within the row. Only a Locator has a `page` method, which
 * tells the two types apart. The title must match in full.
 */
const rowOf = (within: Page | Locator, name: string) =>
  within
    .locator(".setup-row")
    .filter({ has: ("page" in within ? within.page() : within).locator(`strong:text-is("${name}")`) });

/**
 * Opens the dialog only when it is closed, so it also serves to change panes. What it returns
 * means whichever pane is showing, not the one named: a `pane` kept from one call follows along
 * when another is opened.
 */
async function openPane(page: Page, name: string): Promise<Locator> {
  const settings = settingsOf(page);
  if (!(await settings.isVisible())) await button(page, "Settings").click();
  await button(settings.getByRole("navigation"), name).click();
  return settings.locator(".pane");
}

/**
 * The menu is looked up on the whole page, as it need not lie within the row that opens it.
 */
async function pick(row: Locator, item: string): Promise<void> {
  await row.getByRole("button", { name: /^More/ }).click();
  await row.page().getByRole("menu").getByText(item, { exact: true }).click();
}

async function chat(page: Page): Promise<void> {
  await field(page, "Message").fill("Hello?");
  await button(page, "Send").click();
  await page.getByText("Hello from the stand-in.").waitFor();
}

test("takes a newcomer from the welcome screen to a chat with an own program", async () => {
  const { page, home, ask, killHub, startHub } = await openWorkbench({ env: { PATH }, restarts: true });
  await rowOf(page, "Agent").getByText("None").waitFor();
  await look(page, "welcome-rows");
  await button(page, "Choose…").click();
  const settings = settingsOf(page);
  await settings.getByText("Set up one").waitFor();
  const panes = ["Setup", "Providers", "Agents", "Remote", "Licenses", "About"];
  // The texts are read once and without waiting, so the dialog has to be filled by now. A plain
  // browser gets neither "General" nor "Appearance", which the desktop has.
  expect(await settings.getByRole("navigation").getByRole("button").allTextContents()).toEqual(panes);
  await look(page, "settings-setup");

  // a path that is refused, and an Escape that closes only the box
  await pick(rowOf(settings, "KiCad"), "Other kicad-cli…");
  await field(settings, "KiCad path").fill("/none");
  await page.keyboard.press("Enter");
  await settings.getByRole("alert").getByText("/none is not a working kicad-cli.").waitFor();
  // Two boxes are now opened in different rows, to be closed one by one.
  await pick(rowOf(settings, "Simulate"), "Other ngspice…");
  await button(rowOf(settings, "KiCad live link"), "Turn on").click();
  // Another test's KiCad may be open meanwhile.
  await settings.getByText(/^(?:Change the KiCad settings\?|Close KiCad first)$/).waitFor();
  await look(page, "settings-setup-boxes");
  await page.keyboard.press("Escape");
  // The first Escape went to whatever had the focus; this one is aimed at the path field. The
  // dialog must outlive both, since the next step works in it.
  await field(settings, "Simulate path").press("Escape");
  await button(rowOf(settings, "Show in Vesk"), "Add to KiCad").click();
  await rowOf(settings, "Show in Vesk").getByText("Added").waitFor();
  await pick(rowOf(settings, "Show in Vesk"), "Remove from KiCad");
  await button(rowOf(settings, "Show in Vesk"), "Add to KiCad").waitFor();
  // No field and no message may be left over from the boxes above.
  await expect.poll(() => settings.locator("input, [role=alert]").count()).toBe(0);

  const pane = await openPane(page, "Agents");
  await button(pane, "Add").click();
  writeFileSync(join(home, "script.json"), JSON.stringify(script));
  await field(pane, "Name").fill("My Agent!");
  // Leaving the pane and coming back must not lose the name that was typed but not saved.
  await openPane(page, "Setup");
  await openPane(page, "Agents");
  await button(pane, "Add").click();
  expect(await field(pane, "Name").inputValue()).toBe("My Agent!");
  // The Node that runs this test, named by its full path, because the bare search path need not
  // have one.
  await field(pane, "Command").fill(process.execPath);
  await field(pane, "Arguments").fill(` ${STAND_IN}   --script ${join(home, "script.json")}`);
  await look(page, "settings-add-agent");
  await page.keyboard.press("Enter");
  await rowOf(pane, "My Agent!").getByRole("img", { name: "Installed", exact: true }).waitFor();

  // The keys in an agent's environment never reach the page, and must outlast its changes.
  const file = join(home, ".gavrovesk", "agents.json");
  const saved = JSON.parse(readFileSync(file, "utf8"));
  saved[0].env = { KEY: "secret" };
  await openPane(page, "Remote");
  // The pane has to be loaded while there still is a hub to ask.
  await pane.getByLabel("Allow remote connections").waitFor();
  await killHub();
  // Written between the two hubs, so that the new one starts out with the key.
  writeFileSync(file, JSON.stringify(saved));
  // Clicked while no hub runs. The page has to say that it is cut off, and later that the action
  // was not completed.
  await pane.getByLabel("Allow remote connections").click();
  await settings.getByText("Not connected to the hub.").waitFor();
  await startHub();
  await settings.getByText("Connected again. Your last action was not completed.").waitFor();
  await page.reload();
  await openPane(page, "Agents");
  await pick(rowOf(pane, "My Agent!"), "Add model");
  // The added condition demands that the field takes the focus by itself, without a click.
  await field(pane, "Model id").and(page.locator(":focus")).fill("big/one");
  await page.keyboard.press("Enter");
  await button(pane, "Remove big/one").waitFor();
  // Fields that are not named here are ignored. The id comes from the name: "My Agent!" in small
  // letters, with a hyphen for the space and without the mark.
  expect(JSON.parse(readFileSync(file, "utf8"))).toMatchObject([
    { id: "my-agent", env: { KEY: "secret" }, models: [{ value: "big/one" }] },
  ]);
  await button(pane, "Remove big/one").click();
  await button(pane, "More").click();
  // The only agent there is cannot be taken out of new chats, so its entry is ticked and locked.
  await page.getByRole("menuitemcheckbox", { name: "New chats", checked: true, disabled: true }).waitFor();
  await page.keyboard.press("Escape");
  // The menu has to be gone before the dialog's own button is clicked.
  await page.getByRole("menu").waitFor({ state: "detached" });
  await button(settings, "Close").click();

  await ask("project.add", { root: scratch("project") });
  await chat(page);
});

/** The search path with the stand-ins of the known programs, and none of this machine's. */
function withPrograms(): { PATH: string } {
  // installPrograms changes the search path of this very process. So the path is set to the bare
  // one, extended, read off and put back, in that order. Without the last step later programs of
  // this run would be looked for in the wrong places.
  const path = process.env.PATH!;
  process.env.PATH = PATH;
  installPrograms();
  const env = { PATH: process.env.PATH };
  process.env.PATH = path;
  return env;
}

test("a sign-in in Setup shows under Agents, and in what new chats start in", async () => {
  const env = { ...withPrograms(), ...SCREEN, CLAUDE_SIGNED_OUT: "1" };
  const { page } = await openWorkbench({ root: scratch("project"), env });
  const models = page.locator(".composer").getByLabel("Model");
  // The options of a closed select do not count as visible, so the wait is for their being in the
  // page at all.
  await models.getByText("Claude Code · signed out").waitFor({ state: "attached" });
  await rowOf(await openPane(page, "Agents"), "Claude Code")
    .getByRole("img", { name: "Signed out" })
    .waitFor();
  await button(rowOf(await openPane(page, "Setup"), "Claude Code"), "Sign in").click();
  await openPane(page, "Agents");
  await rowOf(settingsOf(page), "Claude Code").getByRole("img", { name: "Signed in" }).waitFor();
  // The composer behind the dialog has to follow without a reload.
  await models.getByText("Sonnet 5.6", { exact: true }).waitFor({ state: "attached" });
});

test("adds an endpoint, starts Plan chats with its model, and removes it", async () => {
  const { page, home, ask } = await openWorkbench({ root: scratch("project"), env: withPrograms() });
  // A setting made beforehand, which has to survive when the page writes others for the same
  // agent.
  const layout = { model: "opus" };
  await ask("settings.write", { settings: { agents: { claude: { layout } } } });
  mkdirSync(join(home, ".config", "opencode"), { recursive: true });
  const config = join(home, ".config", "opencode", "opencode.json");
  // Starts out empty, so a provider found in it later was put there through the page.
  writeFileSync(config, "{}");

  const pane = await openPane(page, "Providers");
  await rowOf(pane, "Anthropic").waitFor();
  await button(pane, "Add").click();
  await button(rowOf(pane, "DeepSeek"), "OpenCode").click();
  await rowOf(pane, "DeepSeek").getByText("opencode auth login").waitFor();
  await field(pane, "Endpoint name").fill("My Box");
  await field(pane, "Models").fill("m1, m2");
  await field(pane, "Base address").fill("127.0.0.1:8080/v1");
  expect(await button(pane.locator("form"), "Add").isDisabled()).toBe(true);
  await field(pane, "Base address").fill("http://127.0.0.1:8080/v1");
  await look(page, "settings-add-provider");
  await page.keyboard.press("Enter");
  await pane.getByText("Key:").getByText("opencode auth login").waitFor();
  // The name becomes the key in the file: "My Box" is kept as "my-box".
  expect(JSON.parse(readFileSync(config, "utf8")).provider["my-box"].options.baseURL).toBe("http://127.0.0.1:8080/v1");
  await button(pane, "Close").click();

  const box = rowOf(pane, "My Box");
  await box.getByText("127.0.0.1:8080 · ").waitFor();
  // Nothing counts as the default until the person sets one, which can also be taken back.
  const plan = pane.getByLabel("Plan model");
  expect(await plan.locator("option:checked").textContent()).toBe("None");
  // Choosing an agent without a model stores the agent alone.
  await plan.selectOption("Codex");
  await expect
    .poll(async () => (await ask("settings.read", {})).settings.defaults)
    .toEqual({ plan: { agent: "codex" } });
  await expect.poll(() => plan.locator("option:checked").textContent()).toBe("Codex");
  await plan.selectOption("None");
  // Taking it back removes the entry; no empty one is left behind.
  await expect.poll(async () => (await ask("settings.read", {})).settings.defaults).toEqual({});
  await pane.getByLabel("Agent model").selectOption("Opus 5.6");
  // Index 1 is the second option. As its name is not fixed here, any string is accepted as the
  // effort below.
  await pane.getByLabel("Agent effort").selectOption({ index: 1 });
  // Read from the page and not put together here, since the composer has to show this same value
  // at the end.
  const value = await plan.locator('optgroup[label="My Box"] > option').first().getAttribute("value");
  await plan.selectOption(value);
  await expect
    .poll(async () => (await ask("settings.read", {})).settings)
    .toMatchObject({
      agents: { claude: { layout, modes: { direct: { effort: expect.any(String) } } } },
      defaults: { plan: { provider: "my-box", agent: "opencode", model: "my-box/m1" } },
    });
  await pick(rowOf(pane, "Anthropic"), "Models");
  await field(pane, "Model id").fill("claude-next");
  await page.keyboard.press("Enter");
  await button(pane, "Remove claude-next").waitFor();
  await look(page, "settings-providers");

  await openPane(page, "Agents");
  await pick(rowOf(pane, "Codex"), "New chats");
  await rowOf(pane, "Codex").getByText("Not for new chats").waitFor();
  await pick(rowOf(pane, "OpenCode"), "Add endpoint");
  await look(page, "settings-agents");
  // Limited to the dialog's own header, because a form inside can have a Close button too.
  await button(settingsOf(page).locator("> header"), "Close").click();
  await page.getByRole("tab", { name: "Plan" }).click();
  // A Plan chat takes up the default that was set under Providers.
  await expect.poll(() => page.locator(".composer").getByLabel("Model").inputValue()).toBe(value);

  await openPane(page, "Providers");
  await pick(box, "Remove");
  // Remove in the menu only asks; this button confirms. The file is then polled, as it changes
  // some time after the click.
  await button(pane, "Remove").click();
  await expect.poll(() => readFileSync(config, "utf8")).not.toContain("my-box");
});

test("pairs a browser by its code, offers it nothing of this computer's screen, and locks it out again", async () => {
  // An agent that is signed out, and whose sign-in the hub can start.
  const bin = scratch("bin");
  // Answers "not signed in" whatever it is asked. Its folder goes in front of the search path, so
  // it is found before any other program of that name.
  writeFileSync(join(bin, "claude"), `#!/bin/sh\necho '{"loggedIn":false}'\n`, { mode: 0o755 });
  const { page, ask, stranger } = await openWorkbench({
    root: scratch("project"),
    script,
    env: { ...SCREEN, PATH: `${bin}:${PATH}` },
  });
  await ask("settings.write", { settings: { agents: { claude: { hidden: true } } } });
  // On this computer's own page the sign-in is offered in both panes. Without this the later check
  // that a paired browser lacks it would prove nothing.
  await button(rowOf(await openPane(page, "Agents"), "Claude Code"), "Sign in").waitFor();
  await button(rowOf(await openPane(page, "Setup"), "Claude Code"), "Sign in").waitFor();

  // on a port that is free
  await ask("devices.enable", { enabled: false, port: 0 });
  const pane = await openPane(page, "Remote");
  await pane.getByLabel("Allow remote connections").click();
  await pane.getByLabel("Allow browsers").click();
  await button(pane, "Pair").click();
  // This function runs in the page. It waits until the image is decoded, draws it at its natural
  // size and returns four numbers for each pixel. The test makes them into the array type that
  // jsQR reads.
  const picture = await pane.getByAltText("Pairing QR code").evaluate(async (image: HTMLImageElement) => {
    await image.decode();
    const side = image.naturalWidth;
    const canvas = new OffscreenCanvas(side, side).getContext("2d")!;
    canvas.drawImage(image, 0, 0);
    return { side, pixels: [...canvas.getImageData(0, 0, side, side).data] };
  });
  const { pairing, listening } = await ask("devices.status", {});
  // The code is truly read, so a picture that only looks right does not pass.
  expect(jsQR.default(Uint8ClampedArray.from(picture.pixels), picture.side, picture.side)?.data).toBe(pairing!.link);
  // Ports end at 65535. Leaving the field is what submits the number, and a refused one must not
  // stay in it.
  await field(pane, "Port").fill("70000");
  await field(pane, "Port").blur();
  expect(await field(pane, "Port").inputValue()).not.toBe("70000");
  await pane.getByText(new RegExp(`^https://\\S+:${listening}`)).waitFor();
  await button(pane, "Show").click();
  await look(page, "settings-pairing");

  const other = await stranger();
  await other.goto(`https://127.0.0.1:${listening}`);
  // The code is taken from the first page, as a person would copy it from the screen.
  await other.getByLabel("Code").fill((await pane.locator(".code").textContent())!);
  await button(other, "Sign in").click();
  // The code alone does not let the browser in; the page on this computer has to agree.
  await button(page.getByRole("alertdialog"), "Allow").click();
  await pane.getByText("Browser · Connected").waitFor();
  await look(page, "settings-paired");
  await chat(other);

  // A text for each pane that shows it has loaded. It is awaited first, because the search for
  // unwanted buttons looks only once and would find none in an empty pane.
  const shows = {
    Setup: "Signed out",
    Providers: "Default models",
    Agents: "claude auth login",
    Licenses: "react-dom",
    About: "Version",
  };
  for (const [name, text] of Object.entries(shows)) {
    await (await openPane(other, name)).getByText(text).first().waitFor();
    const unwanted = other.getByRole("alert").or(button(other, "Sign in")).or(button(other, "Remote"));
    // The pane's name is given as the message, so a failure tells where it happened.
    expect(await unwanted.allTextContents(), name).toEqual([]);
  }

  await button(pane, "Revoke").click();
  await other.locator(".locked").waitFor();
});

test("tells what it is made of and what it reports, and has the desktop's panes in the desktop", async () => {
  // This function runs in the page, where nothing of this module can be reached. All that it uses
  // therefore has to be made inside it.
  const initScript = () => {
    const settings = { keepRunning: true, openAtLogin: false, place: "system tray" };
    const image =
      "data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 2 2'><circle cx='1' cy='1' r='1'/></svg>";
    Object.assign(globalThis, {
      gavroveskDesktop: {
        desktopSettings: async () => settings,
        // Answers with a changed copy and leaves `settings` as it is, so each change starts again
        // from the first values.
        setDesktopSetting: async (key: string, value: boolean) => ({ ...settings, [key]: value }),
        appIcons: async () => ({ current: "black", options: [{ id: "black", label: "Black", image }] }),
        // Returns a function, as the page gets one to unsubscribe with.
        onCommand: () => () => {},
      },
    });
  };
  const defaults = scratch("defaults");
  // The endpoint is on this machine itself, so no report of the test goes out to the network.
  writeFileSync(join(defaults, "usage.json"), '{"endpoint":"http://127.0.0.1:9/"}');
  const { page, home } = await openWorkbench({ initScript, env: { PATH, GAVROVESK_DEFAULTS: defaults } });
  const git = { id: "git", name: "git", version: "2.51.0", source: "PackageKit git", licence: "GPL-2.0" };
  // Noon in UTC falls on October 29 for zones up to twelve hours behind and just under twelve
  // ahead, so the date expected below holds there.
  const installs = [{ ...git, host: "debian.org", date: "2026-10-29T12:00:00.000Z" }];
  writeFileSync(join(home, ".gavrovesk", "installs.json"), JSON.stringify(installs));

  const pane = await openPane(page, "General");
  await pane.getByLabel("Open at login").click();
  await pane.getByRole("checkbox", { name: "Open at login", checked: true }).waitFor();
  await look(page, "settings-general");
  await (await openPane(page, "Appearance")).getByRole("radio", { name: "Black" }).waitFor();

  await openPane(page, "About");
  await pane.getByText(/^Version \d+\.\d+\.\d+ \(\w{7}\)$/).waitFor();
  await pane.getByRole("button", { name: /^Usage statistics/ }).click();
  const usage = page.getByRole("dialog", { name: "Usage statistics" });
  await usage.getByLabel("Share").waitFor();
  await look(page, "settings-usage");
  await usage.getByLabel("Share").click();
  // Unticked and no longer disabled: the change has gone through, not merely been clicked.
  await usage.getByRole("checkbox", { checked: false, disabled: false }).waitFor();
  // Closes the inner dialog alone; the pane behind it is read next.
  await page.keyboard.press("Escape");
  await usage.waitFor({ state: "detached" });
  await pane.getByText("Not shared").waitFor();
  await look(page, "settings-about");

  await pane.getByRole("button", { name: /^Third-party \d+ packages/ }).click();
  await pane.getByText("2.51.0 · GPL-2.0 · debian.org · Oct 29, 2026").waitFor();
  const entry = (name: string) => pane.getByRole("button").filter({ has: page.getByText(name, { exact: true }) });
  for (const [name, words] of [
    ["react", "Meta Platforms"],
    ["@fontsource-variable/inter", "SIL OPEN FONT LICENSE"],
    ["Hershey Fonts", "Dr. A. V. Hershey"],
    ["electron", "Electron contributors"],
    ["better-sqlite3", "Joshua Wise"],
  ] as const) {
    await entry(name).click();
    // Reading the text throws if two licences are open at once, so opening one has to close the
    // one before.
    expect(await pane.locator("pre").textContent()).toContain(words);
  }
  const names = await pane.locator(".bundled .cut").allTextContents();
  expect(
    names.filter((name) =>
      /^(vite|vitest|typescript|jsqr|electron-builder|playwright-core)$|^@(types|biomejs|gavrovesk)\//.test(name),
    ),
  ).toEqual([]);
  await look(page, "settings-licences");

  await page.keyboard.press("Escape");
  await button(page, "Settings").click();
  // The dialog opens again where it was left, not on its first pane.
  await pane.getByText("Bundled").waitFor();
});

test("leads from a stage to Setup while KiCad does not start, and fills the stage by itself once it does", async () => {
  // Only a path so far; the program is written there later, under the name the hub was given from
  // the start.
  const cli = join(scratch(), "kicad-cli");
  const scene = { demo: "ecc83", stage: "nets", env: { PATH, GAVROVESK_KICAD_CLI: cli } };
  const { page, ask, projectId } = await openWorkbench(scene);
  await page.getByText(`${cli} does not start.`).waitFor();
  await page.getByText("KiCad is not working.").waitFor();
  await look(page, "no-kicad");
  await button(page, "Open Setup").click();
  await button(settingsOf(page), "Close").click();
  // Run without a working KiCad, so nothing but our own rules can find anything.
  await ask("review.checks", { projectId });
  // The layout rules found something without them, which is not all that there is.
  await page.getByRole("button", { name: "Review Not run" }).waitFor();
  await page.reload();
  writeFileSync(cli, '#!/bin/sh\nexec kicad-cli "$@"\n', { mode: 0o755 });
  // Stands for the person coming back to the window. The page has to look for KiCad again on that,
  // without a click.
  await page.evaluate("dispatchEvent(new Event('focus'))");
  await page.getByText("KiCad is not working.").waitFor({ state: "detached" });
  await page.getByRole("main").getByText("GND", { exact: true }).waitFor();
  // Only KiCad tells the parts, none of which has a number to be bought by.
  await page.getByRole("button", { name: "Review 1 error" }).waitFor();
});

test("asks back before it changes KiCad's settings, also where KiCad came while the page was open", async () => {
  const cli = join(scratch(), "kicad-cli");
  const { page } = await openWorkbench({ env: { PATH, GAVROVESK_KICAD_CLI: cli } });
  await rowOf(page, "Agent").getByText("None").waitFor();
  const pane = await openPane(page, "Setup");
  const link = rowOf(pane, "KiCad live link");
  await link.getByText("Needs KiCad").waitFor();
  // The program appears while the page is open, and here the person asks for the new look with a
  // click.
  writeFileSync(cli, '#!/bin/sh\nexec kicad-cli "$@"\n', { mode: 0o755 });
  await button(pane, "Check again").click();
  await button(link, "Turn on").click();
  // Turn on has only opened the question. After Cancel the link has to read "Off", so nothing was
  // switched.
  await button(link, "Cancel").click();
  await link.getByText("Off", { exact: true }).waitFor();
});
