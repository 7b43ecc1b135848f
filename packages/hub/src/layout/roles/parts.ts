// What a part is, told from its reference, its symbol, its footprint and its value.

import type { FootprintInfo } from "@gavrovesk/kicad/board";
import { isClamp } from "@gavrovesk/protocol/kicad/clamps";
import { passiveOf } from "@gavrovesk/protocol/kicad/passives";
import { isConnectorRef, isCrystalRef, isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import type { NetlistPart } from "@gavrovesk/protocol/kicad/reports";
import { ohmsOf, PREFIXES } from "@gavrovesk/protocol/partvalue";

/** What tells a part; a footprint on a board has it, too. */
export type Told = Pick<NetlistPart, "ref" | "value" | "footprint" | "lib" | "prefix"> &
  Partial<Pick<NetlistPart, "fields">>;

export const toldOf = ({ reference: ref, value, libId: footprint, properties }: FootprintInfo): Told => ({
  ref,
  value,
  footprint,
  fields: { Description: properties.get("Description") ?? "" },
});

export const libraryText = ({ lib = "", footprint }: Told): string => `${lib} ${footprint}`;

const described = (part: Told) => `${libraryText(part)} ${part.value}`;

const told = (prefixes: readonly string[], library: RegExp) => (part: Told) =>
  prefixes.includes(prefixOf(part.ref)) || library.test(libraryText(part));

export const isCap = (part: Told): boolean => passiveOf(part) === "C";
export const isRes = (part: Told): boolean => passiveOf(part) === "R";
/** A thermistor or a potentiometer. */
export const isVariable = ({ ref }: Pick<Told, "ref">): boolean => ["TH", "RT", "NTC", "RV"].includes(prefixOf(ref));
export const isInductor = (part: Told): boolean => passiveOf(part) === "L";
/** An inductor, and no ferrite bead. */
export const isCoil = (part: Told): boolean => isInductor(part) && !isFerrite(part);
export const isTransformer = (part: Told): boolean =>
  !isIc(part.ref) && /transformer/i.test(`${described(part)} ${part.fields?.Description ?? ""}`);
export const isCrystal = (part: Told): boolean =>
  isCrystalRef(part.ref) || /Crystal|Oscillator/.test(libraryText(part));
/** KiCad has its test points in the library of connectors. */
export const CONNECTOR = /Connector(?!:TestPoint)/;
export const isConnector = (part: Told): boolean => isConnectorRef(part.ref) || CONNECTOR.test(libraryText(part));
/** The socket of a memory or SIM card, which is a chip to its lines and its supply. */
export const isCard = (part: Told): boolean => /\bConnector_Card:|[:_](?:SD|SIM)_Card/.test(libraryText(part));
export const isSwitch = told(["SW", "S", "BTN"], /Button_Switch|\bSwitch:/);
export const isSounder = told(["BZ", "LS"], /Buzzer|Speaker/);
/** A load that is drawn as itself, and no connector for its wires. */
export const isLoad = (part: Told): boolean => /\bMotor:|\bDevice:(?:Speaker|Lamp|Heater)/.test(libraryText(part));
export const isBattery = told(["BT", "BAT"], /\bBattery:/);
export const isRelay = told(["K"], /Relay/);
/** A relay's coil, by EN 50005; of one that latches, also its second one. */
export const COIL_PIN = /^[AB][12]$/;
export const isJumper = told(["JP", "NT"], /\bJumper:|\bNetTie/);
export const isTestPoint = told(["TP"], /TestPoint/i);
/** Holes, fiducials, heatsinks and housings. */
export const isMechanical = told(["H", "MH", "FID"], /\bMechanical:|:MountingHole/);
/** A package may have fused leads. */
export const isFuse = told(["F"], /Fuse(?!d)|Polyfuse/);

export const isFerrite = (part: Told): boolean =>
  prefixOf(part.ref) === "FB" || /Ferrite_?Bead|(?<![A-Z\d])BLM\d|\bBead\b/i.test(described(part));

/**
 * What measures the air, by KiCad's library and by its makers' names: humidity, its pressure or its gases, all of them
 * with the temperature, which they need to tell these.
 */
export const isAirSensor = (part: Told): boolean =>
  /\bSensor_Humidity:|(?<![A-Z\d])(?:SHT[1-9C]|HDC[1-3]\d{3}|HTU[23]\d|HTS221|SI70[0-5]\d|AHT[1-3]\d|[CD]HT[12]\d|AM23\d\d|HIH\d|HYT\d|ENS2\d\d|BM[EP][1-7]\d\d|LPS[23]\d|MS56\d\d|MPL3?115|DPS[34]\d|SCD[34]\d)/i.test(
    described(part),
  );

/**
 * A thermocouple's converter, too, which adds its own temperature. A board has no symbol's library: there a chip's
 * description tells.
 */
export const isThermometer = (part: Told): boolean =>
  ["TH", "NTC"].includes(prefixOf(part.ref)) ||
  /\bSensor_Temperature:|Thermistor|(?<![A-Z\d])(?:TMP1\d\d|LM75|MCP98\d\d|DS18[BS]20|MAX318[25]\d|MAX6675|MCP96\d\d)/i.test(
    described(part),
  ) ||
  (isIc(part.ref) && THERMOMETER.test(part.fields?.Description ?? ""));
/** Not of what merely has one, as many converters and processors do. */
const THERMOMETER = /^(?:(?!\b(?:with|integrated|built-in)\b).)*\b(?:thermocouple|thermometer|temperature sensor)/i;

/**
 * A chip that takes next to nothing, whatever its supply gives to others: of the logic families and serial memories, by
 * their values, and what measures air, temperature or motion. A 4056 is mostly a charger.
 */
export const isFrugal = (part: Told): boolean =>
  isIc(part.ref) &&
  (FRUGAL.test(part.value.trim()) ||
    isAirSensor(part) ||
    isThermometer(part) ||
    MOTION.test(part.fields?.Description ?? ""));
const FRUGAL =
  /^(?:(?:SN|MC|CD|DM|MM|HD|M)?74(?:[A-Z]{1,5}(?:\dG[A-Z]?|\dT)?)?\d{2}|(?:NC|TC)7[A-Z]{1,3}\d|(?:CD|HEF|HCF|MC1)?4(?!05[4-9])[05]\d\d(?!\d)|(?:AT|M|CAT|BR)?24[A-Z]{1,3}\d|(?:AT|EN|GD|IS|MT|MX|N|S|SST|W|XT)25[A-Z]{1,3}\d)/i;
const MOTION = /^[^,;.]*\b(?:accelerometer|gyroscope|magnetometer)\b/i;

/** Also a filter in an RF line, which ends its match just so. */
export const isBalun = (part: Told): boolean => /balun|\bRF_(?:Converter|Filter):/i.test(described(part));

export const isRfFilter = (part: Told): boolean => isBalun(part) && !/balun/i.test(described(part));

/** Unlike a balun or a filter in an RF line, which is often called U6 as well. */
export const isChip = (part: Told): boolean => isIc(part.ref) && !isBalun(part);

/** A whole converter that takes in the mains, which KiCad numbers apart from the chips: PS1. */
export const isMainsConverter = (part: Told): boolean => /\bConverter_ACDC:/.test(libraryText(part));

export const isLed = (part: Told): boolean =>
  prefixOf(part.ref).startsWith("LED") || (prefixOf(part.ref) === "D" && /\bLED\b|LED_|:LED/i.test(described(part)));

export const isTvs = (part: Told): boolean =>
  isClamp({ ref: part.ref, names: described(part), description: part.fields?.Description ?? "" });

/** A resistor that a supply's current does not go through: more than so many Ω would lose it. */
export const isHighOhmic = (part: Told): boolean => isRes(part) && (ohmsOf(part.value) ?? Infinity) > IN_LINE;
const IN_LINE = 10;

/** A resistor below 1 Ω, which a current is measured by: 50m, 5 mΩ, 0R1, R005, 0.02. */
export const isShunt = (part: Told): boolean =>
  isRes(part) && /^(?:\d[\d.,]*\s*m|0*[R.,]0*[1-9]\d*)(?:\s*(?:\u03a9|\u2126|R|ohms?))?(?:$|[\s/])/.test(part.value);

/** 47 µF, less what 47 × 10⁻⁶ may lose in rounding. */
const RESERVOIR = 47e-6 - 1e-12;

/** A capacitor so large that a motor or the like draws its current from there. */
export const isReservoir = (part: Told): boolean => isCap(part) && (farads(part.value) ?? 0) >= RESERVOIR;

/** A capacitor's value as people write it: 100nF, 4u7, 0,1u. Unlike in SPICE, a comma is a point and M is milli. */
export function farads(value: string): number | null {
  const [, number, letter = "", tail] = /^\s*(\d+(?:[.,]\d+)?)\s*([pnum\u00b5\u03bc])(\d*)/i.exec(value) ?? [];
  if (number === undefined) {
    const whole = /^\s*(\d+(?:\.\d+)?)\s*F\b/.exec(value);
    return whole && Number(whole[1]);
  }
  const read = Number(tail && !number.includes(".") ? `${number}.${tail}` : number.replace(",", "."));
  return Number.isFinite(read) ? read * PREFIXES.get(letter.toLowerCase())! : null;
}
