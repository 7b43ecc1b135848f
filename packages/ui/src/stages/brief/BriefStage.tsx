// The Brief stage: its bar and notices, the document, and the drawer beside it.

import type { Brief } from "@gavrovesk/protocol/brief/document";
import type { DocLogEntry } from "@gavrovesk/protocol/state";
import type { BriefReading } from "@gavrovesk/protocol/wire/brief";
import { memo, type ReactNode, useMemo } from "react";
import { useClient } from "../../client.js";
import { useKept, useRequest } from "../../desk.js";
import {
  AgentButton,
  classes,
  EmptyState,
  ErrorNotice,
  Icon,
  IconButton,
  Loading,
  SideDrawer,
  Spinner,
  StageBar,
  ToolButton,
  useActions,
  useOnChange,
} from "../../kit.js";
import type { CandidateSeed } from "../../parts/hits.js";
import { LibraryFinder } from "../../parts/LibraryFinder.js";
import type { BriefStageProps } from "../inputs.js";
import { ArchitectureSection } from "./Architecture.js";
import { BriefBanners, BriefConflict, RevisionNotice } from "./banners.js";
import { briefSections, ExportMenu, Outline } from "./bar.js";
import { BriefContext, useBrief, useBriefDocument } from "./context.js";
import { DecisionsSection } from "./Decisions.js";
import type { BriefDocument, BriefDocumentState } from "./document.js";
import { BriefItemDrawer } from "./ItemDrawer.js";
import { BriefAside } from "./items.js";
import { NotesSection } from "./Notes.js";
import { newItem } from "./open-editors.js";
import { PartsSection } from "./PartChoices.js";
import { CandidateEditor } from "./PartEditors.js";
import { QuestionsSection } from "./Questions.js";
import { RequirementsSection } from "./Requirements.js";
import { BriefTitle, SummarySection } from "./Summary.js";
import "./brief.css";

/**
 * Loads a project's Brief and shows it as a document with a bar, notices and one drawer. Once
 * there is a reading, ReadBrief puts either the current Brief or a past revision into the context,
 * from which sections and drawers take it. A single mode value says which drawer is open, so
 * opening one replaces another. While a past revision is viewed, editing is off; restoring a
 * revision or importing an edited Brief reloads the document.
 */
type BriefAsideMode =
  { kind: "item"; id: string } | { kind: "library"; functionId: string } | { kind: "history" | "inspector" } | null;

const SAVING_WORDS = { saving: "Saving…", unsaved: "Unsaved", saved: "Saved" };

/**
 * The reading is tested before the error, so a failure after the first reading leaves the document
 * up and is shown as a notice above it. `doc` is spread after the props, so where names coincide,
 * the document's own value wins.
 */
export function BriefStage(props: BriefStageProps) {
  const { read, ...doc } = useBriefDocument(props.project.id, props.version);
  if (read) return <ReadBrief {...props} {...doc} read={read} />;
  return doc.error ? <ErrorNotice error={doc.error} /> : <Loading />;
}

