// One candidate in the drawer: its checks, figures and sources, and the person's decision on it.

import { specValue } from "@gavrovesk/protocol/brief";
import { type Candidate, candidateStatus } from "@gavrovesk/protocol/brief/document";
import { type Availability, type CandidateCheck, isPlaceable } from "@gavrovesk/protocol/brief/status";
import type { SwapView } from "@gavrovesk/protocol/events";
import { entryOf } from "@gavrovesk/protocol/state";
import { joined } from "@gavrovesk/protocol/text";
import { useState } from "react";
import { MarkdownText } from "../../chat/MarkdownText.js";
import { useAsk, useFileKey } from "../../client.js";
import { useKept } from "../../desk.js";
import {
  AgentButton,
  BriefChip,
  classes,
  ErrorNotice,
  RefChip,
  Spinner,
  statusWord,
  useDesign,
  WebLink,
} from "../../kit.js";
import { DatasheetViewer } from "../../parts/DatasheetViewer.js";
import { httpsLink } from "../../parts/hits.js";
import { PartPreviews } from "../../parts/PartPreviews.js";
import { DrawnText, Fact, HealthMark, OutLink, PinNet, SupplierField } from "../../parts/pieces.js";
import { checkLines, linkHost, withParam } from "./candidates.js";
import { useAuthorText, useBrief, useBriefSave } from "./context.js";
import { BriefField, ItemEditor, useFields } from "./editors.js";
import { AuthorLine, BriefAside, RowButton, StatusPill } from "./items.js";
import { EvidenceBadge, NeedMark, ReportedBadge } from "./PartChoices.js";
import { CandidateEditor } from "./PartEditors.js";
import { FOUND_VIA_LABELS, JLC_TIERS } from "./words.js";

/**
 * Shows one candidate part in the drawer, or its editor in the same place. CandidateCard looks up
 * the candidate's check in the status and hands both down, with a way to open pages of the
 * datasheet if one is kept. The check may be missing, and the parts of the card each allow for
 * that. Choosing and rejecting are saved as ops, while the pin map only asks what a swap would do.
 * The open editor, the rejection and the wanted pin map are held under keys with the candidate's
 * id.
 */
interface CardProps {
  candidate: Candidate;
  check: CandidateCheck | undefined;
}

/** Shows a page of the kept datasheet; null while none is kept. */
type OnPage = ((page: number) => void) | null;

export function CandidateCard({ candidate, onClose }: { candidate: Candidate; onClose(): void }) {
  const { status, editable, api } = useBrief();
  const [editing, setEditing] = useEditedCandidate(candidate.id);
  const [page, setPage] = useState<number | null>(null);
  const title = `${candidate.id} · ${candidate.mpn}`;
  // The editor also needs `editable`. If that turns false, as when a past revision is viewed, the
  // card is shown but the kept state is not cleared, so the editor is back once editing is
  // possible again.
  if (editing && editable) {
    // The key makes this a different element from the card's own BriefAside below. Without it,
    // React would reuse one for the other, together with its state.
    return (
      <BriefAside key="editor" title={title} wide onClose={onClose}>
        <div className="group">
          <CandidateEditor functionId={candidate.function} candidate={candidate} onDone={() => setEditing(null)} />
        </div>
      </BriefAside>
    );
  }
  const check = entryOf(status.candidates, candidate.id);
  // Only a cached datasheet has an id to show. Otherwise `onPage` is null, which tells Actions and
  // SpecsTable to link to the datasheet on the web instead.
  const kept = check?.datasheet.state === "cached" ? check.datasheet.id : null;
  const card = { candidate, check, onPage: kept ? setPage : null };
  return (
    <BriefAside title={title} onClose={onClose}>
      <div className="group">
        <Head {...card} />
        <PartPreviews projectId={api.projectId} wanted={wantedPictures(card)} />
        <Actions {...card} onEdit={() => setEditing(candidate)} />
      </div>
      <Checks {...card} />
      {candidate.specs.length > 0 && <SpecsTable {...card} />}
      {(candidate.lcsc || candidate.reported) && <Supplier candidate={candidate} />}
      <Found candidate={candidate} />
      <Passage title="Rationale" text={candidate.rationale} />
      <Passage title="Notes" text={candidate.notes} />
      {kept && page !== null && <DatasheetViewer id={kept} page={page} onClose={() => setPage(null)} />}
    </BriefAside>
  );
}

