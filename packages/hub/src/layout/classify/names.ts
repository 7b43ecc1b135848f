// What the names of nets, parts and pins tell.

import { inPlainLetters } from "@gavrovesk/protocol/kicad/pins";
import { isConnectorRef, isCrystalRef, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import type { NetlistNode, NetlistPart } from "@gavrovesk/protocol/kicad/reports";

/** A charger switches what comes in at PMID, behind the transistor that parts it from VBUS. */
export const CONVERTER_INPUT = /^(?:P?VIN|IN|VI|VCC_IN|VBAT_IN|PMID)\d*$/i;
export const CONVERTER_OUTPUT = /^(?:P?V?OUT\d*|VO\d*|V?SYS)$/i;
/** Where a charger has its cell. */
export const CELL = /^V?BATT?\d*$/i;
/** Where an AC/DC converter takes in the mains, as KiCad's symbols call it: AC/L, AC(N). */
export const AC_PIN = /^AC ?[/(_][LN]\)?$/i;
export const SWITCH_PIN = /^(?:V?SW\d*|LX\d*|PH|SW_\w+)$/i;
/** The same of a processor or a radio, whose own small converter feeds nothing but itself. */
export const OWN_SWITCH_PIN = /^(?:VLX(?:SD|SMPS)|DC(?:C|DC)_SW|DCC[DH]?)$/i;

/** Whether KiCad named the net, since nobody else did. */
export const isUnnamed = (net: string): boolean => /^(?:Net|unconnected)-\(/.test(net);

/** A net's name without its sheet: SDA of /SENSORS/SDA. */
export const ownName = (net: string): string => (isUnnamed(net) ? net : net.slice(net.lastIndexOf("/") + 1));

/** "/SENSORS/" of /SENSORS/SDA. */
export const sheetOf = (net: string): string => (net.startsWith("/") ? net.slice(0, net.lastIndexOf("/") + 1) : "/");

export { isCrystalRef as isCrystal };

/** Whether a supply may come in or go out by a part. */
export const isTerminal = (ref: string): boolean => isConnectorRef(ref) || ["BT", "BAT"].includes(prefixOf(ref));

/** A pin's function as the symbol has it, without the pin's number that KiCad 10 appends: FB of FB_3. */
export const drawnFn = ({ fn, pin }: Pick<NetlistNode, "fn" | "pin">): string =>
  fn?.endsWith(`_${pin}`) ? fn.slice(0, -pin.length - 1) : (fn ?? "");

/** The same in plain letters: VIN of V_{IN}. */
export const pinFn = (pin: Pick<NetlistNode, "fn" | "pin">): string => inPlainLetters(drawnFn(pin));

export type PinKind = Pick<NetlistNode, "fn" | "pin" | "type">;

/** KiCad writes "power_out+no_connect", too. */
export const pinType = ({ type }: PinKind): string => type?.split("+")[0] ?? "";

/** Whether the schematic marks a pin as left open. */
export const isLeftOpen = ({ type }: PinKind): boolean => type?.endsWith("no_connect") === true;

/** A chip's supplies as their own names tell: 3V3, +5V, VDD33, AVCC, VDDIO, VIN. */
const SUPPLY_NAME = /^(?:\+?\d+(?:\.\d+)?V\d*|[A-Z]{0,2}V(?:DD|CC|AA)(?:IO|[A-Z])?\d*(?:[PV]\d+)?|P?VIN\d*|VBAT)$/i;

/** A motor driver's VM and TMC2209's VS, and the lower side of what is isolated: VSSA, GND2. */
const OTHER_SUPPLY = /^(?:V(?:M|MM|MOT|BB|S)[AB]?\d?|[A-Z]?(?:VSS|GND|VEE)[A-Z]?\d?)$/i;

/** A connector's metal, which some symbols have as a power input. */
export const METAL = /^(?:SHIELD|SHELL|SHLD)\d*$/i;

/** A chassis or a protective earth. */
export const EARTH = /^(?:EARTH(?:_\w+)?|PE|CHASSIS|SHIELD)$/i;

/** Whether a part is supplied at a pin, its ground included. Symbols made from EasyEDA's give no pin a type. */
export const takesSupply = (pin: PinKind): boolean =>
  (pinType(pin) === "power_in" && !METAL.test(pinFn(pin))) ||
  (pinType(pin) === "unspecified" && [SUPPLY_NAME, OTHER_SUPPLY].some((name) => name.test(pinFn(pin))));

/** The same by its name alone, whatever its type: older symbols have their VCC as an input. */
export const isNamedSupply = (pin: PinKind): boolean => SUPPLY_NAME.test(pinFn(pin)) && !isDriven(pin);

/** What sets a chip, and is often tied to its supply. */
const SETTING = /^[/~]?(?:N?EN(?:ABLE)?|N?SHDN|N?SHUTDOWN|CE|MODE|SEL|[IV]?SET|ADDR?|CFG|CONFIG|ILIM|PR1)\d*$/i;
const POWER_NAME = /^(?:\+|\d|P?IN\d*$|[A-Z]{0,2}V)|GND|BAT|PWR/i;

/** Whether a chip's pin only reads a voltage, such as MODE or any input that isn't called like a supply. */
export const isSetting = (pin: PinKind): boolean =>
  pinType(pin) === "input"
    ? !POWER_NAME.test(pinFn(pin))
    : ["unspecified", "passive", "bidirectional"].includes(pinType(pin)) && fnMatches(pin, SETTING);

/**
 * Whether a chip only drives a pin: a motor driver's is a power output in KiCad's libraries, a
 * line driver's has three states.
 */
export const isDriven = (pin: PinKind): boolean =>
  ["output", "power_out", "open_collector", "open_emitter", "tri_state"].includes(pinType(pin));

/** OUT1, ~OUTB, OUT_A+, LOUT-, OUTPUT1, O1, OA1, O1B2, AO1, 1Y. */
const LOAD_PIN = /^(?:~?\{?(?:[+-]?[ABLR]?OUT(?:PUT)?_?[A-DLNPRU-W]?\d*[AB]?[+-]?|[AB]?O\d?[AB]?\d|\dY)\}?|~)?$/i;

/**
 * Whether a bridge or a driver may lead its load's current out by a pin: many of their symbols have it as a passive one,
 * some without a name.
 */
export const isLoadPin = (pin: PinKind): boolean =>
  (isDriven(pin) || ["passive", "unspecified"].includes(pinType(pin))) && LOAD_PIN.test(pinFn(pin));

/** Whether a chip switches a current at a pin. A processor's pins are called anything. */
export const isSwitchOutput = (pin: PinKind): boolean =>
  SWITCH_PIN.test(pinFn(pin)) && !["input", "bidirectional"].includes(pinType(pin));

/**
 * Whether a converter gives its current at a pin, be it to its coil. It may measure its output
 * at an input that is called so.
 */
export const isOutputPin = (pin: PinKind): boolean =>
  pinType(pin) === "power_out" ||
  isSwitchOutput(pin) ||
  (pinType(pin) !== "input" && CONVERTER_OUTPUT.test(pinFn(pin)));

/**
 * Whether a chip only measures at a pin that its symbol calls an output, as many do with ISEN. A motor's current comes
 * back by others of that name.
 */
export const isSensePin = (pin: PinKind): boolean =>
  pinType(pin) === "output" && /^[IV]?SEN(?:SE|S)?(?![A-Z])/i.test(pinFn(pin));

/** Whether one of the uses of a pin matches; EN/UVLO has two, and so has GPIO26_ADC0. */
export const fnMatches = (node: Pick<NetlistNode, "fn" | "pin">, pattern: RegExp): boolean =>
  pinFn(node)
    .split(/\/|(?<=^(?:GP)?IO\d+)_/)
    .some((use) => use !== "" && pattern.test(use));

/** A processor's pin that its program may give any task: GPIO4, IO12, PB7, P0.13, RA5. */
export const PORT = /^(?:GP|GPIO|IO|P[A-L]?|PT[A-E]|R[A-G])_?\d/i;

/** A chip's inputs and references that are slow, and tell a voltage. */
export const ANALOG_PIN = /^(?:V?FB|COMP|V?REF|AIN\d*|ADC\d*|(?:I|VO?)?SENSE|ILIM|SS|RT|NTC|TS)$/i;
/** One of the two inputs that take a difference: AINP1, VIN+, +, INA-, a thermocouple's T+. */
export const DIFFERENCE_PIN = /^(?:T?[+-]|[+-]IN\d*|AIN\d*|(?:A|V|L|R|RTD)?IN[ABLR]?\d*[PN+-]\d*)$/i;

/** Where a Hall sensor takes in the current that it measures, and lets it out again: apart from all its other pins. */
export const MEASURED_CURRENT = /^IP[+-]$/i;

const RF_PIN = /^(?:RF|RFIO|RF_?IN|RF_?OUT|ANT\d?|LNA_?IN)$/i;
const RF_ANTENNA = /^RF_Antenna:(?!.*RFID)/;
/** A tag's coil and a dipole are no ends of a 50 Ω line. */
const ANTENNA = /:Antenna(?!_(?:Loop|Dipole))/;

/** Whether a pin is an end of an RF line by its function, or its part by its footprint or symbol. */
export const isRfPin = (node: NetlistNode): boolean => fnMatches(node, RF_PIN);
export const isAntenna = (part: Pick<NetlistPart, "footprint" | "lib"> | undefined): boolean =>
  RF_ANTENNA.test(part?.footprint ?? "") || ANTENNA.test(part?.lib ?? "");
/** SMA and SMB are packages of diodes, too. */
const COAXIAL =
  /^Connector_Coaxial:|(?<![a-z])(?:[UW]\.?FL|MHF\d?|I-?PEX|MM?CX|BNC)(?![a-z])|(?<![a-z])SM[AB](?![a-z]).*(?:jack|edge|amphenol|samtec|molex|wuerth)/i;
/** By its footprint's id, in whosever library. An electrode's socket is one, too: see `probePin`. */
export const isCoaxial = (footprint: string): boolean => COAXIAL.test(footprint);
/** A net's own name where it leads to an antenna; a tag's coil is at ANT1 and ANT2. */
export const RF_NAME = /(?:^|_)ANT(?:ENNA)?$/i;
export const isRfPart = (part: Pick<NetlistPart, "footprint" | "lib"> | undefined): boolean =>
  isAntenna(part) || isCoaxial(part?.footprint ?? "");
export const isRfEnd = (node: NetlistNode, part: NetlistPart): boolean => isRfPin(node) || isRfPart(part);

/** "U3.5 SW". */
export const pinWord = (node: NetlistNode): string => `${node.ref}.${node.pin}${node.fn ? ` ${pinFn(node)}` : ""}`;

/** One key for the ways to write a rail: 1.8V, +1V8, P1V8 and 1V8 give 1V8. */
export const railKey = (text: string): string =>
  text
    .toUpperCase()
    .replace(/(\d+)[.,](\d+)\s*V/, "$1V$2")
    .replace(/[^A-Z0-9]/g, "")
    .replace(/^P(?=\d+V)/, "");

/** Its plus or minus may be a letter, and further letters tell what it is for: +3.3VA, P1V8_AUX, M12V, VDD3V3. */
const NAMED_VOLTS = /(?:^|_)(?:[+\-PMN]|V(?:CC|DD))?(\d+)(?:V(\d*)|[.,](\d+)V)[A-Z]*(?:_|$)/;

/** The voltage that a net's name tells, without its sign: 24 of 24V_IN, 1.2 of VDD_1V2, 12 of -12V. */
export function railVolts(net: string): number | null {
  const name = ownName(net).toUpperCase();
  const [found, volts, after, decimals = after] = NAMED_VOLTS.exec(name) ?? [];
  if (found !== undefined) return Number(`${volts}.${decimals}`);
  return name.includes("VBUS") ? 5 : null;
}

/** A name as a part of a KiCad class's name. */
export const kicadName = (text: string): string => words(text.toUpperCase());

export const slug = (text: string): string => words(text.toLowerCase()) || "net";

const words = (text: string) =>
  text
    .replace(/^net-\(/i, "")
    .replace(/[^a-zA-Z0-9]+/g, "_")
    .replace(/^_|_$/g, "")
    .slice(0, 30);

export function rowId(prefix: string, text: string): string {
  const id = prefix + slug(text);
  return (/^[a-z]/.test(id) ? id : `class_${id}`).slice(0, 40);
}

/** What a debug probe's clock is called. */
export const DEBUG_CLOCK = /SWD?CLK|SWCK|TCK/i;
/** Lines that a processor has at one pin each: its debugger's, and what it reads as it starts. */
export const ONE_PIN = /^(?:SWD?IO|SWO|J?T(?:MS|DI|DO|RST)C?|N?RE?SE?T(?:_?N)?|N?BOOT\d*|STRAP\d*)$/i;
