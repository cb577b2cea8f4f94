import type { WebSocket } from "ws";
import { quietInterval } from "../../lib/timers.ts";

const PING_INTERVAL_MS = 10_000;
/** A ping waits behind the images that are still going out, on a slow line for minutes. */
const MAX_SILENT_PINGS_WHILE_SENDING = 30;

/**
 * A socket whose network has changed under it stays open and says nothing. Ended here, it closes
 * like any other that was lost.
 */
export function endWhenSilent(socket: WebSocket): void {
  socket.once("upgrade", ({ socket: wire }) => {
    let heard = -1;
    let silentPings = 0;
    const stop = quietInterval(() => {
      // Any byte is a sign of life: the pong may stand behind a large frame.
      silentPings = wire.bytesRead === heard ? silentPings + 1 : 0;
      heard = wire.bytesRead;
      const allowed = socket.bufferedAmount > 0 ? MAX_SILENT_PINGS_WHILE_SENDING : 0;
      if (silentPings > allowed) socket.terminate();
      else socket.ping();
    }, PING_INTERVAL_MS);
    socket.once("close", stop);
  });
}
