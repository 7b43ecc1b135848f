// Tells where the pins of placed and moved parts lie on what the sheet had there before. KiCad joins them there, whether
// that was meant or not.

import { key, ownRefs } from "../schematic.js";
import { indexOf, type PlacedPin } from "../swap/sheetindex.js";
import { type Call, pinIds } from "./call.js";
import type { Landing } from "./types.js";

export function landings(call: Call): Landing[] {
  const [was, now] = [indexOf(call.project.sheet(call.sheet.file)), indexOf(call.sheet)];
  const placeOf = ({ owner, pin }: PlacedPin) => `${owner} ${pin.number} ${key(pin.at)}`;
  const stayed = new Set(was.pins.map(placeOf));
  // `connect` puts power symbols on pins as it puts labels
  const moved = new Set([...was.pins.map(({ owner }) => owner), ...call.placed.map(({ uuid }) => uuid)]);
  const idOf = ({ symbol, pin }: PlacedPin, i: number) => pinIds(call, ownRefs(symbol, call.paths)[i] ?? "?", pin)[0]!;

  return now.pins.flatMap((placed) => {
    if (stayed.has(placeOf(placed)) || !moved.has(placed.owner)) return [];
    const at = key(placed.pin.at);
    const other = now.pinsAt.get(at)!.find((its) => its.owner !== placed.owner && stayed.has(placeOf(its)));
    const label = now.labelsAt.get(at)?.find(({ id }) => was.labelsAt.get(at)?.some((its) => its.id === id));
    const wire = now.wiresAt.get(at)?.find(({ uuid }) => was.wiresAt.get(at)?.some((its) => its.uuid === uuid));
    const port = now.sheetPinsAt.get(at)?.[0];
    const drawn = label ? `the label ${label.name}` : port ? `the sheet pin ${port}` : wire && "a wire";
    if (!other && !drawn) return [];
    return ownRefs(placed.symbol, call.paths).map((_, i) => ({
      pin: idOf(placed, i),
      on: other ? idOf(other, i) : drawn!,
    }));
  });
}
