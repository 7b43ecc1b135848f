/*
 * Checks the text helpers behind the settings pages: a parser for licence notices, the grouping
 * and summing up of providers, and the wording for when a device was last seen. The tests hand
 * made-up input straight to the functions and compare what comes back, with no page involved and
 * nothing shared between them.
 */
import type { ProviderEntry } from "@gavrovesk/protocol/wire/agents";
import { expect, test } from "vitest";
import { lastSeenText } from "../../src/lib/time.js";
import { parseNotices } from "../../src/settings/licences/notices.js";
import { providerGroups, providerWords } from "../../src/settings/providers/words.js";

test("reads the notices' table and texts, and nothing in a fenced block as either", () => {
  // Looks like a heading, a table row and a text heading, so a parser that ignored the fence would
  // gain an entry "c" or a text 9.
  const inner = "## Software\n| c | 1 | MIT | UI | x | 1 |\n### Text 9";
  const table =
    "| Name | V | L | U | S | T |\n|-|-|-|-|-|-|\n| a | 1.0 | MIT | hub | x | 1 |\n| b | - | OFL | UI | | |";
  const file = `## Software\n${table}\n## Licence texts\n### Text 1\n\n\`\`\`\n${inner}\n\`\`\`\n## Other\nmore`;
  // The input has CRLF line ends, yet the text is expected back with plain \n.
  expect(parseNotices(file.replaceAll("\n", "\r\n"))).toEqual({
    entries: [
      { name: "a", version: "1.0", licence: "MIT", text: 1 },
      { name: "b", version: "-", licence: "OFL", text: null },
    ],
    texts: new Map([[1, inner]]),
  });
  expect(parseNotices("<!doctype html>").entries).toEqual([]);
});

test("groups providers by their agent, the connected first, and sums up their models", () => {
  // `more` is spread last and so overrides the defaults, while `connected` follows from the number
  // of models.
  const provider = (id: string, more: Partial<ProviderEntry>, count = 0): ProviderEntry => {
    const models = Array.from({ length: count }, (_, i) => ({ value: `m${i}`, label: `M${i}` }));
    return {
      id,
      label: id,
      connected: count > 0,
      via: null,
      agent: null,
      connect: null,
      removable: false,
      models,
      ...more,
    };
  };
  const all = [
    provider("none", {}),
    provider("off", { connect: { agent: "codex", command: "", canStart: true } }),
    provider("box", { agent: "oc", via: "https://box.example/v1/" }, 2),
    provider("many", { agent: "codex" }, 5),
  ];
  const groups = providerGroups(all, [{ id: "oc", label: "OpenCode" }]);
  // "off" has no agent of its own and joins Codex through `connect.agent`. "many" is connected and
  // moves ahead of it, and "none" goes last although it came first. Two models are named, five are
  // counted.
  expect(groups.map(({ label, providers }) => [label, ...providers.map(providerWords)])).toEqual([
    ["OpenCode", "box.example · M0, M1"],
    ["Codex", "5 models", ""],
    ["Other", ""],
  ]);
});

test("says when a device was seen", () => {
  const now = Date.UTC(2026, 5, 1);
  // The first time lies five seconds ahead of `now` and still reads as just now. 90 seconds round
  // down to one minute, and 45 days give a date.
  const seen = [-5, 90, 7200, 29 * 86_400, 45 * 86_400].map((seconds) => lastSeenText(now - seconds * 1000, now));
  const date = expect.stringMatching(/^Seen .*2026/);
  expect(seen).toEqual(["Seen just now", "Seen 1 minute ago", "Seen 2 hours ago", "Seen 29 days ago", date]);
  expect(lastSeenText(null, now)).toBe("Not seen");
});