/** The candidate as it was when its editor was opened. */
export const useEditedCandidate = (id: string) => useKept<Candidate | null>(`brief ${id} editor`, null);

/**
 * Tells PartPreviews where to take the pictures from. Symbol and footprint are sorted separately:
 * with a placeable symbol and a footprint known from a past board, `installed` gets the symbol and
 * null, `earlier` gets null and the footprint. Without a check all four are null.
 */
function wantedPictures({ candidate: { symbol, footprint, part }, check }: CardProps) {
  const where = (fits: (state: Availability) => boolean) => ({
    symbol: check && fits(check.symbol.state) ? symbol : null,
    footprint: check && fits(check.footprint.state) ? footprint : null,
  });
  // One "made" state of the two is enough to take both pictures from the part, provided the
  // candidate has a part id.
  if (part && [check?.symbol.state, check?.footprint.state].includes("made")) return { partId: part };
  return { installed: where(isPlaceable), earlier: where((state) => state === "past-board") };
}

function Head({ candidate, check }: CardProps) {
  const status = candidateStatus(candidate);
  // A hook, so it is called even when nobody has decided; the result is used only if `decidedBy`
  // is set.
  const decider = useAuthorText(candidate.decidedBy);
  return (
    <>
      <div>
        <strong className="mono" title={candidate.description ?? undefined}>
          {candidate.mpn}
        </strong>
        <p className="small muted">{joined([candidate.manufacturer, candidate.package], " · ") || "—"}</p>
      </div>
      <div className="wrap">
        <StatusPill status={status} title={candidate.decidedBy ? `${statusWord(status)} by ${decider}` : undefined} />
        <BriefChip id={candidate.function} />
        {check && <EvidenceBadge check={check} />}
      </div>
    </>
  );
}

function Actions({ candidate, check, onPage, onEdit }: CardProps & { onPage: OnPage; onEdit(): void }) {
  const { editable, ask } = useBrief();
  const { busy, save } = useBriefSave();
  // Holds the candidate as it was at the click, and the rejection is made on that version even if
  // the candidate changes while the reason is typed.
  const [rejecting, setRejecting] = useKept<Candidate | null>(`brief ${candidate.id} reject`, null);
  // Must stay above the return for the rejection: hooks have to run in the same number on every
  // render.
  const pinMap = usePinMap(candidate, check?.placed);
  if (rejecting && editable) return <RejectEditor candidate={rejecting} onDone={() => setRejecting(null)} />;

  const { id, status } = candidate;
  const mpnPage = check?.datasheet.mpnPage;
  const link = httpsLink(candidate.datasheet);
  // Sends the `rev` of the candidate on screen as the base of the decision.
  const choose = () => save({ op: "candidate", id, status: "chosen", base: candidate.rev }, candidate);
  const prompt = `Check ${id} against its datasheet: package, pins and ratings for ${candidate.function}.`;
  // A candidate that is neither chosen nor rejected gets both decisions; a decided one only the
  // opposite. The kept datasheet goes before the web link, so at most one "Open datasheet" is
  // drawn. It opens at the page that names the part, for instance 7, or at 1 if no such page is
  // known. The pin map's button appears only if usePinMap returned a `check`.
  return (
    <>
      <div className="wrap">
        {editable && status !== "chosen" && (
          <button type="button" className="button primary sm" disabled={busy} onClick={choose}>
            {busy && <Spinner />}
            Choose
          </button>
        )}
        {editable && status !== "rejected" && (
          <RowButton label="Reject…" solid onClick={() => setRejecting(candidate)} />
        )}
        {editable && <RowButton label="Edit" solid onClick={onEdit} />}
        <AgentButton sm onClick={() => ask(prompt)} />
        {onPage && (
          <RowButton
            label="Open datasheet"
            solid
            title={mpnPage ? `At p. ${mpnPage}, where it names the part` : undefined}
            onClick={() => onPage(mpnPage ?? 1)}
          />
        )}
        {!onPage && link && (
          <WebLink href={link} className="button sm">
            Open datasheet
          </WebLink>
        )}
        {pinMap.check && (
          <button type="button" className="button sm" disabled={pinMap.busy} onClick={pinMap.check}>
            {pinMap.busy && <Spinner />}
            Check pin map
          </button>
        )}
      </div>
      <ErrorNotice error={pinMap.error} />
      {pinMap.swap && (
        <>
          <p className="row small muted">
            In place of <RefChip part={pinMap.swap.ref} />
          </p>
          <SwapPinsTable swap={pinMap.swap} />
        </>
      )}
    </>
  );
}

