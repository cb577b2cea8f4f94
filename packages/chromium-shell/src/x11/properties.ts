/*
 * Asks the X server once for the numbers of a fixed list of names, then reads and writes window
 * properties by those numbers. Opening waits for every answer, so `atoms` is complete before a
 * caller gets it. Reads wait for the server's reply, while writes are sent without waiting for
 * one.
 */
import { padded, type XConnection } from "./connection.ts";

const NAMES = [
  "_MOTIF_WM_HINTS",
  "_NET_CLIENT_LIST",
  "_NET_SUPPORTING_WM_CHECK",
  "_NET_WM_DESKTOP",
  "_NET_WM_NAME",
  "_NET_WM_STATE",
  "_NET_WM_STATE_ABOVE",
  "_NET_WM_STATE_HIDDEN",
  "_NET_WM_STATE_MAXIMIZED_HORZ",
  "_NET_WM_STATE_MAXIMIZED_VERT",
  "_NET_WM_STATE_SKIP_TASKBAR",
  "_NET_WM_STATE_STICKY",
  "_NET_WM_USER_TIME",
  "_NET_WORKAREA",
  "ATOM",
  "CARDINAL",
  "UTF8_STRING",
  "WM_CHANGE_STATE",
  "WM_CLASS",
  "WM_NORMAL_HINTS",
  "WM_SIZE_HINTS",
] as const;

const INTERN_ATOM = 16;
const CHANGE_PROPERTY = 18;
const GET_PROPERTY = 20;

export type Atoms = Record<(typeof NAMES)[number], number>;
export type Properties = Awaited<ReturnType<typeof openProperties>>;

/** The properties that windows carry for their manager, with the numbers of their names. */
export async function openProperties(x: XConnection) {
  const entries = NAMES.map(async (name) => {
    const length = Buffer.alloc(4);
    length.writeUInt16LE(name.length);
    const reply = await x.ask(INTERN_ATOM, 0, length, padded(Buffer.from(name)));
    return [name, reply.readUInt32LE(8)];
  });
  const atoms: Atoms = Object.fromEntries(await Promise.all(entries));

  const read = async (window: number, property: number) => {
    // The type 0 takes a value of whichever type. The last number counts units of four bytes, so a
    // value is cut off after 256 KiB.
    const reply = await x.ask(GET_PROPERTY, 0, window, property, 0, 0, 0x10000);
    // A property that isn't there comes back with zero items, so it reads as empty text or an
    // empty list.
    const bytesPerItem = reply.readUInt8(1) / 8;
    // What follows the last item only fills the reply up.
    return reply.subarray(32, 32 + reply.readUInt32LE(16) * bytesPerItem);
  };

  return {
    atoms,
    readText: async (window: number, property: number) => (await read(window, property)).toString(),
    readNumbers: async (window: number, property: number) => words(await read(window, property)),
    writeText(window: number, property: number, text: string) {
      const data = Buffer.from(text);
      const type = atoms.UTF8_STRING;
      x.send(CHANGE_PROPERTY, 0, window, property, type, 8, data.length, padded(data));
    },
    writeNumbers(window: number, property: number, type: number, numbers: number[]) {
      // Mode 0 replaces the whole value, so an empty list leaves the property there without items.
      x.send(CHANGE_PROPERTY, 0, window, property, type, 32, numbers.length, ...numbers);
    },
  };
}

/**
 * Up to three bytes left at the end are dropped: ten bytes give two numbers.
 */
export const words = (data: Buffer) =>
  Array.from({ length: Math.floor(data.length / 4) }, (_, index) => data.readUInt32LE(index * 4));
