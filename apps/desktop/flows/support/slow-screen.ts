import {
  connectToDisplay,
  padded,
} from "../../../../packages/chromium-shell/src/x11/connection.ts";

const FRAMES_PER_SECOND = 20;

const QUERY_EXTENSION = 98;
const RANDR = { getResources: 8, createMode: 16, addMode: 18, setMode: 21 };

/**
 * Pages draw as often as their screen does, and without a graphics card each frame costs. So the flows'
 * screen gets a third of the usual rate; the benchmarks keep that.
 */
export default async function setUp(): Promise<void> {
  const { ask, send, root, screen } = await connectToDisplay(process.env.DISPLAY ?? "");
  const { width, height } = screen;
  const name = Buffer.from("RANDR");
  const extension = (await ask(QUERY_EXTENSION, 0, name.length, padded(name))).readUInt8(9);

  const resources = await ask(extension, RANDR.getResources, root);
  const configured = resources.readUInt32LE(12);
  const [controller, output] = [resources.readUInt32LE(32), resources.readUInt32LE(36)];
  const size = width | (height << 16);
  const pixelsPerSecond = width * height * FRAMES_PER_SECOND;
  // Nobody sees the borders that a real screen has beside and below its picture.
  const timing = [size, pixelsPerSecond, 0, width, 0, height | (name.length << 16)];
  const created = await ask(extension, RANDR.createMode, root, 0, ...timing, 0, padded(name));
  const mode = created.readUInt32LE(8);
  send(extension, RANDR.addMode, output, mode);
  await ask(extension, RANDR.setMode, controller, 0, configured, 0, mode, 1, output);
}