function RejectEditor({ candidate, onDone }: { candidate: Candidate; onDone(): void }) {
  const [typed, field, form] = useFields(`${candidate.id} rejection`, { reason: "" });
  // A reason of nothing but spaces gives no op, so a rejection always has a rationale. The op has
  // neither id nor base here; `item` is what carries them.
  const rationale = typed.reason.trim();
  return (
    <ItemEditor
      form={form}
      item={candidate}
      op={rationale ? { op: "candidate", status: "rejected", rationale } : null}
      removable={false}
      onDone={onDone}
    >
      <BriefField label="Reason" wide focus {...field("reason")} />
    </ItemEditor>
  );
}

/** How the candidate would take the place of its function's part, the first that is another yet. Nothing is written. */
function usePinMap(
  { id, function: functionId, symbol, footprint, value, mpn }: Candidate,
  placed: readonly string[] = [],
) {
  const { brief, status, api } = useBrief();
  const { projectId } = api;
  const { index } = useDesign();
  const refs = brief.functions.find((one) => one.id === functionId)?.refs ?? [];
  // Takes the first ref that is in the design and does not have this candidate placed yet. With
  // refs U1 and U2 and U1 already placed, that is U2. If none fits, it falls back to the first
  // ref, and to undefined when the function has no refs.
  const ref = refs.find((one) => !placed.includes(one) && index?.parts.has(one)) ?? refs[0];
  // Needs a ref, a symbol and a design; a missing footprint does not prevent it. Without a value
  // of its own, the candidate is given its part number.
  const request =
    ref && symbol && status.design ? { ref, symbol, footprint: footprint ?? undefined, value: value ?? mpn } : null;
  // Serves as the identity of the question. Only the question whose key was last wanted is asked
  // and shown, so when the symbol, footprint, value or ref changes, the old pin table goes away
  // until the button is pressed again.
  const key = JSON.stringify(request);
  const [wanted, setWanted] = useKept(`brief ${id} pin map`, "");
  const shown = request && wanted === key && { projectId, threadId: null, request, apply: false };
  // Ties the answer to the sheet that holds the part to be replaced, since an edit there can
  // change its pins and nets.
  const version = useFileKey(projectId, ref && index?.parts.get(ref)?.sheet);
  const { answer, error, loading, refresh } = useAsk("part.swap", shown, { version });
  // Stands after the hooks for the same reason as in Actions. The empty object leaves the card
  // without button, error and table.
  if (!request) return {};
  // A failure can come from the call itself or as an answer that is not `ok`; both end up in the
  // one `error`.
  return {
    busy: loading,
    error: error ?? (answer?.ok === false ? answer.error : null),
    swap: answer?.ok ? answer.swap : null,
    // The first press marks the question as wanted, which is what starts it. Once it is shown, a
    // press asks again.
    check: () => (shown ? refresh() : setWanted(key)),
  };
}

/**
 * One old pin may map to several new ones: `from` "3" and `to` "5" and "6" make a single row with
 * "5, 6". A null `from` is a pin the old part lacks, marked as added; an empty `to` is one the new
 * part lacks, marked as dropped.
 */
function SwapPinsTable({ swap }: { swap: SwapView }) {
  return (
    <table className="table dense swap-pins">
      <thead>
        <tr>
          <th>Old pin</th>
          <th>New pin</th>
          <th>Net</th>
        </tr>
      </thead>
      <tbody>
        {swap.pins.map(({ from, fromName, to, toName, net }) => (
          <tr key={`${from} ${to}`} className={classes(from === null && "added", to.length === 0 && "dropped")}>
            <td>
              {from ?? "—"}{" "}
              <span className="faint">
                <DrawnText text={fromName} />
              </span>
            </td>
            <td>
              {to.join(", ") || "—"}{" "}
              <span className="faint">
                <DrawnText text={toName} />
              </span>
            </td>
            <td>
              <PinNet net={net} />
            </td>
          </tr>
        ))}
      </tbody>
    </table>
  );
}

