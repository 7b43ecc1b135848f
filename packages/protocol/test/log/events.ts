// A log of the hub, as it keeps it, with every kind of event. The compiler holds it against today's types: a field that is
// renamed there, at whatever depth, is one that stored logs would lose.

import type { EventFields, EventType, HubEvent } from "@gavrovesk/protocol/events";

// biome-ignore format: an event a line
const LOG = [
  {"type":"ProjectAdded","projectId":"p-amp","name":"Amplifier","root":"/home/ada/amplifier","seq":1,"at":1000},
  {"type":"ProjectAdded","projectId":"p-gone","name":"Removed","root":"/home/ada/removed","seq":2,"at":2000},
  {"type":"ProjectRemoved","projectId":"p-gone","seq":3,"at":3000},
  {"type":"ProjectMoved","projectId":"p-amp","root":"/home/ada/boards/amplifier","seq":4,"at":4000},
  {"type":"DesignObserved","projectId":"p-amp","tree":"1111111111111111111111111111111111111111","seq":5,"at":5000},
  {"type":"ThreadCreated","threadId":"t-plan","projectId":"p-amp","title":"New chat","harness":"claude","mode":"plan","seq":6,"at":6000},
  {"type":"ThreadRenamed","threadId":"t-plan","title":"Plan the amplifier","seq":7,"at":7000},
  {"type":"ThreadModelSet","threadId":"t-plan","model":"opus","seq":8,"at":8000},
  {"type":"SessionBound","threadId":"t-plan","sessionId":"session-1","seq":9,"at":9000},
  {"type":"MessageAdded","threadId":"t-plan","messageId":"m1","role":"user","text":"An amplifier for headphones.","mode":"plan","context":{"stage":"brief","selection":["REQ-1"]},"label":"Start the Brief","seq":10,"at":10000},
  {"type":"TurnStarted","threadId":"t-plan","turnId":"u1","seq":11,"at":11000},
  {"type":"BriefChanged","projectId":"p-amp","threadId":"t-plan","turnId":"u1","by":{"kind":"agent","threadId":"t-plan"},"source":"edit","rev":1,"before":null,"after":"bbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbb","changes":[{"kind":"requirement","id":"REQ-1","op":"added","label":"Runs from USB","status":"proposed"},{"kind":"question","id":"Q-1","op":"added","label":"Which plug?"}],"more":0,"counts":{"requirements":1,"proposed":1,"functions":2,"chosen":1,"open":1,"candidates":3,"diagrams":1,"decisions":1,"questions":1,"forPerson":1,"notes":1,"summary":true},"personQuestions":["Q-1"],"seq":12,"at":12000},
  {"type":"NextStepsProposed","threadId":"t-plan","turnId":"u1","summary":"A board with an output stage","steps":["Draw the output stage","Place it"],"assumptions":["USB-C"],"mode":"direct","blockers":["Q-1 is open"],"seq":13,"at":13000},
  {"type":"MessageAdded","threadId":"t-plan","messageId":"m2","role":"assistant","text":"Which plug do you want?","seq":14,"at":14000},
  {"type":"TurnEnded","threadId":"t-plan","turnId":"u1","status":"completed","seq":15,"at":15000},
  {"type":"MessageAdded","threadId":"t-plan","messageId":"m3","role":"user","text":"Go.","mode":"direct","starts":"steps-13","seq":16,"at":16000},
  {"type":"BriefChanged","projectId":"p-amp","threadId":null,"turnId":null,"by":{"kind":"person"},"source":"undo","rev":2,"before":"bbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbb","after":null,"changes":[{"kind":"summary","id":"summary","op":"changed","label":"For headphones"}],"more":2,"undo":{"threadId":"t-plan","turnId":"u1","redo":false},"counts":{"requirements":2,"proposed":0,"functions":2,"chosen":2,"open":0,"candidates":4,"diagrams":1,"decisions":2,"questions":0,"forPerson":0,"notes":0,"summary":true},"personQuestions":[],"seq":17,"at":17000},
  {"type":"BriefChanged","projectId":"p-amp","threadId":"t-plan","turnId":"u1","by":{"kind":"person"},"source":"accept","rev":3,"before":null,"after":null,"changes":[{"kind":"requirement","id":"REQ-1","op":"changed","label":"Runs from USB","status":"agreed"}],"more":0,"counts":{"requirements":3,"proposed":2,"functions":4,"chosen":3,"open":1,"candidates":5,"diagrams":2,"decisions":3,"questions":2,"forPerson":1,"notes":4,"summary":true},"personQuestions":[],"seq":18,"at":18000},
  {"type":"BriefMarkdownEdited","projectId":"p-amp","commit":"dddddddddddddddddddddddddddddddddddddddd","seq":19,"at":19000},
  {"type":"BriefUnreadable","projectId":"p-amp","error":"Unexpected end of JSON input","line":12,"seq":20,"at":20000},
  {"type":"ThreadCreated","threadId":"t-agent","projectId":"p-amp","title":"About VBUS","harness":"codex","mode":"review","anchor":{"net":"VBUS"},"seq":21,"at":21000},
  {"type":"ThreadModeSet","threadId":"t-agent","mode":"direct","seq":22,"at":22000},
  {"type":"TurnStarted","threadId":"t-agent","turnId":"u2","seq":23,"at":23000},
  {"type":"TurnBaseRecorded","threadId":"t-agent","turnId":"u2","commit":"2222222222222222222222222222222222222222","tree":"1111111111111111111111111111111111111111","seq":24,"at":24000},
  {"type":"TodosUpdated","threadId":"t-agent","turnId":"u2","items":[{"id":"1","text":"Place U1","status":"in_progress","active":"Placing U1"}],"seq":25,"at":25000},
  {"type":"ToolStarted","threadId":"t-agent","toolId":"call-1","name":"mcp__vesk__pcb_edit","input":{"ops":[{"op":"move","ref":"U1"}]},"doing":"Moving U1","seq":26,"at":26000},
  {"type":"DesignEdited","projectId":"p-amp","threadId":"t-agent","files":["amp.kicad_pcb"],"summary":["moved U1"],"checked":true,"counts":{"drc":[4,2],"open":[9,8]},"seq":27,"at":27000},
  {"type":"PcbEdited","projectId":"p-amp","threadId":"t-agent","turnId":"u2","inDraft":false,"ops":[{"op":"move","target":"move U1"}],"readback":true,"drc":{"added":["Clearance violation"],"fixed":2},"summary":["moved U1 to 10, 20"],"kicad":"The KiCad board editor saved its own board as it closed, over this change.","step":{"id":"RS-1","title":"Power","kind":"power","state":"active","unconnected":[9,8],"segments":12,"vias":2,"layers":["F.Cu"],"impedance":["USB 89.6 Ω"]},"counts":{"drc":[4,1],"open":[9,7]},"seq":28,"at":28000},
  {"type":"StepRecorded","threadId":"t-agent","step":{"commit":"3333333333333333333333333333333333333333","parent":"2222222222222222222222222222222222222222","toolId":"call-1","files":[{"status":"M","path":"amp.kicad_pcb"}],"tree":"4444444444444444444444444444444444444444"},"counts":{"drc":[4,0],"open":[9,6]},"seq":29,"at":29000},
  {"type":"ToolEnded","threadId":"t-agent","toolId":"call-1","ok":true,"seq":30,"at":30000},
  {"type":"ToolStarted","threadId":"t-agent","toolId":"call-2","name":"Bash","input":{"command":"ls"},"doing":null,"seq":31,"at":31000},
  {"type":"ToolEnded","threadId":"t-agent","toolId":"call-2","ok":false,"reason":"It is read-only.","seq":32,"at":32000},
  {"type":"ToolStarted","threadId":"t-agent","toolId":"call-3","name":"Read","input":{"file_path":"notes.md"},"doing":null,"seq":33,"at":33000},
  {"type":"GateNotice","threadId":"t-agent","kind":"refused","text":"Blocked Write. Use sch_edit.","files":["amp.kicad_sch"],"seq":34,"at":34000},
  {"type":"GateNotice","threadId":"t-agent","kind":"outside","text":"Design files changed during a Plan turn:","files":["amp.kicad_pcb"],"seq":35,"at":35000},
  {"type":"AgentPointed","threadId":"t-agent","targets":[{"kind":"part","ref":"U1","pin":"4"},{"kind":"net","name":"VBUS"}],"caption":"The input","seq":36,"at":36000},
  {"type":"PartMade","projectId":"p-amp","threadId":"t-agent","partId":"part-1","name":"TPA6132","footprint":"QFN-16","checks":[{"level":"warning","text":"kicad-cli not found; files not verified by KiCad"}],"summary":["Symbol Project:TPA6132 (U), 16 pins"],"seq":37,"at":37000},
  {"type":"PartSaved","projectId":"p-amp","threadId":"t-agent","partId":"part-1","symbol":"Project:TPA6132","footprint":"Project:QFN-16","inDraft":false,"seq":38,"at":38000},
  {"type":"PartSwapped","projectId":"p-amp","threadId":"t-agent","swap":{"ref":"U2","refs":["U2","U3"],"from":"Device:A","to":"Device:B","pins":[{"from":"1","fromName":"IN","to":["2"],"toName":"VIN","net":"VBUS","by":"name"}],"newPins":[{"number":"5","name":"EN","type":"input"}],"fields":[{"name":"Value","from":"A","to":"B"}],"footprint":{"from":"SOT-23","to":"SOT-23-5"},"board":{"footprints":["U2: SOT-23 → SOT-23-5, in place at 1, 2"],"padNets":["U2.5: — → EN"],"unconnected":["Track end at 1, 2"],"drc":["Clearance violation"],"notes":["U3 is not on the board yet; update the PCB from the schematic in KiCad."]},"errors":[],"warnings":["Pads of SOT-23-5 with no pin, left unconnected: 4."],"erc":["Pin not connected"]},"files":["amp.kicad_sch","amp.kicad_pcb"],"inDraft":false,"counts":{"drc":[4,3],"open":[9,5]},"seq":39,"at":39000},
  {"type":"UsageRecorded","threadId":"t-agent","turnId":"u2","usage":{"input":1200,"output":340,"cacheRead":9000,"cacheWrite":800,"costUsd":0.25,"model":"gpt-5","context":21000,"contextWindow":200000},"seq":40,"at":40000},
  {"type":"LayoutChanged","projectId":"p-amp","threadId":"t-agent","turnId":"u2","by":{"kind":"agent","threadId":"t-agent"},"source":"edit","rev":3,"before":"7777777777777777777777777777777777777777","after":"8888888888888888888888888888888888888888","changes":[{"kind":"step","id":"RS-1","op":"changed","label":"Power","status":"active"}],"more":0,"summary":{"active":"RS-1","steps":{"done":1,"total":4}},"seq":41,"at":41000},
  {"type":"LayoutChanged","projectId":"p-amp","threadId":null,"turnId":null,"by":{"kind":"person"},"source":"undo","rev":4,"before":"8888888888888888888888888888888888888888","after":"7777777777777777777777777777777777777777","changes":[{"kind":"step","id":"RS-1","op":"changed","label":"Power"}],"more":0,"undo":{"threadId":"t-agent","turnId":"u2","redo":true},"summary":{"active":"RS-2","steps":{"done":2,"total":5}},"seq":42,"at":42000},
  {"type":"LayoutMarkdownEdited","projectId":"p-amp","commit":null,"seq":43,"at":43000},
  {"type":"LayoutUnreadable","projectId":"p-amp","error":"Not a layout plan","line":null,"seq":44,"at":44000},
  {"type":"LayoutPhaseProposed","seq":45,"at":45000},
  {"type":"SimChanged","projectId":"p-amp","threadId":"t-agent","turnId":"u2","by":{"kind":"outside"},"source":"outside","rev":5,"before":"9999999999999999999999999999999999999999","after":"aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa","changes":[{"kind":"bench","id":"SB-1","op":"added","label":"Ripple"}],"more":0,"seq":46,"at":46000},
  {"type":"SimMarkdownEdited","projectId":"p-amp","commit":"eeeeeeeeeeeeeeeeeeeeeeeeeeeeeeeeeeeeeeee","seq":47,"at":47000},
  {"type":"SimUnreadable","projectId":"p-amp","error":"Not a document of benches","line":3,"seq":48,"at":48000},
  {"type":"SimRan","projectId":"p-amp","threadId":"t-agent","turnId":"u2","benchId":"SB-1","benchName":"Ripple","run":{"id":"run1","benchId":"SB-1","benchRev":2,"schematicSha":"5ca1ab1e","at":1700000000000,"ms":412,"engine":"ngspice-44.2","analysis":"tran","x":{"name":"time","unit":"s","complex":false,"length":2001},"vectors":[{"name":"V(/OUT)","unit":"V","complex":false,"length":2001}],"warnings":["Timestep reduced"],"excluded":[{"ref":"J1","why":"no model"}],"outside":3,"generic":["Q1"],"cached":false,"sweep":null,"ok":true,"error":null,"measures":[{"id":"M1","of":"V(/OUT)","fn":"max","value":3.31,"unit":"V","text":"3.31 V"}],"checks":[{"id":"C1","measure":"M1","requirement":"REQ-1","pass":true,"text":"3.31 V ≤ 3.4 V"}]},"seq":49,"at":49000},
  {"type":"ThermalRan","projectId":"p-amp","threadId":"t-agent","turnId":"u2","run":{"caseId":"TH-1","caseName":"Summer","result":null,"error":"No stackup"},"seq":50,"at":50000},
  {"type":"EmRan","projectId":"p-amp","threadId":"t-agent","turnId":"u2","setupId":"RF-1","card":{"kind":"feed","subject":"/ANT","result":"em-1","status":"warning","verdict":"S11 −8.2 dB","figures":[{"label":"Band","value":"2.4 GHz"}]},"seq":51,"at":51000},
  {"type":"PanelBuilt","projectId":"p-amp","threadId":"t-agent","buildId":"B1","ok":true,"boards":6,"errors":1,"warnings":2,"infos":3,"width":100,"height":80.5,"preview":false,"seq":52,"at":52000},
  {"type":"FabOutputsWritten","projectId":"p-amp","threadId":"t-agent","target":"panel","folder":"panel/fab","files":["gerbers.zip"],"buildId":"B1","preview":false,"errors":0,"warnings":1,"infos":2,"seq":53,"at":53000},
  {"type":"PanelSaved","projectId":"p-amp","threadId":"t-agent","buildId":"B1","files":["panel/amp.kicad_pcb"],"seq":54,"at":54000},
  {"type":"TurnEnded","threadId":"t-agent","turnId":"u2","status":"failed","error":"You've hit your session limit","limit":{"resetsAt":1700000100000,"window":"session"},"seq":55,"at":55000},
  {"type":"TurnStarted","threadId":"t-agent","turnId":"u3","seq":56,"at":56000},
  {"type":"TurnEnded","threadId":"t-agent","turnId":"u3","status":"interrupted","error":"hub restarted","seq":57,"at":57000},
  {"type":"DesignApplied","projectId":"p-amp","source":{"kind":"match","id":"AE1","choice":1,"setupId":"RF-1"},"label":"matching AE1","files":["amp.kicad_sch"],"summary":["added C9"],"before":"4444444444444444444444444444444444444444","after":"5555555555555555555555555555555555555555","seq":58,"at":58000},
  {"type":"PartSwapped","projectId":"p-amp","threadId":null,"swap":{"ref":"R1","refs":["R1"],"from":"Device:R","to":"Device:R_Small","pins":[],"newPins":[],"fields":[],"footprint":{"from":null,"to":null},"board":null,"errors":[],"warnings":[]},"files":["amp.kicad_sch"],"inDraft":false,"before":"5555555555555555555555555555555555555555","after":"6666666666666666666666666666666666666666","seq":59,"at":59000},
  {"type":"DesignRestored","projectId":"p-amp","to":"2222222222222222222222222222222222222222","before":"3333333333333333333333333333333333333333","after":"6666666666666666666666666666666666666666","files":[{"status":"M","path":"amp.kicad_pcb"}],"threadId":"t-agent","beforeTree":"4444444444444444444444444444444444444444","afterTree":"1111111111111111111111111111111111111111","undo":true,"undid":"3333333333333333333333333333333333333333","seq":60,"at":60000},
  {"type":"CheckpointCreated","projectId":"p-amp","checkpointId":"k1","name":"Before fab","commit":"6666666666666666666666666666666666666666","brief":"bbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbb","layout":null,"seq":61,"at":61000},
  {"type":"CheckpointCreated","projectId":"p-amp","checkpointId":"k2","name":"Removed","commit":"6666666666666666666666666666666666666666","brief":null,"layout":null,"seq":62,"at":62000},
  {"type":"CheckpointRemoved","projectId":"p-amp","checkpointId":"k2","seq":63,"at":63000},
  {"type":"HistoryFailed","projectId":"p-amp","threadId":null,"error":"No space left on device","seq":64,"at":64000},
  {"type":"CommentAdded","projectId":"p-amp","commentId":"n1","anchor":{"ref":"U1","pin":"4","net":"VBUS","via":"U1.4","file":"amp.kicad_pcb","at":{"x":10,"y":20}},"text":"Too hot?","author":{"kind":"person"},"draft":null,"seq":65,"at":65000},
  {"type":"CommentResolved","projectId":"p-amp","commentId":"n1","resolved":true,"by":{"kind":"agent","threadId":"t-agent"},"note":"More copper","draft":"t-staged","seq":66,"at":66000},
  {"type":"CommentAdded","projectId":"p-amp","commentId":"n2","anchor":{"net":"GND"},"text":"Removed","author":{"kind":"person"},"draft":null,"seq":67,"at":67000},
  {"type":"CommentRemoved","projectId":"p-amp","commentId":"n2","seq":68,"at":68000},
  {"type":"CommentAdded","projectId":"p-amp","commentId":"n3","anchor":{"ref":"U2"},"text":"Why?","author":{"kind":"person"},"draft":"t-staged","seq":69,"at":69000},
  {"type":"ThreadCreated","threadId":"t-staged","projectId":"p-amp","title":"Staged","harness":"claude","mode":"review","seq":70,"at":70000},
  {"type":"DraftChanged","threadId":"t-staged","base":"6666666666666666666666666666666666666666","head":"cccccccccccccccccccccccccccccccccccccccc","files":[{"status":"M","path":"amp.kicad_sch"}],"summary":["renamed VBUS"],"seq":71,"at":71000},
  {"type":"DraftClosed","threadId":"t-staged","outcome":"approved","files":[{"status":"M","path":"amp.kicad_sch"}],"before":"6666666666666666666666666666666666666666","step":"ffffffffffffffffffffffffffffffffffffffff","seq":72,"at":72000},
  {"type":"TurnStarted","threadId":"t-staged","turnId":"u4","seq":73,"at":73000},
  {"type":"MessageQueued","threadId":"t-staged","messageId":"q1","text":"Then route it.","context":{"stage":"layout","selection":[]},"mode":"direct","label":"Route","seq":74,"at":74000},
  {"type":"QueueHeld","threadId":"t-staged","seq":75,"at":75000},
  {"type":"MessageQueued","threadId":"t-staged","messageId":"q2","text":"Withdrawn","seq":76,"at":76000},
  {"type":"MessageUnqueued","threadId":"t-staged","messageId":"q2","sent":false,"seq":77,"at":77000},
  {"type":"DraftChanged","threadId":"t-staged","base":"ffffffffffffffffffffffffffffffffffffffff","head":"0000000000000000000000000000000000000000","files":[{"status":"M","path":"amp.kicad_pcb"}],"summary":["moved U1","routed VBUS"],"seq":78,"at":78000},
  {"type":"DraftNoted","threadId":"t-staged","note":"Nearer to the connector.","seq":79,"at":79000},
  {"type":"CommentAdded","projectId":"p-amp","commentId":"n4","anchor":{"ref":"U3"},"text":"And this?","author":{"kind":"person"},"draft":"t-staged","seq":80,"at":80000},
  {"type":"CommentResolved","projectId":"p-amp","commentId":"n4","resolved":true,"by":{"kind":"agent","threadId":"t-agent"},"note":null,"draft":"t-staged","seq":81,"at":81000},
  {"type":"ThreadCreated","threadId":"t-waiting","projectId":"p-amp","title":"Waiting","harness":"claude","mode":"direct","seq":82,"at":82000},
  {"type":"DraftChanged","threadId":"t-waiting","base":"6666666666666666666666666666666666666666","head":"9999999999999999999999999999999999999999","files":[{"status":"M","path":"amp.kicad_pro"}],"summary":["wrote net classes"],"held":["amp.kicad_pro"],"seq":83,"at":83000},
  {"type":"DraftClosed","threadId":"t-waiting","outcome":"discarded","files":[{"status":"M","path":"amp.kicad_pro"}],"before":null,"step":null,"held":true,"seq":84,"at":84000},
  {"type":"DraftChanged","threadId":"t-waiting","base":"6666666666666666666666666666666666666666","head":"9999999999999999999999999999999999999999","files":[{"status":"M","path":"amp.kicad_pro"}],"summary":["wrote net classes"],"held":["amp.kicad_pro"],"seq":85,"at":85000},
  {"type":"DraftBlocked","threadId":"t-waiting","reason":"Staged changes were updated. Review them again before approving.","seq":86,"at":86000},
  {"type":"ThreadCreated","threadId":"t-checks","projectId":"p-amp","title":"Checks","harness":"claude","mode":"direct","seq":87,"at":87000},
  {"type":"TurnStarted","threadId":"t-checks","turnId":"v1","seq":88,"at":88000},
  {"type":"DesignEdited","projectId":"p-amp","threadId":"t-checks","files":["amp.kicad_pcb"],"summary":[],"checked":true,"seq":89,"at":89000},
  {"type":"TurnStarted","threadId":"t-checks","turnId":"v2","seq":90,"at":90000},
  {"type":"DesignEdited","projectId":"p-amp","threadId":"t-checks","files":["amp.kicad_pcb"],"summary":[],"counts":{"drc":[1,2],"open":[3,4]},"seq":91,"at":91000},
  {"type":"TurnStarted","threadId":"t-checks","turnId":"v3","seq":92,"at":92000},
  {"type":"StepRecorded","threadId":"t-checks","step":{"commit":"aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa","parent":null,"toolId":null,"files":[],"tree":"bbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbb"},"counts":{"drc":[5,6],"open":[7,8]},"seq":93,"at":93000},
  {"type":"TurnStarted","threadId":"t-checks","turnId":"v4","seq":94,"at":94000},
  {"type":"PcbEdited","projectId":"p-amp","threadId":"t-checks","turnId":"v4","inDraft":true,"ops":[],"readback":false,"drc":null,"summary":[],"kicad":null,"step":null,"counts":{"drc":[9,10],"open":[11,12]},"seq":95,"at":95000},
  {"type":"SimRan","projectId":"p-amp","threadId":null,"turnId":null,"benchId":"SB-1","benchName":"Ripple","run":{"id":"run0","benchId":"SB-1","benchRev":2,"schematicSha":"5ca1ab1e","at":1700000000000,"ms":412,"engine":"ngspice-44.2","analysis":"tran","x":{"name":"time","unit":"s","complex":false,"length":2001},"vectors":[{"name":"V(/OUT)","unit":"V","complex":false,"length":2001}],"warnings":["Timestep reduced"],"excluded":[{"ref":"J1","why":"no model"}],"outside":3,"generic":["Q1"],"cached":false,"sweep":null,"ok":true,"error":null,"measures":[{"id":"M1","of":"V(/OUT)","fn":"max","value":3.31,"unit":"V","text":"3.31 V"}],"checks":[{"id":"C1","measure":"M1","requirement":"REQ-1","pass":true,"text":"3.31 V ≤ 3.4 V"}]},"overtaken":true,"seq":109,"at":109000},
  {"type":"ProjectAdded","projectId":"p-own","name":"Own agent","root":"/home/ada/own","seq":109,"at":109000},
  {"type":"ThreadCreated","threadId":"t-own","projectId":"p-own","title":"New chat","harness":"my-agent","agentName":"My Agent","mode":"direct","seq":110,"at":110000},
  {"type":"SimChanged","projectId":"p-own","threadId":null,"turnId":null,"by":{"kind":"person"},"source":"undo","rev":2,"before":"9999999999999999999999999999999999999999","after":"aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa","changes":[{"kind":"bench","id":"SB-1","op":"removed","label":"Ripple"}],"more":0,"undo":{"threadId":"t-own","turnId":"u1","redo":false},"seq":111,"at":111000},
  {"type":"DesignRestored","projectId":"p-own","to":"1111111111111111111111111111111111111111","toAt":90000,"before":"2222222222222222222222222222222222222222","after":"3333333333333333333333333333333333333333","files":[],"threadId":null,"undo":false,"seq":111,"at":111000},
  {"type":"SimRan","projectId":"p-own","threadId":"t-own","turnId":null,"benchId":"SB-1","benchName":"Ripple","run":{"id":"run2","benchId":"SB-1","benchRev":1,"at":1700000000000,"ms":3,"engine":"ngspice-44.2","analysis":"op","x":null,"vectors":[],"warnings":[],"excluded":[],"outside":0,"generic":[],"cached":false,"sweep":null,"ok":true,"error":null,"measures":[],"checks":[]},"drafted":true,"seq":112,"at":112000},
  {"type":"DraftClosed","threadId":"t-own","outcome":"discarded","files":[],"before":null,"step":null,"left":["amp.kicad_sch"],"seq":113,"at":113000},
  {"type":"ThreadCreated","threadId":"t-late","projectId":"p-own","title":"New chat","harness":"claude","mode":"direct","seq":114,"at":114000},
  {"type":"TurnStarted","threadId":"t-late","turnId":"u1","seq":115,"at":115000},
  {"type":"TurnBaseRecorded","threadId":"t-late","turnId":"u1","commit":"3333333333333333333333333333333333333333","tree":"4444444444444444444444444444444444444444","seq":116,"at":116000},
  {"type":"TurnEnded","threadId":"t-late","turnId":"u1","status":"interrupted","error":"hub restarted","seq":117,"at":117000},
  {"type":"StepRecorded","threadId":"t-late","step":{"commit":"5555555555555555555555555555555555555555","parent":"3333333333333333333333333333333333333333","toolId":null,"files":[],"tree":"6666666666666666666666666666666666666666"},"turnId":"u1","seq":118,"at":118000},
  {"type":"WrittenOverKicad","projectId":"p-own","before":"3333333333333333333333333333333333333333","after":"5555555555555555555555555555555555555555","open":["amp.kicad_sch"],"lost":["sub.kicad_sch"],"seq":119,"at":119000},
  {"type":"ChangeCutOff","projectId":"p-own","before":"5555555555555555555555555555555555555555","files":["amp.kicad_sch"],"seq":120,"at":120000},
] satisfies readonly HubEvent[];

