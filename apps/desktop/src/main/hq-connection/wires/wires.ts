import { subscribe } from "node:diagnostics_channel";
import type { Socket } from "node:net";
import { networkInterfaces } from "node:os";

/**
 * After a change of network a connection stays open, says nothing and holds up its requests for
 * minutes. So all that lead to an HQ are known here, and end together once one proves dead.
 */
interface Wire {
  readonly hostname: string;
  /** Whether something large may still be going out: until then no answer can be expected. */
  readonly isSending: () => boolean;
}

/**
 * After this silence the system itself asks the other side for a sign, and ends the connection ten
 * seconds later. The HQ's events need that: nothing is ever sent on their connection.
 */
const QUIET_MS = 10_000;

const wires = new Map<Socket, Wire>();
let bytesOfClosed = 0;

export function addWire(socket: Socket, wire: Wire): void {
  wires.set(socket, wire);
  socket.setKeepAlive(true, QUIET_MS);
  socket.once("close", () => {
    wires.delete(socket);
    bytesOfClosed += socket.bytesRead;
  });
}

const bytesHeard = (): number =>
  [...wires.keys()].reduce((sum, { bytesRead }) => sum + bytesRead, bytesOfClosed);

const hqHosts = new Set<string>();

/** From now on the connections that `fetch` opens to this address count as an HQ's. */
export function watchFetchesTo(address: string): void {
  const host = URL.parse(address)?.host;
  if (host) hqHosts.add(host);
}

interface FetchConnected {
  readonly connectParams: { readonly host: string; readonly hostname: string };
  readonly socket: Socket;
}

subscribe("undici:client:connected", (message) => {
  const { connectParams, socket } = message as FetchConnected;
  const { host, hostname } = connectParams;
  if (hqHosts.has(host)) addWire(socket, { hostname, isSending: () => false });
});

/** Notices what HQs send from now on, on any connection. */
export function listenToHqs() {
  const before = new Map([...wires.keys()].map((socket) => [socket, socket.bytesRead]));
  const heardBefore = bytesHeard();
  const haveSpoken = () => bytesHeard() > heardBefore;
  return {
    haveSpoken,

    /** An HQ that is only slow has spoken on some connection, or is still receiving a large message. */
    isThere: () => haveSpoken() || [...wires.values()].some(({ isSending }) => isSending()),

    /**
     * To call when an answer never came. Unless one of the connections of that time has spoken
     * since, all of them are dead.
     */
    endIfSilent(): void {
      for (const [socket, bytesRead] of before) {
        if (socket.bytesRead > bytesRead || wires.get(socket)?.isSending()) return;
      }
      for (const socket of before.keys()) end(socket);
    },
  };
}

/** For the end of a sleep, which only connections within this computer are sure to outlive. */
export const endWiresElsewhere = (): void => wiresElsewhere().forEach(end);

/** For a change of network: a connection from an address that this computer no longer has is dead. */
export function endWiresOfLostAddresses(): void {
  const elsewhere = wiresElsewhere();
  if (elsewhere.length === 0) return;
  const addresses = new Set(
    Object.values(networkInterfaces()).flatMap((each = []) => each.map(({ address }) => address)),
  );
  for (const socket of elsewhere) {
    const [address] = socket.localAddress?.split("%") ?? [];
    if (address && !addresses.has(address)) end(socket);
  }
}

const wiresElsewhere = (): Socket[] =>
  [...wires].flatMap(([socket, { hostname }]) => (isHere(hostname) ? [] : socket));

const isHere = (hostname: string): boolean => ["127.0.0.1", "localhost"].includes(hostname);

function end(socket: Socket): void {
  socket.destroy(new Error("The network has changed"));
}