function Checks({ candidate, check }: CardProps) {
  const { pending } = useBrief().status;
  // Without a check, a status that is still pending is told apart from one that has finished and
  // has nothing on this candidate.
  if (!check) return <p className="group small faint">{pending ? "Index building." : "Not checked."}</p>;
  return (
    <div className="group">
      <h3>Checks</h3>
      <ul className="verdicts">
        {checkLines(candidate, check).map(({ mark, text, title }) => (
          <li key={text} title={title}>
            <HealthMark mark={mark} />
            {text}
          </li>
        ))}
      </ul>
    </div>
  );
}

function SpecsTable({ candidate, check, onPage }: CardProps & { onPage: OnPage }) {
  const link = httpsLink(candidate.datasheet);
  // With a kept datasheet the page opens in the viewer, otherwise on the web. A fragment already
  // in the address is cut off before the page is added: one that ends in "#page=2" ends in
  // "#page=7" for page 7, not in both.
  const pageLink = (page: number) =>
    onPage ? (
      <button type="button" className="link" onClick={() => onPage(page)}>
        p. {page}
      </button>
    ) : (
      <WebLink href={link && `${link.split("#")[0]}#page=${page}`} className="link">
        p. {page}
      </WebLink>
    );
  // Rows are matched to the needs by param, so several rows of one param carry the same mark. A
  // spec without a page leaves its last cell empty.
  return (
    <div className="group">
      <h3>Specs</h3>
      <table className="table dense pins">
        <tbody>
          {candidate.specs.map((spec, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a param may have several rows
            <tr key={at}>
              <td className="muted">{spec.param}</td>
              <td className="text">
                {specValue(spec)}
                <NeedMark ok={withParam(check?.needs, spec.param)?.ok} param={spec.param} />
              </td>
              <td className="num">{spec.page !== null && pageLink(spec.page)}</td>
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}

function Supplier({ candidate }: { candidate: Candidate }) {
  // The card draws this group if either of the two is there, so `reported` may be missing beside
  // an LCSC number. The date row reads it directly and is therefore guarded as a whole.
  const { lcsc, reported } = candidate;
  return (
    <div className="group">
      <h3>
        <ReportedBadge candidate={candidate} />
      </h3>
      <dl className="props">
        <SupplierField name="LCSC" value={lcsc} />
        <Fact name="Tier">{reported?.jlc && `${JLC_TIERS[reported.jlc]} (JLCPCB)`}</Fact>
        <Fact name="Price">{reported?.price}</Fact>
        <Fact name="Stock">{reported?.stock}</Fact>
        {reported && (
          <Fact name="Date">
            {reported.date}
            {reported.url && " · "}
            {reported.url && <SourceLink url={reported.url} />}
          </Fact>
        )}
      </dl>
    </div>
  );
}

function SourceLink({ url }: { url: string }) {
  // Shows the host in place of the full address, or "source" when linkHost finds none.
  return (
    <OutLink href={url} plain={url}>
      {linkHost(url) ?? "source"}
    </OutLink>
  );
}

function Found({ candidate }: { candidate: Candidate }) {
  const { found, datasheet, symbol, footprint, value, by, at } = candidate;
  // The datasheet is written out only if it is not an https link. A link is already reachable from
  // the card's buttons, but a value that cannot be opened would otherwise appear nowhere.
  return (
    <div className="group">
      <h3>Found</h3>
      <dl className="props">
        <Fact name="Via">{FOUND_VIA_LABELS[found.via]}</Fact>
        <Fact name="Date">{found.date}</Fact>
        <Fact name="Source">{found.url && <SourceLink url={found.url} />}</Fact>
        <Fact name="Datasheet" mono>
          {!httpsLink(datasheet) && datasheet}
        </Fact>
        <Fact name="Symbol" mono>
          {symbol}
        </Fact>
        <Fact name="Footprint" mono>
          {footprint}
        </Fact>
        <Fact name="Value" mono>
          {value}
        </Fact>
        <Fact name="Changed">
          <AuthorLine by={by} at={at} />
        </Fact>
      </dl>
    </div>
  );
}

function Passage({ title, text }: { title: string; text: string | null }) {
  // Null and empty text both leave out the group, heading included.
  if (!text) return null;
  return (
    <div className="group">
      <h3>{title}</h3>
      <MarkdownText text={text} />
    </div>
  );
}