/**
 * Gives the fields that the lines really have, as names like `ProjectMoved.root`. The outer
 * condition takes the union of lines one by one, so a field counts as soon as one line has it. In
 * the type of an array of different literals, TypeScript gives each member the keys of the others
 * as optional `undefined`; those are turned into `never` here, or every event would seem to hold
 * every field. The brackets keep the test on the type as a whole, and `-?` keeps the optional keys
 * from adding `undefined` to the result. A field that is `null` counts as held.
 */
type Held<Event> = Event extends { type: infer Type extends EventType }
  ? { [Field in keyof Event]-?: [Event[Field]] extends [undefined] ? never : `${Type}.${Field & string}` }[keyof Event]
  : never;
/**
 * Takes the members of a union one at a time. `keyof` on the union itself would give only the keys
 * that all members share, and a field that only some forms of an event have would never be asked
 * for. Without fields the result is `never`, and such an event adds no name to the list. The `&
 * string` is there because only text can go into the template that puts the names together.
 */
type FieldOf<Fields> = Fields extends unknown ? keyof Fields & string : never;
/**
 * What today's types ask for, in the same spelling as `Held`, so that the two can be subtracted.
 * The mapped type makes the names for each kind of event, and the index at its end joins them into
 * one union. Optional fields are among them, as `keyof` gives their names too: a field that may be
 * absent still needs one line that has it.
 */
