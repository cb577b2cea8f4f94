import { once } from "node:events";
import { readFileSync } from "node:fs";
import { connect, type Socket } from "node:net";
import { homedir, hostname } from "node:os";
import { join } from "node:path";

/** The X protocol as far as the layer speaks it: requests, their replies, and events. */
export interface XConnection {
  root: number;
  screen: { width: number; height: number };
  /** Sends a request: its code, the byte of its header, and the 32-bit words that follow. */
  send(code: number, detail: number, ...words: (number | Buffer)[]): void;
  ask(code: number, detail: number, ...words: (number | Buffer)[]): Promise<Buffer>;
  onEvent(listener: (event: Buffer) => void): void;
  /** Once the display has gone. */
  readonly ended: Promise<unknown>;
}

const REPLY = 1;
const ERROR = 0;
const HEADER_SIZE = 32;

export async function connectToDisplay(display: string): Promise<XConnection> {
  const socket = await openSocket(display);
  const read = createReader(socket);
  socket.write(greeting(display));
  const [status, , , , , , lowLength = 0, highLength = 0] = await read(8);
  const setup = await read((lowLength + highLength * 256) * 4);
  if (status !== 1) throw new Error(`The display ${display} refuses the connection`);
  const { root, screen } = firstScreen(setup);

  const replies = new Map<number, (reply: Buffer) => void>();
  const listeners: ((event: Buffer) => void)[] = [];
  let sequence = 0;

  const send = (code: number, detail: number, ...words: (number | Buffer)[]) => {
    sequence = (sequence + 1) & 0xffff;
    const body = Buffer.concat(
      words.map((word) => (typeof word === "number" ? word32(word) : word)),
    );
    const header = Buffer.from([code, detail, 0, 0]);
    header.writeUInt16LE(1 + body.length / 4, 2);
    socket.write(Buffer.concat([header, body]));
  };

  const listen = async () => {
    for (;;) {
      const head = await read(HEADER_SIZE);
      const type = head.readUInt8(0) & 0x7f;
      if (type !== REPLY && type !== ERROR) {
        for (const listener of listeners) listener(head);
        continue;
      }
      // An error answers with its empty head: the window that was asked about has gone.
      const rest = type === REPLY ? await read(head.readUInt32LE(4) * 4) : Buffer.alloc(0);
      const number = head.readUInt16LE(2);
      replies.get(number)?.(Buffer.concat([head, rest]));
      replies.delete(number);
    }
  };
  // The connection ends with the display, and the browser with it.
  listen().catch(() => {});

  return {
    root,
    screen,
    send,
    ask: (...request) => {
      send(...request);
      return new Promise((resolve) => replies.set(sequence, resolve));
    },
    onEvent: (listener) => listeners.push(listener),
    ended: new Promise((resolve) => socket.once("close", resolve)),
  };
}

function word32(value: number) {
  const word = Buffer.alloc(4);
  word.writeUInt32LE(value >>> 0);
  return word;
}

export const padded = (data: Buffer) =>
  Buffer.concat([data, Buffer.alloc((4 - (data.length % 4)) % 4)]);

async function openSocket(display: string) {
  const [, host = "", number = ""] = /^(.*):(\d+)(?:\.\d+)?$/.exec(display) ?? [];
  const local = host === "" || host === "unix";
  const socket = local
    ? connect(`/tmp/.X11-unix/X${number}`)
    : connect(6000 + Number(number), host);
  await once(socket, "connect").catch((error: Error) => {
    throw new Error(`The display ${display} can't be reached: ${error.message}`);
  });
  socket.on("error", () => {});
  socket.unref();
  return socket;
}

function createReader(socket: Socket) {
  const chunks: Buffer[] = [];
  let wake = () => {};
  socket.on("data", (chunk: Buffer) => {
    chunks.push(chunk);
    wake();
  });
  return async (length: number): Promise<Buffer> => {
    while (chunks.reduce((sum, chunk) => sum + chunk.length, 0) < length) {
      await new Promise<void>((resolve) => {
        wake = resolve;
      });
    }
    const data = Buffer.concat(chunks.splice(0));
    chunks.push(data.subarray(length));
    return data.subarray(0, length);
  };
}

function greeting(display: string) {
  const { name, key } = findCookie(display);
  const head = Buffer.alloc(12);
  head.write("l");
  head.writeUInt16LE(11, 2);
  head.writeUInt16LE(name.length, 6);
  head.writeUInt16LE(key.length, 8);
  return Buffer.concat([head, padded(name), padded(key)]);
}

/** The key that a desktop session leaves for its programs; a display without one needs none. */
function findCookie(display: string) {
  const none: Record<"name" | "key", Buffer> = { name: Buffer.alloc(0), key: Buffer.alloc(0) };
  const number = /:(\d+)/.exec(display)?.[1];
  let file: Buffer;
  try {
    file = readFileSync(process.env.XAUTHORITY || join(homedir(), ".Xauthority"));
  } catch {
    return none;
  }
  let other: typeof none | undefined;
  let at = 0;
  const field = () => {
    const length = file.readUInt16BE(at);
    at += 2 + length;
    return file.subarray(at - length, at);
  };
  while (at < file.length) {
    at += 2;
    const [computer, displayNumber] = [`${field()}`, `${field()}`];
    const [name, key] = [field(), field()];
    if (`${name}` !== "MIT-MAGIC-COOKIE-1" || !["", number].includes(displayNumber)) continue;
    // Computers that share a home leave their keys in one file, and so does one that was renamed.
    if (["", hostname()].includes(computer)) return { name, key };
    other ??= { name, key };
  }
  return other ?? none;
}

function firstScreen(setup: Buffer) {
  const vendorLength = setup.readUInt16LE(16);
  const formats = setup.readUInt8(21);
  const at = 32 + Math.ceil(vendorLength / 4) * 4 + formats * 8;
  return {
    root: setup.readUInt32LE(at),
    screen: { width: setup.readUInt16LE(at + 20), height: setup.readUInt16LE(at + 22) },
  };
}
