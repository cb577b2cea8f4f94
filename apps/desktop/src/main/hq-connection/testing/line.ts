import { once } from "node:events";
import { type AddressInfo, connect, createServer, type Socket } from "node:net";

export type Line = Awaited<ReturnType<typeof startLine>>;

/** The way to a port of this computer, which fails as networks do. */
export async function startLine(to: number) {
  const wires = new Set<Socket>();
  const server = createServer((near) => {
    const far = connect(to, "127.0.0.1");
    near.pipe(far).pipe(near);
    for (const wire of [near, far]) {
      wires.add(wire);
      wire.on("error", () => {});
      wire.on("close", () => {
        wires.delete(wire);
        if (!wire.isPaused()) [near, far].forEach((one) => void one.destroy());
      });
    }
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  return {
    port: (server.address() as AddressInfo).port,
    /**
     * Connections stay open and hear nothing more. New ones get through, as after a change of
     * network.
     */
    fallSilent() {
      for (const wire of wires) wire.unpipe().pause();
    },
    /** What is sent stays on its way, until the answer is called. */
    hold() {
      const held = [...wires];
      for (const wire of held) wire.pause();
      return () => {
        for (const wire of held) wire.resume();
      };
    },
    close() {
      server.close();
      for (const wire of wires) wire.destroy();
    },
  };
}
