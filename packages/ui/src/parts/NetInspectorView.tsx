// One net of the design, as the netlist has it. Its close button is the drawer's.

import { classWords, isSinglePinNet, lastSegment, netKind, unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import type { NetlistNet } from "@gavrovesk/protocol/kicad/reports";
import { filesOfNet } from "@gavrovesk/protocol/kicad/sheets";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { plural } from "@gavrovesk/protocol/text";
import { useMemo } from "react";
import { useAsk } from "../client.js";
import { InspectorComments } from "../comments.js";
import { AgentButton, Breakable, Loading, NetChip, RefChip, useDesign, useGrowingList } from "../kit.js";
import { type DesignIndex, groundNet } from "../lib/design-index.js";
import type { NetInspectorProps } from "../shell/pieces.js";
import { Fact, SheetFact, ShowInKicad } from "./pieces.js";

/**
 * The keys are the results of netKind, so a new kind there needs a label here.
 */
const NET_KIND_LABELS = { power: "Power", signal: "Signal", unnamed: "Unnamed", unconnected: "Not connected" };

/**
 * A name the netlist doesn't have still gets its chip, its comments and the chat. The buttons and
 * the facts need the net itself and give way to "Not found".
 */
export function NetInspectorView({ project, name, chat, onAskAbout, onPlot, onShowInKicad }: NetInspectorProps) {
  const { index } = useDesign();
  // Without an index nobody can tell whether the net exists, so this must come before the lookup,
  // or "Not found" would show too early.
  if (!index) return <Loading />;
  const net = index.nets.get(name);
  // The short form is for text that people and the agent read. Plotting and comments use the full
  // name, because two sheets may each have a net with the same short one.
  const short = index.display.get(name) ?? name;
  const explain = `Explain net ${short}: what drives it, what reads it, and what it is for.`;
  const check = `Check net ${short} against the datasheets: pin functions, drive conflicts, pull-ups/downs, voltage levels and anything missing.`;
  return (
    <>
      <div className="scroll inspector">
        <div className="group">
          <div className="wrap">
            <NetChip name={name} />
            <span className="small muted">
              {net && `${plural(net.nodes.length, "pin")} · ${NET_KIND_LABELS[netKind(net)]}`}
            </span>
            {net && isSinglePinNet(net) && <span className="badge warn">Single-pin net</span>}
          </div>
          {net ? (
            <div className="wrap">
              <ShowInKicad
                title="Highlight the net in the KiCad board editor and select its pads"
                onClick={onShowInKicad}
              />
              {/* A bench measures against the ground. */}
              {net.nodes.length > 0 && name !== groundNet(index.nets.keys()) && (
                <button type="button" className="button sm" onClick={() => onPlot(`V(${name})`)}>
                  Plot
                </button>
              )}
              <AgentButton sm label="Explain" onClick={() => onAskAbout(`Explain ${short}`, explain)} />
              <AgentButton sm label="Check" onClick={() => onAskAbout(`Check ${short}`, check)} />
            </div>
          ) : (
            <p className="faint">Not found</p>
          )}
        </div>
        {net && <NetFacts projectId={project.id} index={index} net={net} />}
        <InspectorComments
          project={project}
          on={{ net: name }}
          onAsk={(text, label) => onAskAbout(label ?? short, text)}
        />
      </div>
      {chat}
    </>
  );
}

/**
 * It is a component of its own because its hooks need a net: the view mounts it only after the
 * lookup has succeeded, and hooks may not be called conditionally.
 */
function NetFacts({ projectId, index, net }: { projectId: string; index: DesignIndex; net: NetlistNet }) {
  const { board } = useDesign();
  // The class on the board is a separate question from the class in the netlist. It is put only
  // when there is a board, and the board's version goes with it so that the answer belongs to the
  // current layout.
  const asked = useAsk("layout.netClass", board && { projectId, net: net.name }, { version: board?.version });
  // Null means there is no board, undefined that its answer isn't there yet. Both go to classWords
  // next to the netlist's class.
  const onBoard = board ? asked.answer?.netClass : null;
  // The aliases are looked up by the last segment of the name. For "/left/SDA" and "/right/SDA"
  // that is "SDA", so each lists the other; the net itself is filtered out.
  const namesakes = index.aliases.get(lastSegment(net.name))?.filter((name) => name !== net.name) ?? [];
  // toSorted makes a copy, which matters because the nodes belong to the index that other views
  // read too. Natural order puts R2 before R10, and pins of the same part are then ordered among
  // themselves.
  const nodes = useMemo(
    () => net.nodes.toSorted((a, b) => naturalOrder(a.ref, b.ref) || naturalOrder(a.pin, b.pin)),
    [net.nodes],
  );
  // A ground net may have hundreds of pins, so only the rows handed out here are drawn, and the
  // control for further ones follows the table.
  const { rows, more } = useGrowingList(nodes);
  return (
    <>
      <div className="group">
        <dl className="props">
          <Fact name="Full name" mono>
            <Breakable text={unescapeNet(net.name)} />
          </Fact>
          <Fact name="Class">{classWords(net.netClass, onBoard)}</Fact>
          <SheetFact files={filesOfNet(net, index.parts)} />
        </dl>
      </div>
      <div className="group">
        <h3>Pins</h3>
        <table className="table dense pins nodes">
          <tbody>
            {rows.map(({ ref, pin, fn, type }) => (
              <tr key={`${ref}.${pin}`}>
                <td>
                  <RefChip part={ref} />
                </td>
                <td className="mono">{pin}</td>
                <td className="text">
                  {fn !== pin && fn} <span className="faint">{type?.replaceAll("_", " ")}</span>
                </td>
                <td className="faint cut" title={index.parts.get(ref)?.value}>
                  {index.parts.get(ref)?.value}
                </td>
              </tr>
            ))}
          </tbody>
        </table>
        {more}
      </div>
      {namesakes.length > 0 && (
        <div className="group">
          <h3>Same-name nets</h3>
          <div className="wrap">
            {namesakes.map((name) => (
              <NetChip key={name} name={name} />
            ))}
          </div>
        </div>
      )}
    </>
  );
}
