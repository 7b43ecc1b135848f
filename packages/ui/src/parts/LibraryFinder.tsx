// Looks for a part in the design, on earlier boards and in KiCad's libraries. Its head is the drawer's.

import { joined, labelled, plural } from "@gavrovesk/protocol/text";
import { useEffect, useRef, useState } from "react";
import { useAsk } from "../client.js";
import { useKept } from "../desk.js";
import { AgentButton, classes, dragProps, ErrorNotice, IconButton, RefChip, SearchField, webAddress } from "../kit.js";
import { libName } from "../lib/text.js";
import {
  type CandidateSeed,
  candidateSeed,
  type Found,
  foundKey,
  foundName,
  foundNote,
  libIdOf,
  libraryProblemText,
  usesText,
} from "./hits.js";
import { PartPreviews, type WantedPictures } from "./PartPreviews.js";
import { Fact, OutLink, SupplierField } from "./pieces.js";
import { HitButton, HitList, MoreHits, NothingFound, useLibrarySearch } from "./search.js";

/**
 * The context has two uses: it stands under the search field and is part of the key under which
 * the typed text is kept. Leaving out onAdd removes the Add button both from the hit rows and from
 * the detail of the selected part.
 */
export interface LibraryFinderProps {
  projectId: string;
  /** The first search text. */
  seed?: string;
  /** A line under the search field. */
  context?: string;
  onAsk(text: string): void;
  /** Without it nothing can be added. */
  onAdd?(seed: CandidateSeed): void;
}

const HITS = 12;
const SKIPPED =
  "Listed in the KiCad library tables but can’t be read. Fix or remove the entry in the KiCad library manager.";

/**
 * Typed text goes to the library search, and its answer is split into four lists. A hit from the
 * last three lists can be picked, which opens its detail above them; parts already in the design
 * are shown as chips instead and never become a pick.
 */
export function LibraryFinder({ projectId, seed = "", context, onAsk, onAdd }: LibraryFinderProps) {
  // The context is in the key, so finders opened for different purposes don't share a text. All
  // finders without a context share one.
  const [text, setText] = useKept(`find ${context ?? ""}`, seed);
  // The pick doesn't depend on the current answer. It stays selected while the text is changed or
  // cleared, until it is closed or another hit is picked.
  const [pick, setPick] = useState<Found | null>(null);
  const { answer, error, busy, shown } = useLibrarySearch(projectId, text, HITS);
  // This is asked apart from the search, so skipped libraries are reported even before anything is
  // typed. Until an answer is there the list is empty and no warning shows.
  const problems = useAsk("library.status", { projectId }).answer?.problems ?? [];
  // Blank text, spaces included, hides the results altogether, whatever answer the search still
  // holds.
  const result = text.trim() ? answer : null;
  // The defaults let the code below treat a missing list as an empty one.
  const { inDesign = [], used = [], symbols = [], footprints = [], progress } = result ?? {};

  // Hits are compared by key and not by identity: each render wraps them in new objects, so the
  // picked one would no longer equal its own row after the next render.
  const row = (found: Found) => (
    <HitRow
      key={foundKey(found)}
      found={found}
      on={pick !== null && foundKey(pick) === foundKey(found)}
      onPick={() => setPick(found)}
      onAdd={onAdd}
    />
  );
  return (
    <div className="finder">
      <div className="group">
        <SearchField label="Search" autoFocus value={text} busy={busy} onChange={setText} />
        <ErrorNotice error={error} />
        {context && <p className="small faint">{context}</p>}
        {problems.length > 0 && (
          <p className="small warn" title={`${SKIPPED}\n${libraryProblemText(problems)}`}>
            {plural(problems.length, "library", "libraries")} skipped
          </p>
        )}
        {progress?.state === "indexing" && (
          <p className="small faint">
            Indexing {progress.done.toLocaleString()}/{progress.total.toLocaleString()}
          </p>
        )}
      </div>
      {pick && (
        <LibraryPartDetail
          key={foundKey(pick)}
          projectId={projectId}
          pick={pick}
          onAsk={onAsk}
          onAdd={onAdd}
          onClose={() => setPick(null)}
        />
      )}
      {result && (
        <div className="group">
          {[inDesign, used, symbols, footprints].flat().length === 0 && (
            <NothingFound
              text="No results."
              places="this design, earlier boards and the installed libraries"
              answer={result}
            />
          )}
          {inDesign.length > 0 && (
            <>
              <h3 className="label">In this design</h3>
              <div className="wrap">
                {inDesign.slice(0, shown.most).map(({ ref }) => (
                  <RefChip key={ref} part={ref} />
                ))}
                <MoreHits count={inDesign.length} shown={shown} />
              </div>
            </>
          )}
          <HitList title="On earlier boards" earlier shown={shown}>
            {used.map((hit) => row({ kind: "used", hit }))}
          </HitList>
          <HitList title="Installed symbols" shown={shown}>
            {symbols.map((hit) => row({ kind: "symbol", hit }))}
          </HitList>
          <HitList title="Installed footprints" shown={shown}>
            {footprints.map((hit) => row({ kind: "footprint", hit }))}
          </HitList>
        </div>
      )}
    </div>
  );
}

type Adding = Pick<LibraryFinderProps, "onAdd">;

/**
 * The row can be dragged as a whole, while picking and adding are two separate buttons in it. Add
 * works without selecting the part first.
 */
