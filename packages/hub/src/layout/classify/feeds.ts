// Nets that carry power though no supply pin is on them: between a terminal and the converter or switch that it feeds,
// supplies behind a ferrite bead, a fuse or a shunt, between a battery's cells or the transistors that guard it, and
// outputs that a transistor switches to a terminal.

import { isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import type { NetlistNet, NetlistNode, NetlistPart } from "@gavrovesk/protocol/kicad/reports";
import { groupBy, unique } from "@gavrovesk/protocol/lists";
import { ohmsOf } from "@gavrovesk/protocol/partvalue";
import { allOf } from "@gavrovesk/protocol/text";
import { heldAt, powerWays, type Stretch } from "../powerchain.js";
import {
  isBattery,
  isCap,
  isFerrite,
  isFuse,
  isHighOhmic,
  isInductor,
  isJumper,
  isLed,
  isLoad,
  isRes,
  isReservoir,
  isShunt,
  isSwitch,
  isTransformer,
  isTvs,
} from "../roles/parts.js";
import { isSameOfTwo } from "../roles/topology.js";
import type { Claim } from "./claims.js";
import { CONVERTER_INPUT, isDriven, isTerminal, METAL, ownName, pinFn, pinWord, takesSupply } from "./names.js";

export type Feed = Pick<Claim, "confidence" | "why">;

export const TRANSISTOR_ENDS = /^(?:[DSCE]\d*|DRAIN|SOURCE|COLLECTOR|EMITTER)$/i;

const SOURCE = /^(?:[SE]\d*|SOURCE|EMITTER)$/i;

/** A chip that takes milliamperes may have its supply over so many Ω; a pull-up has more. */
const MOST_FILTERED = 1000;

/**
 * Of the nets that count as signals so far, those that carry power. `out` are those of `suppliedOut`, `made` the supplies
 * that the board makes.
 */
export function feeds(
  nets: readonly NetlistNet[],
  parts: ReadonlyMap<string, NetlistPart>,
  claims: ReadonlyMap<string, Claim>,
  out: ReadonlySet<string>,
  made: ReadonlySet<string>,
): Map<string, Feed> {
  const pins = nets.flatMap(({ name: net, nodes }) => nodes.map((node) => ({ ...node, net })));
  const byPart = groupBy(pins, ({ ref }) => ref);
  const byNet = groupBy(pins, ({ net }) => net);
  const netsOf = (ref: string) => unique(byPart.get(ref)!.map(({ net }) => net));
  const kindOf = (net: string) => claims.get(net)?.kind;
  // A load may be numbered as the connector that it hangs on.
  const isDrawnLoad = ({ ref }: NetlistNode) => parts.has(ref) && isLoad(parts.get(ref)!);
  // A fan may be told its speed beside its supply.
  const isOwnLoad = (pin: NetlistNode) =>
    isDrawnLoad(pin) && (pin.type !== "input" || byPart.get(pin.ref)!.length <= 2);
  const terminalOn = (net: string) =>
    byNet.get(net)!.find((pin) => (isDrawnLoad(pin) ? isOwnLoad(pin) : isTerminal(pin.ref)))?.ref;
  /** The nets behind a part that passes power on from this pin. */
  const behind = (pin: NetlistNode & { net: string }) => {
    const part = parts.get(pin.ref);
    const others = byPart.get(pin.ref)!.filter(({ net }) => net !== pin.net);
    if (!part) return [];
    const isSame = (other: NetlistNode) => isSameOfTwo({ fn: pinFn(pin) }, { fn: pinFn(other) });
    if (isTransistor(part))
      return endsAt(pin) ? others.flatMap((other) => (endsAt(other) && isSame(other) ? other.net : [])) : [];
    return passesPower(part) ? others.map(({ net }) => net) : [];
  };

  /** The nets behind the resistors on a net, but for one of them. */
  const resisted = (net: string, but?: string) =>
    byNet.get(net)!.flatMap((pin) => {
      const part = parts.get(pin.ref);
      return part && isRes(part) && pin.ref !== but
        ? byPart.get(pin.ref)!.flatMap((other) => (other.net === net ? [] : other.net))
        : [];
    });
  const hasIc = (net: string) =>
    !["ground", "power"].includes(kindOf(net)!) && byNet.get(net)!.some((pin) => isIc(pin.ref) && !isOwnLoad(pin));
  const isDivided = (net: string) => resisted(net).some((each) => kindOf(each) === "ground");
  /** The chips that drive a net's transistors from there: a high side's driver goes by its transistor's source. */
  const driversAt = (net: string): string[] => {
    const sources = byNet.get(net)!.filter((pin) => prefixOf(pin.ref) === "Q" && SOURCE.test(pinFn(pin)));
    const gates = sources.flatMap(({ ref }) => byPart.get(ref)!.flatMap((pin) => (endsAt(pin) ? [] : pin.net)));
    const lines = gates.flatMap((gate) => [gate, ...resisted(gate)]).filter((line) => kindOf(line) === "signal");
    return lines.flatMap((line) => byNet.get(line)!.flatMap(({ ref }) => (isIc(ref) ? ref : [])));
  };
  /** Whether no chip on a net is another than those that drive transistors on one, as a battery's guard watches it. */
  const isDriversOwn = (net: string, driven: string) => {
    const drivers = driversAt(driven);
    return byNet.get(net)!.every(({ ref }) => !isIc(ref) || drivers.includes(ref));
  };
  /** Whether an IC listens on a net, or behind a resistor on it: it may be a signal that diodes clamp. */
  const isHeard = (net: string, but?: string) =>
    (hasIc(net) && !isDriversOwn(net, net)) ||
    resisted(net, but).some((each) => hasIc(each) && !isDivided(each) && !isDriversOwn(each, net));
  /** Whether an IC reads a net's voltage through a divider, as it does of a supply. */
  const isMeasured = (net: string) => resisted(net).some((each) => hasIc(each) && isDivided(each));

  const isGrounded = (net: string) => kindOf(net) === "ground";
  /** Ground, also beyond the resistor that the current is measured by. */
  const isReturn = (net: string) =>
    isGrounded(net) ||
    byNet.get(net)!.some(({ ref }) => {
      const part = parts.get(ref);
      return part && isShunt(part) && byPart.get(ref)!.some((pin) => isGrounded(pin.net));
    });

  const found = new Map<string, Feed>();
  /** What a transistor may lead on, or hold back: a way without one tells more. */
  const unsure = new Set<string>();
  const switched: { name: string; terminal: string; by: NetlistNode & { net: string } }[] = [];
  for (const { name } of nets) {
    const own = byNet.get(name)!;
    const terminal = kindOf(name) === "signal" && terminalOn(name);
    if (!terminal || isHeard(name)) continue;
    const switching = own.find((pin) => prefixOf(pin.ref) === "Q" && behind(pin).some(isReturn));
    // An output that is pulled up tells something; a load hangs between it and the supply.
    const isPulled = own.some(({ ref }) => {
      const part = parts.get(ref);
      return part && isRes(part) && byPart.get(ref)!.some(({ net }) => kindOf(net) === "power");
    });
    if (!switching || isPulled) continue;
    found.set(name, { confidence: "low", why: `${switching.ref} switches it to ${terminal}; confirm its current` });
    for (const net of behind(switching))
      if (kindOf(net) === "signal")
        found.set(net, { confidence: "low", why: `carries the current of ${switching.ref}; confirm it` });
    switched.push({ name, terminal, by: switching });
  }
  const sources = new Map<string, string>();
  for (const { name, terminal, by } of switched) {
    // A bridge has its supply behind its other transistor, a load between two pins of a terminal at the second one.
    // Several loads on one terminal may share that.
    const loaded = netsOf(terminal).filter((net) => !found.has(net) && !isGrounded(net));
    const own = byNet.get(name)!;
    const high = own.filter((pin) => isTransistor(pin) && endsAt(pin) && pin !== by).flatMap(behind);
    // What a load's current goes on to through a diode once it is switched off feeds the load.
    const freewheeling = own.filter(isAnode).flatMap(behind).filter(terminalOn);
    // A resistor to a supply lets little through, such as a lamp's.
    for (const net of [...high, ...freewheeling, ...(loaded.length === 1 ? loaded : [])])
      if (kindOf(net) === "signal" && !isHeard(net) && !resisted(net).some((each) => kindOf(each) === "power"))
        sources.set(net, by.ref);
  }

  /** Such a part may as well clamp or drive a signal, or be a push button. */
  const mayTell = ({ ref }: NetlistNode) => ["D", "Q"].includes(prefixOf(ref)) || isContact(parts.get(ref));
  const outputs = new Set(found.keys());
  for (const [net, ref] of sources)
    if (!found.has(net)) found.set(net, { confidence: "low", why: `feeds what ${ref} switches; confirm its current` });
  const isOnWay = (pin: NetlistNode, next: string) =>
    !outputs.has(next) && (kindOf(next) === "power" || (kindOf(next) === "signal" && !(mayTell(pin) && isHeard(next))));
  const heldFrom = (ref: string) =>
    heldAt(
      byPart.get(ref)!.map((pin) => ({ ...pin, fn: pinFn(pin) })),
      resisted,
      isGrounded,
    );
  /** Against the current, towards what feeds a converter. */
  const upstream = (net: string) =>
    byNet
      .get(net)!
      .filter((pin) => !isAnode(pin))
      .flatMap((pin) => behind(pin).flatMap((next) => (isOnWay(pin, next) ? { ref: pin.ref, net: next } : [])));
  const isNamedInput = (pin: NetlistNode) => CONVERTER_INPUT.test(pinFn(pin));
  const isBuffered = (net: string) =>
    byNet.get(net)!.some(({ ref }) => parts.has(ref) && isCap(parts.get(ref)!) && netsOf(ref).some(isGrounded));
  /** Whether a part takes in at a pin what it gives by another; where none is called an input, at its supply pin. */
  const isPassedOn = (pin: NetlistNode, from: string) => {
    const own = byPart.get(pin.ref)!;
    const others = own.filter(({ net }) => net !== from && !isGrounded(net));
    if (!others.some(({ type }) => type === "power_out")) return false;
    // What turns a high-side switch on is called so, too.
    if (pin.type === "input" && others.some(takesSupply) && !isBuffered(from)) return false;
    return isNamedInput(pin) || (takesSupply(pin) && !own.some(isNamedInput));
  };
  const isLamp = ({ ref }: NetlistNode) => {
    const part = parts.get(ref);
    return part !== undefined && isLed(part);
  };
  /** Whether a net has nothing to tell: what hangs on it passes power on, holds it to ground, or shows that it is there. */
  const isBare = (net: string) => {
    const watched = resisted(net).filter((other) => hasIc(other) && isDriversOwn(other, net));
    return byNet.get(net)!.every((pin) => {
      const part = parts.get(pin.ref);
      if (!part || isIc(pin.ref)) return part !== undefined && isTvs(part);
      if (isTransistor(part)) return endsAt(pin);
      // A chip's own supply is often filtered by a few ohms.
      const isFed = (other: string) =>
        kindOf(other) === "power" && (isCap(part) || (isRes(part) && !isHighOhmic(part)));
      // A resistor holds a transistor there off.
      const isHeldOff = (other: string) =>
        byNet
          .get(other)!
          .some(
            (own) =>
              isTransistor(own) && !endsAt(own) && byPart.get(own.ref)!.some((end) => end.net === net && endsAt(end)),
          );
      const isPast = (other: string) =>
        [net, ...watched].includes(other) ||
        isGrounded(other) ||
        isFed(other) ||
        isHeldOff(other) ||
        byNet.get(other)!.some(isLamp);
      return passesPower(part) || isTerminal(pin.ref) || netsOf(pin.ref).every(isPast);
    });
  };
  for (const { name: start, nodes } of nets) {
    const inputs = nodes.filter((node) => (isIc(node.ref) && isNamedInput(node)) || isPassedOn(node, start));
    // A clamp's pin may be called so, too.
    const input = inputs.find(({ ref }) => !isTvs(parts.get(ref)!)) ?? inputs[0];
    // A supply that nothing here makes comes from outside as it is.
    if (!input && nodes.some(({ type }) => type === "power_out")) continue;
    if (kindOf(start) === "signal" && input && isPassedOn(input, start))
      found.set(start, { confidence: "high", why: `${pinWord(input)}, which feeds others` });
    else if (kindOf(start) !== "power") continue;
    // A signal may be clamped to such a supply, or a load hang between it and a switch.
    const isSure = (way: readonly Stretch[]) =>
      input !== undefined || way.every(({ net }) => kindOf(net) === "power" || isBare(net));
    const ways = [...powerWays(start, upstream)].flatMap(([net, way]) => {
      const terminal = !out.has(net) && terminalOn(net);
      return terminal && isSure(way) ? [{ terminal, way }] : [];
    });
    const longest = Math.max(...ways.map(({ way }) => way.length));
    const isDirect = ways.some(({ way }) => way.every(({ ref }) => heldFrom(ref) === undefined));
    for (const { terminal, way } of ways) {
      // Behind a fuse alone, where the supply comes in past more than that, is what it feeds.
      if (way.length < longest && way.every(({ ref }) => isGuard(parts.get(ref)))) continue;
      const through = way.map(({ ref }) => ref).reverse();
      // Where the supply has a way in besides, what the board switches on from it is an output.
      const output = isDirect && way.find(({ ref }, i) => heldFrom(ref) === (way[i - 1]?.net ?? start));
      const isSwitched = through.some((ref) => prefixOf(ref) === "Q");
      // An ideal diode's transistor leads out of a supply that has its own terminal.
      const isBrought = terminalOn(start) !== undefined;
      const stops = [start, ...way.map(({ net }) => net)];
      // A terminal takes from a supply that the board makes, unless a diode leads in from there.
      const source = way.findIndex(({ ref }, i) => made.has(stops[i]!) && prefixOf(ref) !== "D");
      const whyAt = (i: number) => {
        if (output) return `${output.ref} switches it to ${terminal}`;
        const joining = through.slice(-1 - i);
        if (isSwitched && isBrought)
          return `${allOf(joining)} ${joining.length > 1 ? "join" : "joins"} it to ${ownName(start)}`;
        if (source >= 0 && !isSwitched) {
          const between = way.slice(Math.min(source, i + 1), Math.max(source, i + 1));
          return `${stops[source]} behind ${allOf(between.map(({ ref }) => ref))}`;
        }
        return `on the way ${[terminal, ...through, input?.ref ?? ownName(start)].join(" → ")}`;
      };
      for (const [i, { net: along }] of way.entries()) {
        const why = whyAt(i);
        if (kindOf(along) !== "signal" || (found.has(along) && (isSwitched || !unsure.delete(along)))) continue;
        if (isSwitched) unsure.add(along);
        const confidence = isHeard(along) || isMeasured(along) ? "medium" : "high";
        found.set(along, isSwitched ? { confidence: "low", why: `${why}; confirm its current` } : { confidence, why });
      }
    }
  }
  /** A chip may read a shunt's voltage right there. */
  const isOpen = (net: string) => ["signal", "analog"].includes(kindOf(net)!) && !found.has(net);
  const fed = new Set(nets.flatMap(({ name }) => (kindOf(name) === "power" || found.has(name) ? name : [])));
  // A set that grows while it is walked gives what was added, too: a bead may follow a fuse.
  for (const from of fed)
    for (const { ref } of byNet.get(from)!) {
      const part = parts.get(ref);
      if (!isGuard(part) && !(part && isShunt(part))) continue;
      // A shunt of four terminals is measured at two of them.
      const isSensed = netsOf(ref).length > 2;
      for (const { net } of byPart.get(ref)!) {
        if (kindOf(net) !== "signal" || fed.has(net) || (isSensed && isHeard(net, ref))) continue;
        found.set(net, { confidence: "high", why: `${from} behind ${ref}` });
        fed.add(net);
      }
    }
  const isStore = ({ ref }: NetlistNode) => parts.has(ref) && isReservoir(parts.get(ref)!);
  /** Whether a large capacitor leads to ground, also over others like it: double-layer ones are stacked for more volts. */
  const isHolding = (pin: NetlistNode & { net: string }) => {
    const way = new Set(isStore(pin) ? netsOf(pin.ref) : []);
    way.delete(pin.net);
    for (const net of way) {
      if (isGrounded(net)) return true;
      for (const other of byNet.get(net)!.filter(isStore))
        for (const next of netsOf(other.ref)) if (next !== pin.net) way.add(next);
    }
    return false;
  };
  /** Whether all that a chip's supply has comes by one small resistor, as that of a battery's guard does. */
  const isFedBy = (net: string, ref: string) => {
    const resistor = parts.get(ref);
    return (
      resistor !== undefined &&
      isRes(resistor) &&
      (ohmsOf(resistor.value) ?? Infinity) <= MOST_FILTERED &&
      kindOf(net) === "power" &&
      byNet.get(net)!.some(takesSupply) &&
      byNet.get(net)!.every((pin) => {
        const part = parts.get(pin.ref);
        return pin.ref === ref || (isIc(pin.ref) && !isDriven(pin)) || (part !== undefined && isCap(part));
      })
    );
  };
  for (const { name } of nets) {
    if (!isOpen(name)) continue;
    const own = byNet.get(name)!;
    // One cell's holder may have several contacts for the same pole.
    const cells = own.find(
      (pin) =>
        isBattery(parts.get(pin.ref)!) && netsOf(pin.ref).length > 2 && own.some((other) => isNextTo(pin, other)),
    );
    const guards = unique(own.map(({ ref }) => ref));
    const isGuarding = (pin: NetlistNode & { net: string }) =>
      prefixOf(pin.ref) === "Q" &&
      /^[DS]\d*$/i.test(pinFn(pin)) &&
      behind(pin).some((net) => net !== name && (fed.has(net) || isGrounded(net)));
    const partAt = (is: (part: NetlistPart) => boolean) => own.find(({ ref }) => parts.has(ref) && is(parts.get(ref)!));
    const shunt = partAt(isShunt);
    const fuse = partAt(isFuse);
    // Behind an isolated driver or before a switch in its return, a supply's lower side may be no ground.
    const isToLower = ({ ref }: NetlistNode) => netsOf(ref).some((net) => net !== name && fed.has(net));
    const stores = own.filter(isStore);
    const store = stores.find((pin) => isHolding(pin) || isToLower(pin));
    const diodes = own.filter((pin) => prefixOf(pin.ref) === "D" && behind(pin).length > 0);
    const rectifier = diodes.find((pin) => behind(pin).some((net) => kindOf(net) === "switching"));
    const winding = partAt(isTransformer);
    const wound = diodes.find((pin) =>
      behind(pin).some(
        // A rectified supply leads into one.
        (net) =>
          !isBuffered(net) && byNet.get(net)!.some(({ ref }) => parts.has(ref) && isTransformer(parts.get(ref)!)),
      ),
    );
    const terminal = own.find((pin) => isTerminal(pin.ref) && !METAL.test(pinFn(pin)));
    const filter = own.find((pin) => netsOf(pin.ref).some((net) => net !== name && isFedBy(net, pin.ref)));
    /** Whether two transistors in a row lead to ground, as those that guard a cell do. */
    const isGuarded = (pin: NetlistNode & { net: string }) =>
      behind(pin).some((middle) => {
        const ends = byNet.get(middle)!;
        const isPassing = (end: NetlistNode) => isTransistor(end) && endsAt(end);
        return ends.length === 2 && ends.every(isPassing) && ends.flatMap(behind).some(isGrounded);
      });
    // Both lines go through a common-mode choke.
    const isReturning = (pin: NetlistNode & { net: string }) => {
      if (isTransistor(pin)) return endsAt(pin) && isGuarded(pin);
      const part = parts.get(pin.ref);
      const isChoke = part !== undefined && isInductor(part) && netsOf(pin.ref).length > 2;
      return (isGuard(part) || isChoke) && behind(pin).some(isGrounded);
    };
    const isStored = (net: string) => isGrounded(net) || fed.has(net) || byNet.get(net)!.some(isStore);
    const transistor = own.find((pin) => isTransistor(pin) && endsAt(pin));
    // What only reads its voltage carries nothing.
    const load = transistor ?? own.find((pin) => isTerminal(pin.ref) || pin === partAt(isInductor));
    const chopper = own.find((pin) => isTransistor(pin) && behind(pin).some((net) => kindOf(net) === "switching"));
    // Nothing else is there whose current a driver could measure but its own.
    const driver = shunt && !load && netsOf(shunt.ref).length === 2 ? own.find(({ ref }) => isIc(ref)) : undefined;
    if (shunt && (load ?? driver))
      found.set(name, {
        confidence: "low",
        why: `leads the current of ${(load ?? driver)!.ref} through ${shunt.ref}; confirm it`,
      });
    else if (kindOf(name) === "analog") continue;
    else if (terminal && !isHeard(name) && own.some(isReturning))
      found.set(name, { confidence: "low", why: `leads back what flows through ${terminal.ref}; confirm its current` });
    else if (wound && (terminal ?? partAt(isReservoir)))
      found.set(name, { confidence: "high", why: `a winding’s output, behind ${wound.ref}` });
    else if (winding && !isHeard(name) && own.some((pin) => pin.ref !== winding.ref && behind(pin).some(isStored)))
      found.set(name, { confidence: "low", why: `leads the current of ${winding.ref}’s winding; confirm it` });
    else if (rectifier && isBuffered(name))
      found.set(name, { confidence: "high", why: `a converter’s output, behind ${rectifier.ref}` });
    else if (chopper && isBuffered(name))
      found.set(name, { confidence: "low", why: `feeds what ${chopper.ref} switches; confirm its current` });
    // A resettable one may guard a bus or a sensor's loop, too.
    else if (fuse && load && !netsOf(fuse.ref).some((net) => isHeard(net)))
      found.set(name, { confidence: "low", why: `fused by ${fuse.ref}; confirm its current` });
    else if (store && (load ?? diodes[0])) found.set(name, { confidence: "medium", why: `held up by ${store.ref}` });
    else if (store && stores.length > 1 && !isHeard(name))
      found.set(name, { confidence: "medium", why: `between ${stores.map(({ ref }) => ref).join(" and ")}` });
    else if (terminal && filter)
      found.set(name, { confidence: "low", why: `feeds what is behind ${filter.ref}; confirm its current` });
    else if (cells) found.set(name, { confidence: "high", why: `between the cells of ${cells.ref}` });
    else if (guards.length === 2 && own.every(isGuarding))
      found.set(name, { confidence: "medium", why: `between ${guards.join(" and ")}, which pass a supply on` });
  }
  return found;
}

const isNextTo = (one: NetlistNode, other: NetlistNode) => one.ref === other.ref && one.pin !== other.pin;

/** A diode's anode, out of which the current goes on; some symbols name neither end. */
const isAnode = (pin: NetlistNode) => prefixOf(pin.ref) === "D" && /^A\d*$/i.test(pinFn(pin));

const isTransistor = ({ ref }: Pick<NetlistPart, "ref">) => prefixOf(ref) === "Q";
const endsAt = (pin: NetlistNode) => TRANSISTOR_ENDS.test(pinFn(pin));

const isGuard = (part: NetlistPart | undefined) => part !== undefined && (isFerrite(part) || isFuse(part));

const isContact = (part: NetlistPart | undefined) => part !== undefined && (isSwitch(part) || isJumper(part));

const passesPower = (part: NetlistPart) =>
  isGuard(part) ||
  isContact(part) ||
  isInductor(part) ||
  // A link, or what limits a charging current. Over more, a supply is only sensed.
  (isRes(part) && (ohmsOf(part.value) ?? Infinity) <= 1) ||
  (prefixOf(part.ref) === "D" && !isLed(part) && !isTvs(part));