type Declared = { [Type in EventType]: `${Type}.${FieldOf<EventFields[Type]>}` }[EventType];

/**
 * Accepts nothing but `never`, so it turns a leftover name into a compile error that spells out
 * the name. If the line with `toAt` went, for example, `DesignRestored.toAt` would be left over,
 * as no other line of `LOG` has it. It works on types alone, so running the tests without a type
 * check does not reach it. Only the lines of `LOG` are counted: a field that stands just in the
 * older chat is still lacking.
 */
type None<Names extends never> = Names;

/** An error here names the fields of events that no line has: add a line with them, and what it comes to in state.json. */
export type Lacking = None<Exclude<Declared, Held<(typeof LOG)[number]>>>;

/** Written before some fields were added. */
type OlderEvent = {
  /**
   * Any field besides `type`, `seq` and `at` may be absent, such as the `mode` of the old chat or
   * the `brief` and `layout` of its checkpoint. What is there still has to fit today's type, and a
   * name that the type no longer knows is an error, so a rename shows up for older lines as well.
   * `Partial` reaches only the top level: an object inside an event has to be complete. Mapping
   * over the types and then indexing gives one member for each kind, so the fields are held
   * against those of the line's own `type`.
   */
  [Type in EventType]: { type: Type; seq: number; at: number } & Partial<EventFields[Type]>;
}[EventType];