function HitRow({ found, on, onPick, onAdd }: Adding & { found: Found; on: boolean; onPick(): void }) {
  // An earlier part is best known by its value, such as "10k"; where that is empty its library id
  // stands in. Installed hits go by their library id.
  const name = found.kind === "used" ? found.hit.value || found.hit.libId : libIdOf(found.hit);
  return (
    <div className={classes("item", on && "on")} {...dragProps({ note: foundNote(found) }, name)}>
      <HitButton name={name} onPick={onPick}>
        <HitLines {...found} />
      </HitButton>
      {onAdd && (
        <button
          type="button"
          className="button ghost sm"
          aria-label={`Add ${name}`}
          onClick={() => onAdd(candidateSeed(found))}
        >
          Add
        </button>
      )}
    </div>
  );
}

/**
 * It takes the found part spread into props, so that testing the kind also tells the type of the
 * hit. The last return is therefore left with parts from earlier boards.
 */
function HitLines({ kind, hit }: Found) {
  if (kind === "symbol") return <small>{hit.description || hit.value}</small>;
  if (kind === "footprint") {
    // SMD is tested first, so a footprint marked as both reads "SMD". One marked as neither gets a
    // dash.
    const mount = hit.smd ? "SMD" : hit.tht ? "THT" : "—";
    // A hit with 8 pads, SMD, a pitch of 0.5 and a model that is present reads "8 pads · SMD · 0.5
    // mm · 3D". An unknown pitch is null and adds nothing.
    const facts = [plural(hit.pads, "pad"), mount, hit.pitch !== null && `${hit.pitch} mm`, hit.model === "ok" && "3D"];
    return <small>{joined(facts, " · ")}</small>;
  }
  return (
    <>
      <small>
        {joined([hit.libId, libName(hit.footprint), hit.lcsc], " · ")}
        {hit.matchedBy && <span title="Found by its symbol’s description"> · by description</span>}
      </small>
      <small>{usesText(hit)}</small>
    </>
  );
}

interface LibraryPartDetailProps extends Adding {
  projectId: string;
  pick: Found;
  onAsk(text: string): void;
  onClose(): void;
}

/**
 * The finder gives this a key made from the pick, so another pick mounts it anew. The scroll below
 * runs on mounting only and depends on that key to bring each new selection into view.
 */
function LibraryPartDetail({ projectId, pick, onAsk, onAdd, onClose }: LibraryPartDetailProps) {
  const name = foundName(pick);
  const box = useRef<HTMLElement>(null);
  // It stands above the lists, and the row that was picked may lie far down.
  useEffect(() => void box.current?.scrollIntoView({ block: "nearest" }), []);
  return (
    <section ref={box} className="group" aria-label="Selected">
      <div className="row">
        <h3 className="label">Selected</h3>
        <IconButton c="close" sm className="end" label="Clear selection" onClick={() => onClose()} />
      </div>
      <strong className="mono">{name}</strong>
      <PartPreviews projectId={projectId} wanted={picturesOf(pick)} none="No preview available." />
      <dl className="props">
        <PickFacts {...pick} />
      </dl>
      <div className="wrap">
        {onAdd && (
          <button type="button" className="button primary sm" onClick={() => onAdd(candidateSeed(pick))}>
            Add
          </button>
        )}
        <AgentButton
          sm
          onClick={() => onAsk(`Describe ${name}: function, key ratings and suitability for this design.`)}
        />
      </div>
    </section>
  );
}

/**
 * A part from an earlier board is drawn from the hash of its symbol and its footprint, an
 * installed one from its library id. The hit's kind serves as the property name: a footprint gives
 * { installed: { footprint: id } }, and the symbol is left out.
 */
const picturesOf = ({ kind, hit }: Found): WantedPictures =>
  kind === "used"
    ? { earlier: { symbolHash: hit.symbolHash, footprint: hit.footprint } }
    : { installed: { [kind]: libIdOf(hit) } };

/**
 * Present and absent models need no further words, since the first entry of the fact already names
 * the file or says "None".
 */
const MODEL_FAULTS = { ok: "", none: "", missing: "file missing", unknown: "not installed" };

function PickFacts({ kind, hit }: Found) {
  // When a symbol counts no pins of its own but extends another, the name of that other symbol
  // takes the place of the number.
  if (kind === "symbol") {
    return (
      <>
        <Fact name="Description">{hit.description || "—"}</Fact>
        <Fact name="Pins">{hit.pins || labelled("inherited from ", hit.extends) || "—"}</Fact>
        <Fact name="Footprint">{hit.footprint || "—"}</Fact>
      </>
    );
  }
  // Only the first 3D model is named, even if the footprint lists several.
  if (kind === "footprint") {
    const mount = hit.smd ? "SMD" : hit.tht ? "through-hole" : "—";
    return (
      <>
        <Fact name="Description">{hit.description || "—"}</Fact>
        <Fact name="Pads">{joined([`${hit.pads}`, mount, hit.pitch !== null && `pitch ${hit.pitch} mm`], " · ")}</Fact>
        <Fact name="3D model">{joined([hit.models[0] ?? "None", MODEL_FAULTS[hit.model]], " · ")}</Fact>
      </>
    );
  }
  // The undefined locale leaves the language and order of month and year to the browser's
  // settings.
  const month = (at: number) => new Date(at).toLocaleDateString(undefined, { month: "short", year: "numeric" });
  return (
    <>
      <Fact name="Footprint">{hit.footprint || "—"}</Fact>
      <SupplierField name="LCSC" value={hit.lcsc} />
      <Fact name="MPN" mono>
        {hit.mpn}
      </Fact>
      <Fact name="Datasheet">{webAddress(hit.datasheet) && <OutLink href={hit.datasheet}>Open</OutLink>}</Fact>
      <Fact name="Used in">
        {hit.uses.map(({ folder, refs, at }) => (
          <div key={`${folder} ${at}`}>{`${folder} · ${refs.join(", ")} · ${month(at)}`}</div>
        ))}
      </Fact>
    </>
  );
}