function ReadBrief(props: BriefStageProps & BriefDocumentState & { api: BriefDocument; read: BriefReading }) {
  const { project, threads, api, read, held, onNewPlanChat } = props;
  const [mode, setMode] = useKept<BriefAsideMode>("brief drawer", null);
  // Set by the empty state's button. It makes `empty` false, so the sections are drawn although
  // the Brief still has nothing in it.
  const [adding, setAdding] = useKept(newItem("requirements"), false);
  const revisions = useRevisions(api, props.onRestore);
  const { viewing } = revisions;
  // Only the Brief is swapped for the past one; the status in the context stays that of the
  // current reading.
  const brief = viewing?.brief ?? read.brief;
  const editable = !viewing && !read.invalid;
  const selected = mode?.kind === "item" ? mode.id : null;
  const sections = briefSections(brief);
  // A title alone makes a Brief not blank. A blank past revision is still not `empty`, since it is
  // not editable: it is drawn as a document, under the notice that leads back.
  const blank = sections.length === 0 && !brief.summary.title;
  const empty = blank && editable && !adding;

  const { open, search, ask } = useActions({
    open(id: string) {
      setMode({ kind: "item", id });
      // Waits a frame, so that React can draw the changed page before the item is looked up and
      // scrolled to.
      requestAnimationFrame(() => scrollToItem(id));
    },
    search: (functionId: string) => setMode({ kind: "library", functionId }),
    ask: (text: string) => props.onAsk(text),
  });
  const marked = useMemo(() => new Set(props.marked), [props.marked]);
  // Context reaches its readers even through the memo on Sections. A new object on each render
  // would redraw them for every change in the bar, so the value changes only with its parts.
  const context = useMemo(
    () => ({ brief, status: read.status, api, editable, selected, marked, open, search, ask }),
    [brief, read.status, api, editable, selected, marked, open, search, ask],
  );

  useRequest("inspector", Boolean(props.aside), () => setMode({ kind: "inspector" }));
  // A past revision is ended first, because the requested item may not exist in it.
  useRequest("brief", true, ({ id }) => {
    revisions.end();
    open(id);
  });
  // Reports null as well, whenever the drawer closes or shows something other than an item.
  useOnChange(selected, () => props.onItem(selected));

  // Closing does more than hide the drawer: with the history goes the revision viewed from it, and
  // the owner of the inspector is told to let go of its content.
  const close = () => {
    if (mode?.kind === "history") revisions.end();
    if (mode?.kind === "inspector") props.onCloseAside();
    setMode(null);
  };
  // Without a body there is no drawer, even while the mode still names one. The drawer has a
  // single tab, so switching has nothing to do.
  const drawer = (label: string, body: ReactNode) =>
    body && <SideDrawer tabs={[{ id: label, label, body }]} active={label} onTab={() => {}} onClose={close} />;
  const history = mode?.kind === "history";
  const viewed = viewing?.entry.after ?? null;

  // "Saved" is left out for a blank Brief, where it would say nothing; the other saving words
  // still show. The split layout needs both a viewed revision and its history. The notice offers a
  // restore only if the current reading is valid and the viewed commit is not already the head.
  // The finder also needs `editable`, so it disappears while a revision is viewed, though the mode
  // stays "library".
  return (
    <BriefContext value={context}>
      <StageBar
        title="Brief"
        end={
          <>
            {!(blank && props.saving === "saved") && <span className="status faint">{SAVING_WORDS[props.saving]}</span>}
            {props.planRunning && (
              <span className="badge accent" role="status" aria-label="Plan chat running" title="Plan chat running">
                <Spinner />
              </span>
            )}
            <ToolButton c="history" on={history} onClick={history ? close : () => setMode({ kind: "history" })} />
            <ExportMenu api={api} canReveal={props.canReveal} />
          </>
        }
        primary={
          <button type="button" className="button primary" title="New Plan chat" onClick={() => onNewPlanChat()}>
            <Icon c="agent" />
            Plan chat
          </button>
        }
      >
        {sections.length > 0 && <Outline sections={sections} />}
      </StageBar>
      <ErrorNotice error={props.error}>
        <IconButton c="close" sm label="Dismiss" onClick={() => api.setError(null)} />
      </ErrorNotice>
      <BriefBanners read={read} card={project.brief} onRestore={revisions.restore} onImport={revisions.importEdited} />
      {held && <BriefConflict held={held} api={api} threads={threads} />}
      <div className={classes("stage-body brief-stage", viewing && history ? "split" : "wordy")}>
        {empty ? (
          <EmptyState c="brief" text="Empty Brief" action={{ label: "Add requirement", run: () => setAdding(true) }}>
            <AgentButton label="Plan chat" title="New Plan chat" onClick={onNewPlanChat} />
          </EmptyState>
        ) : (
          <div className="stage-main">
            {/* Not above the drawer too: the list in which the revision was clicked stays where it is. */}
            {viewing && (
              <RevisionNotice
                entry={viewing.entry}
                threads={threads}
                onRestore={!read.invalid && viewed !== project.brief?.head ? () => revisions.restore(viewed) : null}
                onClose={revisions.end}
              />
            )}
            {/* Nothing in a past revision needs to take the focus, and the keyboard must scroll it. */}
            <div className={classes("stage-main scroll", viewing && "viewing")} tabIndex={viewing ? 0 : undefined}>
              <Sections projectName={project.name} />
            </div>
          </div>
        )}
        {mode?.kind === "item" && <BriefItemDrawer id={mode.id} onClose={close} />}
        {mode?.kind === "library" && editable && (
          <FinderAside key={mode.functionId} functionId={mode.functionId} onClose={close} />
        )}
        {mode?.kind === "inspector" && drawer("Inspector", props.aside)}
        {history &&
          drawer(
            "History",
            props.historyPanel({
              group: "brief",
              briefShown: viewed,
              onBrief: revisions.toggle,
              onBriefRestored: revisions.restored,
            }),
          )}
      </div>
    </BriefContext>
  );
}

