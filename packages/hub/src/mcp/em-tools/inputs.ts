// What the EM tools take, in MHz, and the requests in Hz that it makes. The service checks those.

import type { AntennaRequest, FeedRequest, FrequencySpan, NamedBand } from "@gavrovesk/protocol/wire/em";
import { z } from "zod";
import { antennaAloneRequest } from "../../em/keepout.js";
import { withBoardNet } from "../board-tools/nets.js";
import { projectOf } from "../design.js";
import type { ToolContext } from "../registry.js";

export const sweepInput = z.array(z.number()).length(2);
export const bandInput = z.object({ name: z.string().optional(), start: z.number(), stop: z.number() });

export const checkInput = z.object({
  kind: z
    .enum(["feed", "antenna"])
    .optional()
    .describe("feed (default): a net between two pads; antenna: an antenna's resonance, bandwidth and pattern"),
  net: z
    .string()
    .optional()
    .describe('feed: its net ("/RF_IO"); antenna: the net whose tracks are the antenna, when it is not a footprint'),
  ends: z
    .array(z.string())
    .length(2)
    .optional()
    .describe('feed: its end pads ("U4.15", "J1.1"); by default the net\'s own ends, the IC first'),
  sweep_mhz: sweepInput.describe(
    "[start, stop] in MHz; for an antenna wide enough for its −10 dB band (2.4 GHz: about [2200, 2700])",
  ),
  bands_mhz: z
    .array(bandInput)
    .optional()
    .describe("feed: the bands to judge inside the sweep (a radio's bands); by default the whole sweep"),
  footprint: z.string().optional().describe('antenna: its footprint ("AE1")'),
  feed: z
    .string()
    .optional()
    .describe('antenna: the feed pad where the port goes ("AE1.1"); by default its one pad that leads to the radio'),
  band_mhz: bandInput
    .optional()
    .describe(
      'antenna: the band it must cover ({name: "2.4 GHz ISM", start: 2400, stop: 2483.5}); needed without a setup',
    ),
  margin: z
    .number()
    .optional()
    .describe(
      "feed: copper kept round it, mm (default as far as its field reaches, at least 1.8); antenna: how far round it the board's copper is modeled in detail, mm (default 6); beyond it the whole board counts as one plate of ground",
    ),
});

type CheckInput = z.output<typeof checkInput>;

export const isAntenna = ({ kind, footprint }: Pick<CheckInput, "kind" | "footprint">): boolean =>
  kind === undefined ? Boolean(footprint) : kind === "antenna";

/** Asks for an antenna's frequencies, unless the antenna can't be solved with any. */
export async function askForBand(chat: ToolContext, input: Pick<CheckInput, "footprint" | "net">): Promise<never> {
  const { footprint, net } = await withBoardNet(chat, input);
  const antenna = footprint ? { footprint } : net ? { net } : null;
  const request = antenna && antennaAloneRequest(antenna, null);
  const em = await chat.hub.em();
  const why = request && (await em.unsolvable(projectOf(chat).projectId, { kind: "antenna", request }));
  throw new Error(why ?? "Give sweep_mhz and band_mhz, or setup: an antenna setup (RF-n).");
}

export const NAME_THE_NET = "Name the feed’s net.";

export function feedRequest({ net, ends, sweep_mhz, bands_mhz = [], margin }: CheckInput): FeedRequest {
  if (!net) throw new Error(NAME_THE_NET);
  return {
    net,
    ...(ends && { ends: [ends[0]!, ends[1]!] }),
    sweep: sweepOf(sweep_mhz),
    ...(bands_mhz.length > 0 && { bands: bands_mhz.map(bandOf) }),
    ...(margin !== undefined && { margin }),
  };
}

export function antennaRequest(input: Omit<CheckInput, "kind" | "ends" | "bands_mhz">): AntennaRequest {
  const { footprint, net, feed, sweep_mhz, band_mhz, margin } = input;
  if (!band_mhz) throw new Error("Give band_mhz, the band the antenna must cover.");
  return {
    kind: "antenna",
    ...(footprint && { footprint }),
    ...(net && { net }),
    ...(feed && { feed }),
    sweep: sweepOf(sweep_mhz),
    band: bandOf(band_mhz),
    ...(margin !== undefined && { margin }),
  };
}

/** In whole hertz: 433.92 × 10⁶ is not quite one, and would not be the band of a setup that says 433,920,000. */
export const hertz = (mhz: number): number => Math.round(mhz * 1e6);

const sweepOf = ([start, stop]: readonly number[]): FrequencySpan => ({ start: hertz(start!), stop: hertz(stop!) });

const bandOf = ({ name, start, stop }: z.output<typeof bandInput>): NamedBand => ({
  ...(name !== undefined && { name }),
  ...sweepOf([start, stop]),
});
