// The profile, the order notes and the order files as an agent reads them.

import { FINISH_LABEL } from "@gavrovesk/protocol/fabs";
import { joined, lowerFirst, plural } from "@gavrovesk/protocol/text";
import type {
  FabFinding,
  OrderFilesResult,
  OrderNotesResult,
  OrderTarget,
  ProfileSource,
  ProfileStatus,
} from "@gavrovesk/protocol/wire/fab";
import { firstOf, SEVERITY_RANK } from "../../fab/rules.js";
import { table } from "../design.js";

const MOST_FINDINGS = 30;

const SOURCE: Record<ProfileSource["from"], string> = {
  board: "board",
  project: "panel settings",
  default: "default",
  profile: "chosen; otherwise",
};

export const paragraphs = (...parts: (string | false | null)[]): string => parts.filter(Boolean).join("\n\n");

export function describeProfile(status: ProfileStatus): string {
  const { profile, copper, boardFinish, seeded, sources, options, boardError } = status;
  const { layers, thickness, stackup, finish, impedance, assembly, quantity } = profile;
  const row = (label: string, field: ProfileSource["field"], value: string | number) => {
    const source = sources.find((one) => one.field === field);
    return [label, String(value), source ? `${SOURCE[source.from]}: ${source.text}` : ""];
  };
  const tier = options.assembly.find(({ id }) => id === assembly.type)?.label ?? assembly.type;
  const rows = [
    row("Fab", "fab", status.fab.name),
    row("Copper layers", "layers", layers),
    row("Thickness", "thickness", `${thickness} mm`),
    row("Stackup", "stackup", stackup ?? "none chosen"),
    row("Outer copper", "outerOz", copper.outer),
    ...(copper.inner === null ? [] : [row("Inner copper", "innerOz", copper.inner)]),
    row("Surface finish", "finish", finish ? FINISH_LABEL[finish] : (boardFinish ?? "not chosen")),
    row("Impedance control", "impedance", impedance ? "yes" : "no"),
    row("Assembly", "assembly.type", assembly.type === "none" ? "none (bare boards)" : lowerFirst(tier)),
    row("Assembly sides", "assembly.sides", assembly.sides),
    row("Quantity (boards)", "quantity", quantity ?? "not set"),
  ];
  const where = seeded
    ? "read from the board; nothing chosen yet"
    : "what was chosen, from .gavrovesk/fab.json; the rest follows the board";
  return paragraphs(
    `# Manufacturing profile (${where})`,
    boardError && `Board: ${boardError}`,
    table(["Field", "Value", "From"], rows),
    choices(status),
    findingsTable(status.findings),
  );
}

export function describeNotes({ target, lines, confirm, missing }: OrderNotesResult): string {
  const answers = lines.map(({ label, value, source }) => [label, value, source]);
  const rules = confirm.map(({ label, value }) => [label, value]);
  return paragraphs(
    `# Order notes for the ${target} (what to enter on the fab’s order form)`,
    table(["Field", "Value", "From"], answers),
    rules.length > 0 && `Confirm with the fab:\n${table(["Rule", "What"], rules)}`,
    missing.length > 0 && ["Before ordering:", ...missing.map(({ text }) => `- ${text}`)].join("\n"),
  );
}

/** `notes` were made with the files; null where that failed. */
export function describeOutputs(target: OrderTarget, result: OrderFilesResult, notes: OrderNotesResult | null): string {
  const { folder, bomLines, placements, boards, leftOff, preview, bare } = result;
  const off = bare ? "Not in the BOM" : "Not assembled";
  const files = result.files.map(({ path, bytes }) => [path, String(bytes)]);
  const reasons = [...new Set(leftOff.map(({ why }) => why))].map((why) => {
    return [why, leftOff.flatMap((part) => (part.why === why ? [part.ref] : [])).join(", ")];
  });
  const turned = result.rotated.map(({ footprint, degrees, from, count }) => [
    footprint,
    `${degrees}`,
    from,
    `${count}`,
  ]);
  const shifted = (result.shifted ?? []).map(({ footprint, refs, mm }) => [footprint, firstOf(refs), `${mm}`]);
  const found = result.findings.filter(({ severity }) => severity === "error").map(({ text }) => text);
  const others = notes?.missing.filter(({ severity, text }) => severity === "error" && !found.includes(text)) ?? [];
  const errors = [
    found.length > 0 && `${plural(found.length, "error")} among the findings below`,
    others.length > 0 && `${plural(others.length, "error")} under “Before ordering”`,
  ];
  const cached = " (a preview in Vesk’s cache: in a Staged or Plan chat nothing is written into the project)";
  return paragraphs(
    `# Order files for the ${target}${preview ? cached : ""}`,
    `Folder: ${folder}. BOM: ${plural(bomLines, "line")}. Placements: ${placements}${boards > 1 ? ` on ${boards} boards` : ""}.`,
    errors.some(Boolean) && `Not ready to order: ${joined(errors, ", ")}.`,
    table(["File", "Bytes"], files),
    bare && "Bare boards: the fab assembles nothing and takes the Gerbers alone.",
    reasons.length > 0 ? `${off}:\n${table(["Why", "Parts"], reasons)}` : `${off}: nothing.`,
    turned.length > 0
      ? `Rotation corrections:\n${table(["Footprint", "Degrees", "From", "Placements"], turned)}`
      : "Rotation corrections: none.",
    shifted.length > 0 &&
      `Placed at the middle of their pads and holes, not at the footprint’s origin as in KiCad’s own placement file:\n${table(["Footprint", "Parts", "mm from the origin"], shifted)}`,
    findingsTable(result.findings),
  );
}

/** The most severe first. */
export function findingsTable(findings: readonly FabFinding[]): string {
  if (findings.length === 0) return "Findings: none.";
  const rows = findings
    .toSorted((a, b) => SEVERITY_RANK[b.severity] - SEVERITY_RANK[a.severity])
    .slice(0, MOST_FINDINGS)
    .map(({ severity, stage, rule, text }) => [severity, stage, rule ?? "", text]);
  const more = findings.length - rows.length;
  return table(["Severity", "Stage", "Rule", "Finding"], rows) + (more > 0 ? `\n…and ${more} more.` : "");
}

function choices({ options, profile }: ProfileStatus): string {
  const ids = (list: readonly { id: string }[]) => list.map(({ id }) => id).join(" | ");
  const stackups = options.stackups.filter(({ layers }) => layers === profile.layers).map(({ name }) => name);
  const offered = [
    `fab ${ids(options.fabs)}`,
    `finish ${ids(options.finishes)}`,
    `assembly ${ids(options.assembly)}`,
    `thickness ${options.thickness.join(" | ")} mm`,
    ...(stackups.length > 0 ? [`stackup ${stackups.join(" | ")}`] : []),
  ];
  return `Choices: ${offered.join("; ")}`;
}
