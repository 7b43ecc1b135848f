import type { Method } from "@gavrovesk/protocol/access";
import type { ParamsOf, ResultOf } from "@gavrovesk/protocol/wire";
import type { WebSocket } from "ws";

export function askOver<M extends Method>(ws: WebSocket, method: M, params: ParamsOf<M>): Promise<ResultOf<M>>;
