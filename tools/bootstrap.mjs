// For a machine that may have nothing but Node and npm: sees to a Node that is new enough and to the
// packages, then starts the tool of this repository that is named, if any.
import { createHash } from "node:crypto";
import { existsSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { delimiter, dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { installNode } from "./lib/install-node.mjs";
import { ownerTrouble } from "./lib/owner.mjs";
import { directHere, installPackages, run } from "./lib/run.mjs";

const OLDEST_NODE = 24;
const onWindows = process.platform === "win32";
const root = join(dirname(fileURLToPath(import.meta.url)), "..");
const trouble = ownerTrouble(root);
if (trouble) giveUp(new Error(trouble));
const stamp = join(root, "node_modules", ".installed-for");
// One among the packages came with an older checkout, and is about to be replaced with them.
const isLasting = !process.execPath.startsWith(join(root, "node_modules"));
const isNewEnough = Number.parseInt(process.versions.node, 10) >= OLDEST_NODE;
const node = isNewEnough && isLasting ? process.execPath : await installNode().catch(giveUp);
// What the tools start, they start with the same Node.
process.env.PATH = [dirname(node), process.env.PATH].join(delimiter);
Object.assign(process.env, directHere(process.env));
// Each tool knows its own. By the shell's a page could be built in its slow form for development.
delete process.env.NODE_ENV;

const packages = createHash("sha256")
  .update(readFileSync(join(root, "package-lock.json")))
  .digest("hex");
// npm leaves out what says that it doesn't fit the Node that npm runs on.
const wanted = `Node ${OLDEST_NODE}, ${packages}`;
const installed = existsSync(stamp) && readFileSync(stamp, "utf8");
if (installed !== wanted) {
  if (installed && (await isOrvantaOpen())) {
    console.error(
      "orvanta runs, on packages that have to be replaced.\n" +
        "First end it with Ctrl+C where it was started. Its HQ runs on.",
    );
    process.exit(1);
  }
  console.log("Installing the packages (a minute or two)…");
  const [code] = await Promise.all([installPackages(root), installForFlows()]);
  if (code !== 0) {
    if (onWindows) console.error("If orvanta is running, quit it first: Windows holds its files.");
    process.exit(code);
  }
  // For commands typed by hand: npm and npx look for programs there first.
  if (!onWindows) symlinkSync(node, join(root, "node_modules", ".bin", "node"));
  writeFileSync(stamp, wanted);
}

const [tool, ...rest] = process.argv.slice(2);
process.exit(tool ? await run(node, [join(root, tool), ...rest], { cwd: root }) : 0);

/** What the tests need of the system comes meanwhile. Where it can't, they say so themselves. */
async function installForFlows() {
  if (process.argv[2] !== "tools/test/test.ts") return;
  await run(node, [join(root, "tools/system/packages.ts")], { stdio: "ignore" });
}

async function isOrvantaOpen() {
  const ask = join(root, "tools/start/is-checkout-held.ts");
  return (await run(node, [ask], { cwd: root, stdio: "ignore" })) === 0;
}

function giveUp(error) {
  console.error(error.message);
  process.exit(1);
}
