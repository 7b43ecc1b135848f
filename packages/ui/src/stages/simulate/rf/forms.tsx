// The forms of an RF setup. Each field saves itself; a pair that is only half given waits on the desk.

import { unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import { naturalOrder } from "@gavrovesk/protocol/order";
import type { BoardOverlay } from "@gavrovesk/protocol/overlay";
import { RF_MARGIN } from "@gavrovesk/protocol/sim";
import type { RfBand, RfFields, RfMatch, RfSetup } from "@gavrovesk/protocol/sim/document";
import { CommitTextField, FieldScope, FieldView, NumberField, useFieldTyped, useKept } from "../../../desk.js";
import { Collapsed, Field, Segmented, Select, SelectField, useDesign, useOnChange } from "../../../kit.js";
import { mhzRange } from "../../../lib/rf/figures.js";
import {
  bandPreset,
  bandRange,
  fromMhz,
  matchSettings,
  RF_BAND_PRESETS,
  refList,
  replaceAt,
  type TuneFields,
  toMhz,
  tuneTargetFields,
  tuneTargetValue,
  withCurrent,
} from "../../../lib/rf/setups.js";

/**
 * What a field changes in the setup as it is by then: some of the setup's fields hold those of several on the screen.
 */
export type RfChange = (now: RfSetup) => Partial<RfFields>;

/**
 * Both members go together: setup is what the form draws, and set takes a function, because a
 * patch built from the drawn setup could be out of date by the time it is applied.
 */
interface FormProps {
  setup: RfSetup;
  /** Answers whether it went through. */
  set(change: RfChange): Promise<boolean>;
}

interface SubjectProps extends FormProps {
  refs: readonly string[];
  nets: readonly string[];
  /**
   * Null leaves the end pads to be read from the design's net, and leaves no port to suggest as a
   * feed or an end.
   */
  model: BoardOverlay | null;
}

/**
 * The empty value makes this the option that shows while nothing is chosen. Being disabled it
 * can't be picked, so the net and pad handlers save what they are given without checking for an
 * empty choice.
 */
const prompt = (label: string) => ({ value: "", label, disabled: true });
/**
 * Only the label is unescaped. The value stays as the design spells it, since it is what gets
 * saved and compared.
 */
const choices = (current: string | null, list: readonly string[]) =>
  withCurrent(current, list).map((value) => ({ value, label: unescapeNet(value) }));

/**
 * Which fields show follows from kind and footprint: a feed always asks for a net, an antenna only
 * while it has no footprint, that is while Tracks is chosen. Choosing a footprint patches the
 * footprint alone, so the form hides the net without clearing it.
 */
export function SubjectForm(props: SubjectProps) {
  const { setup, set, refs, nets } = props;
  const { kind, footprint, net, sweep } = setup;
  return (
    <>
      {kind === "antenna" && (
        <SelectField
          label="Antenna"
          options={[{ value: "", label: "Tracks" }, ...choices(footprint, refs)]}
          value={footprint ?? ""}
          onChange={(ref) => set(() => ({ footprint: ref || null }))}
        />
      )}
      {(kind === "feed" || !footprint) && (
        <SelectField
          label="Net"
          options={[prompt("Net"), ...choices(net, nets)]}
          value={net ?? ""}
          onChange={(net) => set(() => ({ net }))}
        />
      )}
      {kind === "feed" && net && <EndPads key={net} {...props} net={net} />}
      {kind === "antenna" && (footprint || net) && <FeedPad {...props} />}
      <Bands setup={setup} set={set} />
      {sweep && <p className="small muted">Sweep {mhzRange(sweep.start, sweep.stop)}</p>}
      <Collapsed label="More" state={useKept("rf more", false)}>
        <FieldView name="more">
          <NumberField
            optional
            label="Margin"
            unit="mm"
            placeholder="Auto"
            {...RF_MARGIN[kind]}
            value={setup.margin}
            onChange={(margin) => set(() => ({ margin }))}
          />
        </FieldView>
      </Collapsed>
    </>
  );
}

/**
 * A net that the index doesn't know, or a design with no index yet, gives an empty list. The map
 * makes a new array, so sorting in place leaves the index's own nodes as they were. Ref U1 with
 * pin 3 becomes U1.3, the form in which ends are saved.
 */
const usePads = (net: string): string[] => {
  const nodes = useDesign().index?.nets.get(net)?.nodes ?? [];
  return nodes.map(({ ref, pin }) => `${ref}.${pin}`).sort(naturalOrder);
};

/** Where an antenna is fed: until the person chooses a pad, where its model has the port. */
function FeedPad({ setup: { ends, footprint, net }, set, model }: SubjectProps) {
  // A hook has to run on every render, so with a footprint it is asked for an empty name and its
  // answer goes unused. Without one the net is there, because SubjectForm shows this field only
  // when either is set.
  const onNet = usePads(footprint ? "" : net!);
  const pins = useDesign().index?.pinsOf.get(footprint ?? "") ?? [];
  const pads = footprint ? pins.map(({ ref, pin }) => `${ref}.${pin}`) : onNet;
  // A saved choice wins over the model's first port. With neither, the empty value brings up the
  // prompt. Choosing saves the same pad as both ends.
  const fed = ends?.[0] ?? model?.ports?.[0]?.pad ?? "";
  return (
    <SelectField
      label="Feed pad"
      options={[prompt("Feed pad"), ...choices(fed, pads)]}
      value={fed}
      onChange={(pad) => set(() => ({ ends: [pad, pad] }))}
    />
  );
}

/**
 * Two pads make the ends of a feed line, and they reach the setup only as a pair. The caller keys
 * this by net, so a change of net starts it afresh and no pad of the old net is carried over.
 */
function EndPads({ setup, set, model, net }: SubjectProps & { net: string }) {
  const onNet = usePads(net);
  const pads = model?.pads ?? onNet;
  // Holds a pair only while one end is empty, as choose clears it once both are given. Any pair
  // found here is therefore unfinished, and the message needs no further check.
  const { value: pending, set: setPending } = useFieldTyped<string[] | null>(
    `ends on ${net}`,
    null,
    (pending) => pending && "Choose both ends of the line first.",
  );
  // Somebody else may choose them meanwhile.
  useOnChange(setup.ends?.join(), () => setup.ends && setPending(null));
  // Ports stand in for the ends only when there are exactly two; any other number could not be
  // laid out as P1 and P2.
  const ports = model?.ports?.length === 2 ? model.ports.map(({ pad }) => pad) : null;
  // Saved ends come first, then a half-made choice, then the model's ports. The last resort is two
  // empty strings, so that both selects have a place to read and choose has one to replace.
  const ends: readonly string[] = setup.ends ?? pending ?? ports ?? ["", ""];
  const choose = (end: number, pad: string) => {
    // Picking the pad that the other end holds swaps the two, so one pad never stands at both.
    // From R1.1 → R2.1, choosing R2.1 for P1 gives R2.1 → R1.1. With only P1 set to R1.1, choosing
    // R1.1 for P2 moves it there and leaves P1 empty.
    const next = ends[1 - end] === pad ? ends.toReversed() : ends.with(end, pad);
    const [first, second] = next;
    setPending(first && second ? null : next);
    if (first && second) void set(() => ({ ends: [first, second] }));
  };
  const select = (end: number) => {
    const label = `P${end + 1}`;
    const pad = ends[end] ?? "";
    return (
      <Select
        label={label}
        options={[prompt(label), ...choices(pad, pads)]}
        value={pad}
        onChange={(pad) => choose(end, pad)}
      />
    );
  };
  return (
    <div className="row">
      {select(0)}→{select(1)}
      {setup.ends && (
        <button type="button" className="button ghost sm" onClick={() => set(() => ({ ends: null }))}>
          Auto
        </button>
      )}
    </div>
  );
}

const BAND_CHOICES = [
  prompt("Band"),
  ...RF_BAND_PRESETS.map(({ id, label }) => ({ value: id, label })),
  { value: "custom", label: "Custom" },
];

function Bands({ setup: { id, bands }, set }: FormProps) {
  /** A preset only until it is saved. Typing chooses Custom: the fields stay when the band comes to equal a preset. */
  const [chosen, setChosen] = useKept<string | null>(`${id} chosen band`, null);
  // The person's own choice goes first, then the preset that the saved bands equal, then Custom
  // for bands that equal none. Without bands the empty value shows the prompt.
  const choice = chosen ?? bandPreset(bands) ?? (bands.length > 0 ? "custom" : "");
  const choose = async (next: string) => {
    // Set before the save, so that the select shows the new choice while the save is under way.
    setChosen(next);
    const preset = RF_BAND_PRESETS.find(({ id }) => id === next);
    // Custom is no preset: nothing is saved, and the fields open on the bands there are, or on one
    // empty pair.
    if (!preset) return;
    // The sweep is cleared in the same patch, as it is when a typed band is saved, so new bands
    // are never stored beside a sweep left from the old ones.
    await set(() => ({ bands: preset.bands, sweep: null }));
    // Hands the select back to the saved bands, whether the save went through or was refused. If
    // the person has chosen something else meanwhile, that choice stays.
    setChosen((now) => (now === next ? null : now));
  };
  return (
    <>
      <SelectField label="Band" options={BAND_CHOICES} value={choice} onChange={choose} />
      {choice === "custom" &&
        (bands.length > 0 ? bands : [undefined]).map((band, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a band is known by its place alone
          <FieldScope key={at} name={`band ${at}`}>
            <BandFields
              band={band}
              onTyping={() => setChosen("custom")}
              save={(next) => set(({ bands }) => ({ bands: replaceAt(bands, at, next), sweep: null }))}
            />
          </FieldScope>
        ))}
    </>
  );
}

/**
 * The ends as the fields show them, in MHz, with null for an empty field. They are turned into a
 * band only when saved.
 */
interface BandEnds {
  start: number | null;
  stop: number | null;
}

/**
 * True for an empty pair as well, so clearing both fields does not remove a band.
 */
const isHalf = ({ start, stop }: BandEnds) => start === null || stop === null;
/**
 * Equal ends count as reversed: 2400 to 2400 is refused, 2400 to 2401 passes. A pair with an empty
 * end is never reversed.
 */
const isReversed = ({ start, stop }: BandEnds) => start !== null && stop !== null && stop <= start;

/**
 * Null in means nothing is typed and null out means no fault. The same test words the message and
 * decides in change whether a pair may be saved.
 */
function faultOf(ends: BandEnds | null): string | null {
  if (ends && isReversed(ends)) return "The band’s Stop must be above its Start.";
  return ends && isHalf(ends) ? "The band needs its Start and its Stop." : null;
}

interface BandFieldsProps {
  band: RfBand | undefined;
  onTyping(): void;
  save(band: RfBand): Promise<boolean>;
}

function BandFields({ band, onTyping, save }: BandFieldsProps) {
  const saved: BandEnds = { start: toMhz(band?.start), stop: toMhz(band?.stop) };
  // Both ends: one that is typed and one that others change meanwhile would pass for a band that nobody has saved.
  const { value: typed, set: setTyped } = useFieldTyped<BandEnds | null>("ends", null, faultOf);
  const shown = typed ?? saved;
  // Starts from what is shown, so a second end joins one that is still waiting. On an empty band,
  // Start 2400 gives a half pair, which is kept; Stop 2500 then completes it and it is saved. If
  // that is refused, the half pair with 2400 comes back; if it goes through, the saved band shows
  // again. Anything typed during the save is left alone.
  const change = async (patch: Partial<BandEnds>) => {
    const next = { ...shown, ...patch };
    setTyped(next);
    // Answers true although nothing was saved: the value is held in typed until the pair is whole
    // and in order.
    if (faultOf(next)) return true;
    // Typing the saved figures back in needs no save; the typed pair is simply dropped.
    const same = next.start === saved.start && next.stop === saved.stop;
    const done = same || (await save(bandRange(next.start!, next.stop!)));
    // A refused end stays in its field.
    setTyped((now) => (now !== next ? now : !done && faultOf(typed) ? typed : null));
    return done;
  };
  return (
    <div className="form" onInput={onTyping}>
      <NumberField
        optional
        label="Start"
        unit="MHz"
        min={0.001}
        value={shown.start}
        onChange={(start) => change({ start })}
      />
      <NumberField
        optional
        label="Stop"
        unit="MHz"
        min={0.001}
        value={shown.stop}
        aria-invalid={isReversed(shown) || undefined}
        onChange={(stop) => change({ stop })}
      />
    </div>
  );
}

const TARGETS = [
  { value: "band", label: "Band" },
  { value: "resonance", label: "Frequency" },
] as const;

/**
 * Shows the tune target as flat fields and builds the stored value from them again. Each change is
 * merged into the fields of the setup as it is by then, not of the one drawn, so a target changed
 * elsewhere survives an edit of the tolerance. An emptied tolerance is passed on as null, without
 * conversion.
 */
export function TuneForm({ setup, set }: FormProps) {
  const fields = tuneTargetFields(setup);
  const change = (patch: Partial<TuneFields>) =>
    set((now) => ({ tune: tuneTargetValue({ ...tuneTargetFields(now), ...patch }) }));
  return (
    <div className="form">
      <Field wide label="Target">
        <Segmented
          label="Target"
          options={TARGETS}
          value={fields.target}
          onChange={(target) => target !== fields.target && change({ target })}
        />
      </Field>
      {fields.target === "resonance" && (
        <NumberField
          label="Frequency"
          unit="MHz"
          min={1}
          value={toMhz(fields.f)}
          onChange={(mhz: number) => change({ f: fromMhz(mhz) })}
        />
      )}
      <NumberField
        optional
        label="Tolerance"
        unit="MHz"
        placeholder="Auto"
        min={0.001}
        value={toMhz(fields.tolerance)}
        onChange={(mhz) => change({ tolerance: mhz && fromMhz(mhz) })}
      />
    </div>
  );
}

export function MatchForm({ setup, set }: FormProps) {
  const { q, parts } = matchSettings(setup);
  // The match is replaced whole, so every maker must return both q and parts, and take the one it
  // doesn't change from its argument.
  const change = (make: (now: RfMatch) => RfMatch) => set((now) => ({ match: make(matchSettings(now)) }));
  // The q and parts in the handler are those of the current setup and hide the drawn ones outside.
  // Only the named quality is replaced; the other is copied along.
  const quality = (label: string, of: keyof typeof q) => (
    <NumberField
      optional
      label={label}
      placeholder="Auto"
      min={1}
      max={1000}
      value={q[of]}
      onChange={(value) => change(({ q, parts }) => ({ q: { ...q, [of]: value }, parts }))}
    />
  );
  return (
    <div className="form">
      {quality("Inductor Q", "inductor")}
      {quality("Capacitor Q", "capacitor")}
      <CommitTextField
        wide
        label="Parts"
        placeholder="Auto"
        value={parts.join(", ")}
        onChange={(text) => change(({ q }) => ({ q, parts: refList(text) }))}
      />
    </div>
  );
}
