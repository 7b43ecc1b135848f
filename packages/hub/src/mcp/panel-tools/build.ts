// `panel_build`: starts a build or joins the one under way, tells its steps, and waits for it as long as an agent will.

import { posix } from "node:path";
import { messageOf } from "@gavrovesk/protocol/text";
import type { PanelBuild } from "@gavrovesk/protocol/wire/panel";
import type { ServerContext } from "@modelcontextprotocol/server";
import { countFindings } from "../../fab/rules.js";
import { KikitMissing, type PanelService } from "../../panel/service.js";
import { within } from "../../within.js";
import { projectOf } from "../design.js";
import { paragraphs } from "../fab-tools/describe.js";
import { tellAgent } from "../progress.js";
import type { ToolContext } from "../registry.js";
import { describeBuild } from "./describe.js";

/**
 * Runs one `panel_build` call: it installs KiKit if asked, starts or joins the build, passes its
 * steps on, and waits a limited time. A build that ends in time is described, with a line on
 * saving; otherwise the answer tells how far it is and asks for another call. The wait comes from
 * the environment in milliseconds: unset, zero or unreadable gives 50 000, and a negative value
 * gives 0.
 */
const waitMs = () => Math.max(0, Number(process.env.GAVROVESK_PANEL_WAIT_MS) || 50_000);

export async function buildAndTell(
  chat: ToolContext,
  request: ServerContext,
  { save = false, install = false },
): Promise<string> {
  const { hub, threadId } = chat;
  const { projectId } = projectOf(chat);
  const panels = await hub.panels();
  // Installing comes before the build starts, and any state but ready ends the call here.
  if (install) {
    const { state, error } = await panels.install(projectId);
    if (state !== "ready") throw new Error(error ?? "KiKit could not be installed.");
  }

  // Kept outside the callback because the answer after a timeout quotes the latest step; this
  // first text serves when no step has come by then.
  let doing = "Building the panel: KiKit";
  const building = panels.build(projectId, threadId);
  // A step is reported when it begins, so step 3 of 8 counts as 2 done.
  const stop = panels.follow(projectId, (step) => {
    doing = `Building the panel: ${step.what}`;
    hub.toolProgress(threadId, "panel_build", doing);
    tellAgent(request, { progress: step.step - 1, total: step.of, message: doing });
  });
  try {
    // The race also takes the failure of a build that outlasts the wait.
    const build = await within(building, waitMs());
    // A failed build gets a line on saving only if saving was asked for.
    if (build)
      return paragraphs(
        describeBuild(build, await panels.file(projectId, build.id, "preview")),
        (save || build.ok) && (await saveLine(chat, panels, build, save)),
      );
    const since = panels.buildingSince(projectId);
    const time = since === null ? "" : ` (${Math.round((Date.now() - since) / 1000)} s so far)`;
    return `${doing}${time}; the build goes on in Vesk. Call panel_build again with the same arguments to wait for it${save ? " and save it" : ""}.`;
  } catch (error) {
    // Only a missing KiKit can be cured by installing it, so other errors pass through unchanged.
    if (!(error instanceof KikitMissing) || error.status.state !== "missing") throw error;
    throw new Error(`${error.message} Ask the person; when they agree, call panel_build {install_kikit: true}.`);
  } finally {
    // Runs after a timeout too: the build goes on, but this call no longer follows it and the
    // chat's progress line is cleared.
    stop();
    hub.toolProgress(threadId, "panel_build", null);
  }
}

/**
 * Decides between saving and saying why not. Without `save` it only explains, looking first at the
 * chat's mode, then at errors. With `save`, a Plan chat is refused, and other chats go to the
 * panel service, which is told through `review` whether the chat is anything but direct.
 */
async function saveLine(
  chat: ToolContext,
  panels: PanelService,
  { id, findings }: PanelBuild,
  save: boolean,
): Promise<string> {
  const { projectId, plan, mode } = projectOf(chat);
  const review = mode !== "direct";
  if (!save && review)
    return `In a ${plan ? "Plan" : "Staged"} chat the panel is a preview; the person saves it from the Fab stage.`;
  if (!save && countFindings(findings).errors > 0) return "Not saved: with an error, only the person can save it.";
  if (!save)
    return "Not saved yet: panel_build {save: true} saves this build into panel/ (instant, the build is reused).";
  if (plan)
    return "Plan chat: the design is read-only, so the panel was not saved into panel/. The person saves it from the Fab stage.";
  // A refused or failed save becomes a sentence, so the agent still gets the report of the build
  // that did succeed.
  try {
    const { folder, files } = await panels.save(
      projectId,
      { kind: "agent", threadId: chat.threadId, review },
      { buildId: id },
    );
    return `Saved into ${folder}/: ${files.map((file) => posix.basename(file)).join(", ")}. Design history leaves these out (.gavrovesk/history-exclude): they are rebuilt from the board.`;
  } catch (error) {
    return `Not saved: ${messageOf(error)}`;
  }
}
