// A random history of projects and chats, with events of every type. Few ids are in play, so that events meet: chats
// that are gone, turns that never began, tool calls of the same id. Two of the ids are names that every object has.
import type { EventBody, EventFields, EventType } from "@gavrovesk/protocol/events";
import { random } from "./kicad.js";

/**
 * The order counts: a history opens by adding these projects one by one. In a plain object used as
 * a table, looking up `constructor` finds something inherited even when nothing was stored, and
 * assigning to `__proto__` makes no key, so code that keeps its state that way shows it here.
 */
const PROJECTS = ["amplifier", "radio", "__proto__", "constructor"];
const THREADS = ["ada", "bela", "cleo", "dana", "emil", "fritz", "__proto__", "constructor"];
/**
 * Turns, messages, tool calls, commits, trees and comments share these 22 names, so two draws
 * agree about once in 22, and one id may be a turn in one event and a commit in another.
 */
const IDS = [...Array.from({ length: 20 }, (_, i) => `id${i}`), "__proto__", "constructor"];

/** Chats and projects mostly live on, so that their lists grow long: how often such an event gives way to another. */
const RARE: Partial<Record<EventType, number>> = { ProjectAdded: 0.98, ProjectRemoved: 0.995, ThreadCreated: 0.98 };

/**
 * Yields exactly `count` events, each made only when the caller asks for it. First come the
 * projects and chats, then events of types drawn by chance. All chance comes from `next`, so one
 * draw more or less anywhere shifts what the later events get from the same seed. Nothing checks
 * an event against those before it: whoever reads the history must bear any order.
 */
