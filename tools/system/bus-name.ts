import { connect } from "node:net";

/** Owns a name on a session bus, as a program of the desktop would; the answer gives it back. */
export async function ownBusName(address: string, name: string): Promise<() => void> {
  const path = /path=([^,;]+)/.exec(address)?.[1];
  if (!path) throw new Error(`The bus has no socket: ${address}`);
  const socket = connect(path);
  const user = Buffer.from(`${process.getuid?.()}`).toString("hex");
  socket.write(`\0AUTH EXTERNAL ${user}\r\nBEGIN\r\n`);
  socket.write(call(1, "Hello"));
  socket.write(call(2, "RequestName", "su", Buffer.concat([padded(text(name), 4), number(0)])));
  for await (const answer of socket.iterator({ destroyOnReturn: false })) {
    // Only a new owner is told the name.
    if (answer.includes(name)) return () => socket.destroy();
  }
  throw new Error(`The bus didn't give the name ${name}.`);
}

/** A call of the bus itself, in its own format. */
function call(serial: number, member: string, signature = "", body = Buffer.alloc(0)): Buffer {
  const fields = [
    field(1, "o", text("/org/freedesktop/DBus")),
    field(3, "s", text(member)),
    field(6, "s", text("org.freedesktop.DBus")),
    ...(signature ? [field(8, "g", Buffer.from(`\x02${signature}\0`))] : []),
  ].reduce((all, next) => Buffer.concat([padded(all, 8), next]));
  const start = Buffer.concat([Buffer.from("l\x01\0\x01"), number(body.length), number(serial)]);
  return Buffer.concat([padded(Buffer.concat([start, number(fields.length), fields]), 8), body]);
}

const field = (code: number, type: string, value: Buffer) =>
  Buffer.concat([Buffer.from([code, 1]), Buffer.from(`${type}\0`), value]);

const text = (value: string) => Buffer.concat([number(value.length), Buffer.from(`${value}\0`)]);

function number(value: number): Buffer {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32LE(value);
  return bytes;
}

const padded = (bytes: Buffer, size: number) =>
  Buffer.concat([bytes, Buffer.alloc((size - (bytes.length % size)) % size)]);