// biome-ignore format: an event a line
const OLDER_CHAT = [
  {"type":"ProjectAdded","projectId":"p-old","name":"Old","root":"/home/ada/old","seq":96,"at":96000},
  {"type":"ThreadCreated","threadId":"t-old","projectId":"p-old","title":"Old chat","harness":"claude","seq":97,"at":97000},
  {"type":"TurnStarted","threadId":"t-old","turnId":"u1","seq":98,"at":98000},
  {"type":"TurnBaseRecorded","threadId":"t-old","turnId":"u1","commit":"1111111111111111111111111111111111111111","seq":99,"at":99000},
  {"type":"NextStepsProposed","threadId":"t-old","turnId":"u1","summary":"","steps":["Place U1"],"mode":"review","blockers":[],"seq":100,"at":100000},
  {"type":"PcbEdited","projectId":"p-old","threadId":"t-old","turnId":"u1","inDraft":false,"ops":[{"op":"place","target":"place U1"}],"readback":false,"drc":null,"summary":[],"kicad":null,"seq":101,"at":101000},
  {"type":"GateNotice","threadId":"t-old","kind":"outside","text":"Design files changed outside pending changes:","files":["amp.kicad_pcb"],"seq":102,"at":102000},
  {"type":"DesignRestored","projectId":"p-old","to":"1111111111111111111111111111111111111111","before":"2222222222222222222222222222222222222222","after":null,"files":[],"threadId":null,"seq":103,"at":103000},
  {"type":"CheckpointCreated","projectId":"p-old","checkpointId":"k1","name":"First","commit":"1111111111111111111111111111111111111111","seq":104,"at":104000},
  {"type":"CommentAdded","projectId":"p-old","commentId":"n1","anchor":{"ref":"U1"},"text":"Here","author":{"kind":"person"},"seq":105,"at":105000},
  {"type":"PanelBuilt","projectId":"p-old","threadId":"t-old","buildId":"B1","ok":false,"boards":2,"errors":1,"warnings":0,"seq":106,"at":106000},
  {"type":"FabOutputsWritten","projectId":"p-old","threadId":"t-old","target":"board","folder":"fab","files":["bom.csv"],"preview":false,"seq":107,"at":107000},
  {"type":"DesignObserved","projectId":"p-old","tree":"3333333333333333333333333333333333333333","seq":108,"at":108000},
] satisfies readonly OlderEvent[];

/**
 * The older chat has `seq` 96 to 108 and fits between 95 and 109 in the other list, so the two
 * become one history in the order in which it is folded. The sort works on the new array from the
 * spread and leaves both lists as written. It is stable, so lines with an equal `seq`, as at 109
 * and 111, stay in the order in which they stand. The cast is needed because older lines lack
 * fields that `HubEvent` requires; the fold has to cope with their absence, and the stored state
 * says what it makes of it.
 */
export const EVENTS = ([...LOG, ...OLDER_CHAT] as HubEvent[]).sort((a, b) => a.seq - b.seq);
