/*
 * Drives the workbench in a real browser, with a fresh one opened for every test. The page is used
 * as a person would, by roles and visible texts, while `ask` sends requests to the hub directly to
 * set up or read what the page is not being tested for. Replies of the agent come from a script of
 * turns, so chats run the same way each time. As the page follows the hub and the window with a
 * delay, tests wait for a text or poll before they read a value that may still change.
 */
import { existsSync, mkdirSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { look, openWorkbench, route } from "../../../../testing/browser.js";
import { copyOf, scratch } from "../../../../testing/kicad.js";

const script = { turns: [[{ say: "Hello." }]] };

test("typing into the composer never lets in a browser that asks to pair; a click on Allow does", async () => {
  const { page, ask, stranger } = await openWorkbench({ root: scratch(), script });
  // Port 0 lets the system choose a free one; the reply says which, and the phone's address is
  // built from it.
  const { listening } = await ask("devices.enable", { enabled: true, port: 0 });
  await ask("devices.browsers", { enabled: true });
  const phone = await stranger({ viewport: { width: 390, height: 820 }, hasTouch: true, isMobile: true });
  await phone.goto(`https://127.0.0.1:${listening}`);
  await phone.getByRole("button", { name: "Show" }).click();
  await look(phone, "pairing");
  const { code } = await ask("devices.pair", {});
  // Typed in lower case on purpose: the sign-in has to accept the code in either case.
  await phone.getByLabel("Code").fill(code!.toLowerCase());

  await page.getByRole("textbox", { name: "Message" }).focus();
  const allow = page.getByRole("alertdialog").getByRole("button", { name: "Allow" });
  // Keys keep coming from before the dialog appears until its button can be pressed. Only then is
  // `armed` set, so the closing space and Enter fall when they would press Allow if the dialog had
  // taken the focus.
  let armed = false;
  const typing = (async () => {
    while (!armed) await page.keyboard.type("go on ", { delay: 10 });
    await page.keyboard.type("and on \n");
  })();
  await phone.getByRole("button", { name: "Sign in" }).click();
  await allow.and(page.locator(":enabled")).waitFor();
  armed = true;
  await typing;
  const { pending, devices } = await ask("devices.status", {});
  // Read after the typing has ended: the phone still waits and no device was let in.
  expect([pending.length, devices.length]).toEqual([1, 0]);
  await look(page, "allow");

  await allow.click();
  await phone.locator(".agent-strip").waitFor();
  // 390 is the phone's whole viewport, so the main area shares its width with no side column.
  expect((await phone.getByRole("main").boundingBox())?.width).toBe(390);
  await look(phone, "phone");
  await phone.getByRole("button", { name: "New chat" }).click();
  await phone.getByRole("textbox", { name: "Message" }).fill("Hello?");
  await phone.getByRole("button", { name: "Send", exact: true }).click();
  await phone.getByText("Hello.").waitFor();
  await look(phone, "phone-chat");
});

test("sizes, the fold and the place outlast a reload, and a stage that cannot be fetched says so", async () => {
  const { page } = await openWorkbench({ demo: "ecc83", stage: "enclosure", script });
  // Until they are dragged, the side columns leave a small window's stage its room.
  const stageWidth = async () => (await page.locator("main.stage").boundingBox())?.width;
  expect(await stageWidth()).toBe(704);
  await page.setViewportSize({ width: 1024, height: 700 });
  await expect.poll(stageWidth).toBe(520);
  // Going from 704 to 520 and back to 704 shows that giving way to a small window is not stored as
  // if the user had chosen that size.
  await page.setViewportSize({ width: 1440, height: 900 });
  await expect.poll(stageWidth).toBe(704);

  // The separator may be absent from the accessibility tree, hence `includeHidden`. One pixel is
  // added so that the pointer lands on it and not on its edge.
  const handle =
    (await page
      .getByRole("separator", { name: "Resize stage list", includeHidden: true })
      .evaluate((element) => element.getBoundingClientRect().x)) + 1;
  await page.mouse.move(handle, 400);
  await page.mouse.down();
  // Far beyond what the column may take: the width expected after the reload is 360, not one that
  // follows the pointer to 700.
  await page.mouse.move(700, 400);
  await page.mouse.up();
  await page.getByRole("button", { name: "Fold", exact: true }).click();
  await page.getByRole("button", { name: /^Nets/ }).click();

  await page.reload();
  // Fold was pressed before the reload, so the strip has to be there without another press.
  await page.locator(".agent-strip").waitFor();
  await page.locator('[aria-current="page"]', { hasText: "Nets" }).waitFor();
  expect((await page.locator(".rail").boundingBox())?.width).toBe(360);

  // React itself reports what a boundary caught.
  await page.evaluate(() => {
    console.error = () => {};
  });
  // Set only after the reload, or the page's own scripts would be cut off as well. What fails now
  // is the code that Review fetches when it is first opened.
  await route(page, "**/assets/*.js", (request) => request.abort());
  await page.getByRole("button", { name: /^Review/ }).click();
  await page.getByRole("alert").getByText("This view could not be shown").waitFor();
});

test("in a small window a stage that is opened is not covered by the part picked before, and a long tooltip ends", async () => {
  const { page } = await openWorkbench({ demo: "ecc83", stage: "parts", script });
  await page.setViewportSize({ width: 900, height: 700 });
  await page.getByRole("main").getByRole("button", { name: "U1", exact: true }).first().click();
  const inspector = page.getByRole("tab", { name: "Inspector", exact: true });
  await inspector.waitFor();
  const nets = page.getByRole("button", { name: /^Nets/ });
  await nets.click();
  await page.locator("main.stage td").first().waitFor();
  // Counted once the table of nets is drawn, so a zero means the inspector gave way to the stage
  // and not that the page was still changing.
  expect(await inspector.count()).toBe(0);

  // Takes the pointer off the button, so that the next hover enters it anew and the tooltip is
  // made from the title just set.
  await page.mouse.move(0, 0);
  await nets.evaluate((button) => button.setAttribute("title", "A finding among very many\n".repeat(80)));
  await nets.hover();
  const { y, height } = (await page.locator(".tooltip").boundingBox())!;
  // Eighty lines are more than the window's 700 pixels hold, yet the tooltip must lie within them,
  // and the document must not grow because of it.
  expect([y >= 0, y + height <= 700]).toEqual([true, true]);
  expect(await page.evaluate("document.documentElement.scrollHeight")).toBe(700);

  await page.mouse.move(0, 0);
  await nets.evaluate((button) => button.setAttribute("title", "A long finding in one text. ".repeat(80)));
  await nets.hover();
  const text = page.locator(".tooltip > div", { hasText: "in one text" });
  // The same length without line breaks: the text wraps, and a difference of 0 means no wrapped
  // line is hidden below the edge of its box.
  expect(await text.evaluate((lines) => lines.scrollHeight - lines.clientHeight)).toBe(0);
});

test("the desktop's commands open stages and dialogs, and connect to a computer that wants its code", async () => {
  const defaults = scratch("defaults");
  const { page, ask, projectId } = await openWorkbench({
    demo: "ecc83",
    stage: "nets",
    env: { GAVROVESK_DEFAULTS: defaults },
    // Stands in for the bridge that the desktop application gives the page. The page hands its
    // listener to `onCommand`, which stores it as the global `command` for the helper below to
    // call. One computer, Lab, is found at once, and it connects only when a code is given.
    initScript: () => {
      Object.assign(globalThis, {
        gavroveskDesktop: {
          onCommand(listener: unknown) {
            Object.assign(globalThis, { command: listener });
            return () => {};
          },
          connectComputer: async () => ({ ok: false, error: "Not available here." }),
          findComputers(listener: (found: unknown) => void) {
            listener([{ name: "Lab", port: 3871, self: false }]);
            return () => {};
          },
          peekComputer: async () => ({ ok: true, certificate: "AB:CD" }),
          connectByCode: async (_name: string, code: string) =>
            code ? { ok: true } : { ok: false, error: "", needsCode: true },
        },
      });
    },
  });
  const command = (...args: string[]) => page.evaluate(`command(...${JSON.stringify(args)})`);
  await command("stage", "enclosure");
  // Every plain object inherits a "constructor", so a careless lookup would take this for a stage.
  // The place has to stay at the enclosure.
  await command("stage", "constructor");
  expect(await page.evaluate("location.hash")).toContain("s=enclosure");

  await command("project-info");
  await page.getByRole("dialog", { name: "Project" }).getByRole("heading", { name: "ecc83" }).waitFor();
  await page.getByText(/^Also in this folder, not open: ecc83-pp_v2.kicad_pro/).waitFor();
  await look(page, "project-info");
  await page.keyboard.press("Escape");

  await command("feedback");
  await page.getByText("This build has nowhere to send feedback.").waitFor();
  // With no endpoint there is nothing to send to, so the form isn't offered either.
  expect(await page.getByLabel("Email").count()).toBe(0);
  await look(page, "feedback-nowhere");
  await page.keyboard.press("Escape");
  // Written while the hub runs: the next time the dialog opens, it has to find the endpoint
  // without a restart.
  writeFileSync(join(defaults, "feedback.json"), '{"endpoint":"http://127.0.0.1:9/"}');
  await command("feedback");
  await page.getByText(/^Sent with Gavro Vesk/).waitFor();
  await page.getByRole("dialog").getByLabel("Message").fill("Nice.");
  await page.getByLabel("Email").fill("nobody");
  await page.getByRole("dialog").getByRole("button", { name: "Send" }).click();
  await page.getByText("That email address doesn't look right.").waitFor();
  await look(page, "feedback");

  await command("connect-computer");
  await page.getByRole("button", { name: "Lab" }).click();
  // Seven letters leave Connect disabled. The eighth completes the code, and the Enter typed right
  // after it sends the form.
  await page.getByLabel("Code").fill("ABCD-EFG");
  expect(await page.getByRole("button", { name: "Connect" }).isDisabled()).toBe(true);
  await page.keyboard.type("H\n");
  await page.getByText("Waiting for Allow on Lab").waitFor();
  await look(page, "connect");

  await ask("project.remove", { projectId });
  await page.reload();
  await page.getByRole("heading", { name: /^(?:Welcome to|No project)/ }).waitFor();
  // The command has to answer without a project too, with a notice in place of the dialog.
  await command("project-info");
  await page.getByRole("status").getByText("No project open").waitFor();
});

test("a project whose folder is away says so, and is found again", async () => {
  const { page, root } = await openWorkbench({ root: scratch() });
  renameSync(root, `${root}-away`);
  await page.reload();
  await page.getByText(`The folder ${root} is gone`).waitFor();
  // The folder is put back before the button is pressed, since it's the check that has to find it.
  renameSync(`${root}-away`, root);
  await page.getByRole("button", { name: "Check again" }).click();
  await page.getByRole("button", { name: "Open Brief" }).waitFor();
});

test("of the designs that aren't open, only those that share a folder are to be copied", async () => {
  const root = scratch();
  for (const pro of ["a/one", "b/two", "c/four", "c/three"]) {
    // The ".." takes off the file's name, so "a/one" makes the folder "a".
    mkdirSync(join(root, pro, ".."), { recursive: true });
    writeFileSync(join(root, `${pro}.kicad_pro`), "{}");
  }
  const { page } = await openWorkbench({ root });
  await page.getByRole("button", { name: "Project info" }).click();
  // The dot in "c.four" matches either kind of path separator. Two projects share the folder "c",
  // so opening the folder would not single one out, and copying is advised; "b/two" has its folder
  // to itself and can simply be opened.
  await page
    .getByText(/^Also in this folder, not open: c.four.kicad_pro, c.three.kicad_pro\. .* copy its files/)
    .waitFor();
  await page.getByText(/^Each in a folder of its own, not open: b.two.kicad_pro\. .* open its folder\.$/).waitFor();
});

test("Back and Forward lead through the stages and projects that were opened, and leave the chat open", async () => {
  // The agent's `show` call is what moves the page from Review to the Schematic, so a step made by
  // the agent counts in the history like a click.
  const turns = [[{ tool: "show", input: { targets: ["R2"] } }, { say: "There it is." }]];
  const scene = { demo: "pic_programmer", stage: "nets", script: { turns } };
  const { page, base, ask, projectId, root } = await openWorkbench(scene);
  const other = await ask("project.add", { root: copyOf("ecc83") });
  const isAt = async (project: string, stage: string) => {
    await page.locator('[aria-current="page"]', { hasText: stage }).waitFor();
    expect(await page.getByRole("combobox", { name: "Project" }).inputValue()).toBe(project);
  };
  await page.getByRole("button", { name: /^Fab/ }).click();
  await page.getByRole("button", { name: /^Review/ }).click();
  await page.getByRole("textbox", { name: "Message" }).fill("Where is R2?");
  await page.keyboard.press("Enter");
  await isAt(projectId, "Schematic");
  await page.getByText("There it is.").waitFor();
  // The stage stays while the project changes, which makes this a further step in the history.
  await page.getByRole("combobox", { name: "Project" }).selectOption(other.projectId);
  await isAt(other.projectId, "Schematic");

  // As the desktop application opens its window again.
  const again = await page.context().newPage();
  // The address names neither project nor stage, so the one opened last has to come back.
  await again.goto(base);
  await expect.poll(() => again.getByRole("combobox", { name: "Project" }).inputValue()).toBe(other.projectId);
  await again.close();

  await page.goBack();
  await isAt(projectId, "Schematic");
  // The steps were Nets, Fab, Review and Schematic, then the other project, and Back has to pass
  // them in reverse, one at a time.
  for (const stage of ["Review", "Fab", "Nets"]) {
    await page.goBack();
    await isAt(projectId, stage);
  }
  // Nets was opened before the question was asked, yet going back to it must not close the chat.
  expect(await page.getByText("There it is.").count()).toBe(1);
  await page.goForward();
  await isAt(projectId, "Fab");
  expect(await page.evaluate("location.hash")).toMatch(/s=fab&t=/);
  await page.evaluate(`location.hash = "#p=${projectId}&s=parts"`);
  await isAt(projectId, "Parts");

  await page.getByRole("button", { name: "Project info" }).click();
  await page.getByRole("button", { name: "Remove from Vesk" }).click();
  await page.getByText(/^The folder and its files stay. Its chats, .* are gone from Vesk/).waitFor();
  await look(page, "project-removal");
  // The first click only says what will be lost; this second one removes the project. The page
  // then turns to the project that is left, and the files on disk remain.
  await page.getByRole("button", { name: "Remove from Vesk" }).click();
  await page.locator(".rail .project", { hasText: "ecc83" }).waitFor();
  expect(existsSync(join(root, "pic_programmer.kicad_pro"))).toBe(true);
});
