// The names of buses, as KiCad writes them: a vector "D[0..7]" has the members D0 to D7; a group "USB{DP DM}" has
// USB.DP and USB.DM, and without a name before the brace plainly DP and DM. A group may hold vectors, and commas.

/** Whether a label's text names a bus that has this net. `aliases` are the bus aliases, by name. */
export function hasMember(
  bus: string,
  net: string,
  aliases: ReadonlyMap<string, readonly string[]> = new Map(),
): boolean {
  // "~{RESET}" is a name with an overbar
  const group = /^([^{}]*(?<![~^_]))\{(.*)\}$/.exec(bus);
  if (group) {
    const [, name = "", inside = ""] = group;
    const own = name === "" ? net : net.startsWith(`${name}.`) ? net.slice(name.length + 1) : undefined;
    const members = inside.split(/[\s,]+/).flatMap((member) => aliases.get(member) ?? member);
    return own !== undefined && members.some((member) => member === own || hasMember(member, own));
  }
  const [, before = "", from, to, after = ""] = /^(.*)\[(\d+)\.\.(\d+)\](.*)$/.exec(bus) ?? [];
  if (from === undefined || !net.startsWith(before) || !net.endsWith(after)) return false;
  const number = net.slice(before.length, net.length - after.length);
  const [low, high] = [Number(from), Number(to)].sort((a, b) => a - b) as [number, number];
  return /^\d+$/.test(number) && String(Number(number)) === number && Number(number) >= low && Number(number) <= high;
}