/** Not drawn again for what only the bar shows, such as the saving state. */
const Sections = memo(function Sections(props: { projectName: string }) {
  // The project's name is the only prop. The sections get none, so changes of the Brief must come
  // to them through the context.
  return (
    <article className="document">
      <BriefTitle projectName={props.projectName} />
      <SummarySection />
      <RequirementsSection />
      <ArchitectureSection />
      <PartsSection />
      <DecisionsSection />
      <QuestionsSection />
      <NotesSection />
    </article>
  );
});

/** The library finder for a function; what is added there is completed in the candidate's editor. */
function FinderAside({ functionId, onClose }: { functionId: string; onClose(): void }) {
  const { brief, api, ask } = useBrief();
  const [seed, setSeed] = useKept<CandidateSeed | null>(`brief ${functionId} found`, null);
  // Empty if the function is no longer in the Brief.
  const name = brief.functions.find(({ id }) => id === functionId)?.name ?? "";
  const back = () => setSeed(null);
  // With a seed, closing leads back to the finder; only the next close shuts the drawer. The
  // finder is hidden rather than unmounted, so what it holds in its own state is still there after
  // the editor.
  return (
    <BriefAside
      title={seed ? `Add candidate · ${functionId}` : "Find part"}
      wide={seed !== null}
      onClose={seed ? back : onClose}
    >
      {seed && (
        <div className="group">
          <CandidateEditor functionId={functionId} seed={seed} onDone={back} />
        </div>
      )}
      <div hidden={seed !== null}>
        <LibraryFinder
          projectId={api.projectId}
          seed={name}
          context={`${functionId} · ${name}`}
          onAsk={ask}
          onAdd={setSeed}
        />
      </div>
    </BriefAside>
  );
}

/** The past revision that is viewed, and the ways in which the hub puts another Brief in this one's place. */
function useRevisions(api: BriefDocument, onRestore: BriefStageProps["onRestore"]) {
  const client = useClient();
  const { projectId } = api;
  const [viewing, setViewing] = useKept<{ entry: DocLogEntry; brief: Brief } | null>("brief revision", null);
  const end = () => setViewing(null);
  // The order matters: reload comes first, so that `reading` is the new one, and the past revision
  // ends only after it. Ended earlier, the page would show the replaced Brief in between. If the
  // wait throws, the revision stays in view.
  const restored = async () => {
    api.reload();
    await api.reading;
    end();
  };
  return {
    viewing,
    end,
    toggle: (entry: DocLogEntry) =>
      api.attempt(async () => {
        // A second click on the viewed entry leaves it.
        if (entry.after === viewing?.entry.after) return end();
        // An entry with no commit after it is not asked for and ends in the same error as a commit
        // for which the hub has no Brief.
        const brief = entry.after && (await client.request("brief.at", { projectId, commit: entry.after }));
        if (!brief) throw new Error("Revision not found");
        setViewing({ entry, brief });
      }),
    restore: async (commit: string | null) => {
      // Reloads only if the restore went through; otherwise the viewed revision stays as it is.
      if (await onRestore(commit)) await api.attempt(restored);
    },
    // For the history panel, which reports a restore already done, so only the reload is left.
    restored: () => void api.attempt(restored),
    importEdited: () =>
      api.attempt(async () => {
        // Awaited before the reload, which would otherwise be able to read the Brief from before
        // the import.
        await client.request("brief.importEdited", { projectId });
        api.reload();
      }),
  };
}

/**
 * Looks for an item first, then for an element with the plain `brief-` prefix. The nearest
 * enclosing details element is opened before scrolling, since content in a closed one has no place
 * on the page to scroll to. An unknown id does nothing.
 */
function scrollToItem(id: string): void {
  const element = document.getElementById(`brief-item-${id}`) ?? document.getElementById(`brief-${id}`);
  element?.closest("details")?.setAttribute("open", "");
  element?.scrollIntoView({ block: "center" });
}