export function* randomEvents(count: number, seed = 1): Generator<EventBody> {
  const next = random(seed);
  // A whole number from 0 to n - 1, as long as `next` stays below 1: with 0.99 and n = 4 it is 3.
  const below = (n: number) => Math.floor(next() * n);
  const chance = (share: number) => next() < share;
  // The list must not be empty: `below(0)` is 0, and the `!` would hide the undefined that comes
  // of it.
  const pick = <T>(list: readonly T[]): T => list[below(list.length)]!;
  // From none to `most` items, both included, hence the + 1: by default 0, 1, 2 or 3. An empty
  // list is thus a common case.
  const some = <T>(make: () => T, most = 3): T[] => Array.from({ length: below(most + 1) }, make);
  // Null in about three of ten cases. `make` is not called then, so a null also takes fewer draws.
  const orNull = <T>(make: () => T): T | null => (chance(0.3) ? null : make());
  /** Optional fields: all there, or some left out. */
  const maybe = <T extends object>(fields: T): Partial<T> =>
    Object.fromEntries(Object.entries(fields).filter(() => chance(0.5))) as Partial<T>;

  /** The latest proposed piece of work. */
  let proposal = 0;

  const id = () => pick(IDS);
  const projectId = () => pick(PROJECTS);
  const threadId = () => pick(THREADS);
  const mode = () => pick(["plan", "review", "direct"] as const);
  const path = () => pick(["amp.kicad_pcb", "amp.kicad_sch", "psu.kicad_sch", "amp.kicad_pro"]);
  const file = () => ({ status: pick(["A", "M", "D"] as const), path: path() });
  const pair = () => [below(9), below(9)] as const;
  const counts = () => ({ drc: pair(), open: pair() });
  // The three authors are built before one is picked, so a chat's id is drawn even when the person
  // is the author.
  const author = () =>
    pick([{ kind: "person" }, { kind: "agent", threadId: threadId() }, { kind: "outside" }] as const);
  const outcome = () => pick(["approved", "discarded"] as const);
  const context = { stage: "layout", selection: ["R1"] };
  const finding = () => ({ level: pick(["error", "warning", "info"] as const), text: "Pins and pads match." });

  // The number in the label tells changes to the same id apart, so it can be seen which of them
  // was kept.
  const docChange = () => ({
    kind: pick(["requirement", "question"]),
    id: id(),
    op: pick(["added", "changed", "removed"] as const),
    label: `as of ${below(1000)}`,
    ...maybe({ status: "agreed" }),
  });
  // What the changes of the brief, the layout and the simulations have in common. "edit" stands
  // three times among nine sources, so it comes up in a third of them. Up to 45 changes make some
  // lists long. `undo` and `turns` are drawn apart from `source`, so either may come with any
  // source.
  const revision = () => ({
    projectId: projectId(),
    threadId: orNull(threadId),
    turnId: orNull(id),
    by: author(),
    source: pick(["edit", "edit", "edit", "board", "outside", "migrate", "undo", "accept", "restore"] as const),
    rev: below(1000),
    before: orNull(id),
    after: orNull(id),
    changes: some(docChange, 45),
    more: 0,
    ...maybe({ undo: { threadId: threadId(), turnId: id(), redo: chance(0.5) } }),
    ...maybe({ turns: some(() => ({ threadId: threadId(), turnId: id(), undone: chance(0.5) })) }),
  });
  const unreadable = () => ({ projectId: projectId(), error: "not valid JSON", line: orNull(() => below(99)) });
  const markdown = () => ({ projectId: projectId(), commit: orNull(id) });
  // Shared by the built panel and the written order files. The numbers are drawn apart from the
  // panel's `ok`.
  const build = () => ({ errors: below(3), warnings: below(3), infos: below(3), preview: chance(0.5) });

  // The mapped type asks for an entry for each event type, so a new type does not compile until it
  // has one here, and with that it is also drawn. The entries are functions, so that each event
  // gets fields of its own.
  const make: { [Type in EventType]: () => EventFields[Type] } = {
    ProjectAdded: () => ({ projectId: projectId(), name: "Amplifier", root: "/home/ada/amplifier" }),
    ProjectRemoved: () => ({ projectId: projectId() }),
    ProjectMoved: () => ({ projectId: projectId(), root: `/home/ada/${below(9)}` }),
    // The chat may exist already, perhaps in another project, and the project may be gone. Only
    // the opening events are sure to find their projects.
    ThreadCreated: () => ({
      threadId: threadId(),
      projectId: projectId(),
      title: "New chat",
      harness: "agent",
      ...maybe({ agentName: "Agent" }),
      mode: mode(),
      ...maybe({ anchor: { net: "VBUS" } }),
    }),
    ThreadRenamed: () => ({ threadId: threadId(), title: `Chat ${below(99)}` }),
    ThreadModeSet: () => ({ threadId: threadId(), mode: mode() }),
    ThreadModelSet: () => ({ threadId: threadId(), model: orNull(id) }),
    SessionBound: () => ({ threadId: threadId(), sessionId: id() }),
    MessageQueued: () => ({
      threadId: threadId(),
      messageId: id(),
      text: "Then route it.",
      ...maybe({ context, mode: mode(), label: "Route" }),
    }),
    MessageUnqueued: () => ({ threadId: threadId(), messageId: id(), sent: chance(0.5) }),
    QueueHeld: () => ({ threadId: threadId() }),
    MessageAdded: () => {
      // The text holds characters of two and three bytes in UTF-8, and U+2028, which JSON allows
      // unescaped in a string though some readers take it for the end of a line.
      const said = { threadId: threadId(), messageId: id(), text: "Move U1 — nearer to J1 µ\u2028." };
      if (chance(0.5)) return { ...said, role: "assistant" };
      // Only the person's messages can name a proposal they start. It is the latest one, so
      // `starts` is `steps-30` after `proposal` became 30, and `steps-0` before there was any.
      return {
        ...said,
        role: "user",
        mode: mode(),
        ...maybe({ context, starts: `steps-${proposal}`, label: "Move" }),
      };
    },
    TurnStarted: () => ({ threadId: threadId(), turnId: id() }),
    TurnBaseRecorded: () => ({ threadId: threadId(), turnId: id(), commit: orNull(id), tree: orNull(id) }),
    // The status is drawn apart from the optional fields, so a completed turn may carry an error,
    // and a failed one none.
    TurnEnded: () => ({
      threadId: threadId(),
      turnId: id(),
      status: pick(["completed", "failed", "interrupted"] as const),
      ...maybe({ error: "hub restarted", limit: { resetsAt: below(1e9), window: null } }),
    }),
    // The input is parsed from text because `JSON.parse` makes `__proto__` a key of its own. In an
    // object literal the same words would set the prototype, and the key would be missing when the
    // event is written out.
    ToolStarted: () => ({
      threadId: threadId(),
      toolId: id(),
      name: "Read",
      input: JSON.parse('{"file_path":"notes.md","__proto__":{"deep":[1.5,null,true]}}'),
      doing: orNull(() => "Reading notes.md"),
    }),
    // Without `as const`, `maybe` would infer a boolean for `idle`, where the event wants the
    // literal true.
    ToolEnded: () => ({
      threadId: threadId(),
      toolId: id(),
      ok: chance(0.7),
      ...maybe({ reason: "It is read-only.", idle: true as const }),
    }),
    // The cost is the bare share from `next`, so it is a fraction below 1, while the counts of
    // tokens are whole numbers.
    UsageRecorded: () => ({
      threadId: threadId(),
      turnId: id(),
      usage: {
        input: below(999),
        output: below(999),
        cacheRead: below(999),
        cacheWrite: below(999),
        costUsd: orNull(next),
        model: null,
        context: below(99999),
        contextWindow: null,
      },
    }),
    TodosUpdated: () => ({
      threadId: threadId(),
      turnId: orNull(id),
      items: some(() => ({ id: id(), text: "Place U1", status: "pending" as const })),
    }),
    AgentPointed: () => ({ threadId: threadId(), targets: [{ kind: "part", ref: "U1" }], caption: null }),
    NextStepsProposed: () => ({
      threadId: threadId(),
      turnId: orNull(id),
      summary: "",
      steps: ["Place U1"],
      assumptions: [],
      mode: mode(),
      blockers: [],
    }),
    GateNotice: () => ({ threadId: threadId(), kind: "refused", text: "Blocked Write.", files: [] }),
    // The commit and its parent are drawn apart, so a step may name a parent that was never
    // recorded, or itself.
    StepRecorded: () => ({
      threadId: threadId(),
      step: { commit: id(), parent: orNull(id), toolId: orNull(id), files: some(file), tree: id() },
      ...maybe({ counts: counts() }),
    }),
    HistoryFailed: () => ({ projectId: projectId(), threadId: orNull(threadId), error: "No space left on device" }),
    HistoryWorks: () => ({ projectId: projectId() }),
    DesignObserved: () => ({
      projectId: projectId(),
      tree: id(),
      ...maybe({ commit: id() }),
      ...maybe({ outside: { before: id(), files: ["amp.kicad_pcb"] } }),
    }),
    WrittenOverKicad: () => ({
      projectId: projectId(),
      before: id(),
      after: id(),
      open: some(() => "amp.kicad_sch"),
      lost: some(() => "sub.kicad_sch"),
    }),
    BoardLeftApart: () => ({
      projectId: projectId(),
      after: id(),
      parts: some(() => ({ ref: "R1", how: ["Value: 3k on the board, 2k in the schematic"] })),
    }),
    // `beforeTree` and `afterTree` can be missing, null or an id: `maybe` leaves the field out,
    // `orNull` empties it. Readers have to take all three.
    DesignRestored: () => ({
      projectId: projectId(),
      to: id(),
      before: orNull(id),
      after: orNull(id),
      files: some(file),
      threadId: orNull(threadId),
      undo: chance(0.5),
      ...maybe({ beforeTree: orNull(id), afterTree: orNull(id), undid: id(), kept: ["amp.kicad_pcb"] }),
    }),
    CheckpointCreated: () => ({
      projectId: projectId(),
      checkpointId: id(),
      name: "Before fab",
      commit: id(),
      brief: orNull(id),
      layout: orNull(id),
    }),
    CheckpointRemoved: () => ({ projectId: projectId(), checkpointId: id() }),
    DesignEdited: () => ({
      projectId: projectId(),
      threadId: orNull(threadId),
      files: some(path),
      summary: [],
      ...maybe({ checked: true, counts: counts() }),
    }),
    EditTakenBack: () => ({ threadId: threadId(), turnId: id(), changes: 0 }),
    BoardChecked: () => ({ threadId: threadId(), counts: counts() }),
    PcbEdited: () => ({
      projectId: projectId(),
      threadId: orNull(threadId),
      turnId: orNull(id),
      inDraft: chance(0.5),
      ops: [{ op: "move", target: "U1" }],
      readback: true,
      drc: orNull(() => ({ added: [], fixed: below(9) })),
      summary: ["Moved U1"],
      kicad: null,
      step: null,
      ...maybe({ counts: counts() }),
    }),
    DesignApplied: () => ({
      projectId: projectId(),
      source: { kind: "tune", id: "AE1" },
      label: "tuning AE1",
      files: some(path),
      summary: [],
      before: id(),
      ...maybe({ after: id() }),
    }),
    ChangeCutOff: () => ({ projectId: projectId(), before: id(), files: some(path) }),
    ChangeMended: () => ({ projectId: projectId(), cutOff: 1 }),
    PartMade: () => ({
      projectId: projectId(),
      threadId: threadId(),
      partId: id(),
      name: "LM358",
      footprint: "Package_SO:SOIC-8",
      checks: some(finding),
      summary: [],
    }),
    PartSaved: () => ({
      projectId: projectId(),
      threadId: threadId(),
      partId: id(),
      symbol: "Project:LM358",
      footprint: "Package_SO:SOIC-8",
      inDraft: chance(0.5),
    }),
    PartSwapped: () => ({
      projectId: projectId(),
      threadId: orNull(threadId),
      swap: {
        ref: "U1",
        refs: ["U1"],
        from: "Device:A",
        to: "Device:B",
        pins: [],
        newPins: [],
        fields: [],
        footprint: { from: null, to: null },
        board: null,
        errors: [],
        warnings: [],
      },
      files: some(path),
      inDraft: chance(0.5),
      ...maybe({ counts: counts(), before: id(), after: id() }),
    }),
    DraftChanged: () => ({
      threadId: threadId(),
      base: orNull(id),
      head: id(),
      files: some(file),
      summary: ["Moved U1"],
      ...maybe({ held: some(path), beside: some(path), toolId: id() }),
    }),
    DraftNoted: () => ({ threadId: threadId(), note: "Nearer to the connector." }),
    DraftBlocked: () => ({
      threadId: threadId(),
      reason: orNull(() => "KiCad holds unsaved changes."),
      ...maybe({ where: some(path) }),
    }),
    // Each step builds a whole pair of counts and keeps only `open`, so it takes four draws for
    // two numbers.
    DraftChecked: () => ({
      threadId: threadId(),
      counts: orNull(counts),
      steps: some(() => ({ open: counts().open })),
    }),
    DraftClosed: () => ({
      threadId: threadId(),
      outcome: outcome(),
      files: some(file),
      before: orNull(id),
      step: orNull(id),
      ...maybe({ held: true as const }),
    }),
    CommentAdded: () => ({
      projectId: projectId(),
      commentId: id(),
      anchor: { ref: "U1", pin: "4" },
      text: "Too hot?",
      author: author(),
      draft: orNull(threadId),
    }),
    CommentResolved: () => ({
      projectId: projectId(),
      commentId: id(),
      resolved: chance(0.7),
      by: author(),
      note: null,
      draft: orNull(threadId),
    }),
    CommentRemoved: () => ({ projectId: projectId(), commentId: id() }),
    PartsRenumbered: () => ({ projectId: projectId(), savedAt: below(1000), parts: [["U1", "U2"]], nets: [] }),
    // The counts are drawn or fixed without regard to `changes`, so they can't be checked against
    // each other.
    BriefChanged: () => ({
      ...revision(),
      counts: {
        requirements: below(9),
        proposed: 0,
        functions: 0,
        chosen: 0,
        open: 0,
        candidates: 0,
        diagrams: 0,
        decisions: 0,
        questions: 0,
        forPerson: 0,
        notes: 0,
        summary: true,
      },
      personQuestions: some(id),
    }),
    BriefUnreadable: unreadable,
    BriefMarkdownEdited: markdown,
    // `done` goes from 0 to 8, so it stays below the total of 9.
    LayoutChanged: () => ({ ...revision(), summary: { active: orNull(id), steps: { done: below(9), total: 9 } } }),
    LayoutUnreadable: unreadable,
    LayoutMarkdownEdited: markdown,
    // It has no fields, so the event is its type alone.
    LayoutPhaseProposed: () => ({}),
    SimChanged: revision,
    SimUnreadable: unreadable,
    SimMarkdownEdited: markdown,
    // The bench's id is drawn once and used twice: the event and the run inside it must name the
    // same bench, and two calls of `id` would mostly differ.
    SimRan: () => {
      const benchId = id();
      const ran = { id: id(), benchId, benchRev: below(9), at: below(1e9), ms: 1, engine: "ngspice", cached: false };
      const kept = { analysis: "op" as const, x: null, vectors: [], sweep: null, measures: [], checks: [] };
      const run = { ...ran, ...kept, ok: true, error: null, warnings: [], excluded: [], outside: 0, generic: [] };
      return {
        projectId: projectId(),
        threadId: orNull(threadId),
        turnId: orNull(id),
        benchId,
        benchName: "Ripple",
        run,
        ...maybe({ drafted: true as const, overtaken: true as const }),
      };
    },
    ThermalRan: () => ({
      projectId: projectId(),
      threadId: threadId(),
      turnId: orNull(id),
      run: { caseId: "TH-1", caseName: "Summer", result: null, error: "No stackup" },
    }),
    // The verdict has a true minus sign, U+2212, not a hyphen, so this text too goes beyond ASCII.
    EmRan: () => ({
      projectId: projectId(),
      threadId: threadId(),
      turnId: orNull(id),
      setupId: null,
      card: { kind: "feed", subject: "RF", result: id(), status: "ok", verdict: "S11 −14.2 dB", figures: [] },
    }),
    PanelBuilt: () => ({
      projectId: projectId(),
      threadId: orNull(threadId),
      buildId: id(),
      ok: chance(0.5),
      boards: below(9),
      ...build(),
      ...maybe({ width: 100, height: 80.5 }),
    }),
    PanelSaved: () => ({ projectId: projectId(), threadId: orNull(threadId), buildId: id(), files: some(path) }),
    FabOutputsWritten: () => ({
      projectId: projectId(),
      threadId: orNull(threadId),
      target: pick(["board", "panel"] as const),
      folder: pick(["fab", "order"]),
      files: some(path),
      buildId: orNull(id),
      ...build(),
    }),
  };

  // The given fields come last and so replace the drawn ones. The cast is needed because
  // TypeScript can't tell that the fields belong to this very type.
  const event = (type: EventType, fields: object = {}) => ({ type, ...make[type](), ...fields }) as EventBody;
  // The keys come in the order they are written above, so an entry put in between changes which
  // type a given draw picks, and with it the history of a seed.
  const types = Object.keys(make) as EventType[];
  // Twelve events: the four projects, then the eight chats, so that each chat's project is there
  // already, whichever was drawn. The ids are given, since drawn ones would repeat some and miss
  // others.
  const beginnings = [
    ...PROJECTS.map((projectId) => event("ProjectAdded", { projectId })),
    ...THREADS.map((threadId) => event("ThreadCreated", { threadId })),
  ];
  for (let i = 0; i < count; i++) {
    let type = pick(types);
    // Draws again for as long as the type gives way. ProjectRemoved stays once in 200 draws,
    // ProjectAdded once in 50. A type that is not listed has a share of 0, which no draw is below,
    // so it stays at once.
    while (chance(RARE[type] ?? 0)) type = pick(types);
    // Counts from 1, so the event at i = 29 is number 30. It is set before the event is yielded,
    // and user messages made later refer to it.
    if (type === "NextStepsProposed") proposal = i + 1;
    // The first twelve rounds give the beginnings, and their drawn type goes unused. From i = 12
    // on the list has run out, and the drawn type decides. A `count` of 5 gives the four projects
    // and one chat.
    yield beginnings[i] ?? event(type);
  }
}
