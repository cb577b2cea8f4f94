import type { WebSocket } from "ws";
import { quietInterval, quietTimeout } from "../../lib/timers.ts";
import { addWire, listenToHqs } from "../wires/wires.ts";

const PING_INTERVAL_MS = 5000;
/** What goes out between two pings on a very slow line, at 10 kB a second. */
const BYTES_PER_PING = 50_000;

/**
 * A socket whose network has changed under it stays open and says nothing. Ended here, it closes
 * like any other that was lost.
 */
export function endWhenSilent(socket: WebSocket): void {
  socket.once("upgrade", ({ socket: wire }) => {
    let heard = -1;
    let silentPings = 0;
    let arrived = 0;
    let sinceHeard = listenToHqs();
    // A ping waits behind the pictures that were sent before it. The system has taken them long
    // before they are all sent, so only the ping's answer tells that they have arrived.
    const pingsToWait = () => (wire.bytesWritten - arrived) / BYTES_PER_PING;
    socket.on("pong", (sentBefore) => {
      arrived = Math.max(arrived, Number(sentBefore) || 0);
    });
    addWire(wire, {
      hostname: new URL(socket.url).hostname,
      isSending: () => pingsToWait() >= 1 && silentPings <= pingsToWait(),
    });

    const stop = quietInterval(() => {
      // Any byte is a sign of life: the pong may stand behind a large frame.
      silentPings = wire.bytesRead === heard ? silentPings + 1 : 0;
      heard = wire.bytesRead;
      if (silentPings === 0) sinceHeard = listenToHqs();
      // An HQ that spoke elsewhere would have answered here too. A slow one gets as long again.
      if (silentPings > pingsToWait() + (sinceHeard.haveSpoken() ? 0 : 1)) {
        socket.terminate();
        // The others may have spoken until the moment in which the network went.
        const others = listenToHqs();
        quietTimeout(() => others.endIfSilent(), PING_INTERVAL_MS);
      } else {
        socket.ping(String(wire.bytesWritten));
      }
    }, PING_INTERVAL_MS);
    socket.once("close", stop);
  });
}
