import { homedir, hostname } from "node:os";
import { basename } from "node:path";
import { describe, expect, test } from "vitest";
import { desktopLocationRoots, toRepoLayout } from "./location-roots.ts";
import { scrubMessage } from "./scrub-message.ts";
import { framesFromStack, parseFrames } from "./stack-frames.ts";

describe("a message", () => {
  const names = ["jane", "janes-mac"];
  const scrub = (raw: string) => scrubMessage(raw, names);

  test.each([
    // Quotes
    ["open 'Q3 plan.xlsx' failed", "open <file> failed"],
    ["no member “name” of it", "no member <text> of it"],
    ["in 'apps/desktop/main.ts' or 'node:fs'", "in 'apps/desktop/main.ts' or 'node:fs'"],
    ["in 'apps/merger/plan.txt'", "in <file>"],
    ["can't read 'x' in \"dear Jane, I", "can't read <text> in <text>"],
    [String.raw`got {"a":"{\"b\":\"dear Ann\"}"} and \"c d\"`, "got {<text>:<text>} and <text>"],
    // Addresses
    ["GET https://me:pw@Control.orvanta.example:8/v1?t=1", "GET https://control.orvanta.example"],
    ["GET https://orvanta.example@evil.com/a", "GET <url>"],
    ["GET https://notorvanta.example/a", "GET <url>"],
    ["at file:///home/ann/x/node_modules/ws/lib/a.js:3:4", "at node_modules/ws/lib/a.js:3:4"],
    ["mail ann.doe+x@acme.co.uk now", "mail <email> now"],
    ["10.0.0.5:443, [fe80::1%en0]:80, ::1 at 12:30:45", "<ip>, <ip>, <ip> at 12:30:45"],
    ["nas.local, hq.familyname.ch, box:22 and index.ts", "<host>, <host>, box:22 and index.ts"],
    ["to relay.orvanta.example:443", "to relay.orvanta.example:443"],
    // Paths
    ["read /Users/ann/apps/merger/plan.txt failed", "read <path> failed"],
    ["read /home/ann/shop/apps/desktop/src/a.ts failed", "read <path> failed"],
    ["read /data/Tax (Ann), 'old'; Doe/a b.pdf failed", "read <path> failed"],
    ["read /Users/ann/Divorce 'papers' and so on", "read <path>"],
    ["read /tmp/a/ and ~/b c", "read <path> and <path>"],
    [String.raw`C:\Users\Ann Doe\a.txt or \\nas\share\b.txt`, "<path> or <path>"],
    ["lost report-final.DOCX or Diaries/ann today", "lost <file> or <path> today"],
    // Secrets and numbers
    ["Authorization: token abc123def", "Authorization: <secret>"],
    ["Authorization: Bearer abc.def", "Authorization: Bearer <secret>"],
    ["password = p&ssw0rd of mine", "password = <secret>"],
    ["in DB_PASSWORD='a b', c", "in DB_PASSWORD=<secret>"],
    ["run --token hunter2", "run --token <secret>"],
    ["GET with session_id=hunter2", "GET with session_id=<secret>"],
    ["the api key `hunter2` is wrong", "the api key <secret>"],
    ["no digit in zYxWvUtSrQpOnMlKjIhGfEdCbA-zYxWvUtSrQpOnM_k", "no digit in <secret>"],
    ["got eyJhbGc.eyJzdWI.c2ln or sk-abcdefgh back", "got <secret> or <secret> back"],
    ["id 25ffd3c1-2e9f-472d-9bd3-9f502c8cb6ab", "id <secret>"],
    ["in createDesktopAnalyticsQueue", "in createDesktopAnalyticsQueue"],
    ["call +1 (555) 010-9999 or 123 456", "call <number> or 123 456"],
    // Form
    ["a\tb\n c sk\u200b-abcdefgh", "a b c <secret>"],
    [`${" ".repeat(1190)}key sk-abcdefgh`, "key"],
    ["x".repeat(1201), ""],
    ["😀".repeat(400), "😀".repeat(300)],
  ])("%#: leaves without what is the user's", (raw, scrubbed) => {
    expect(scrub(raw)).toBe(scrubbed);
    expect(scrub(scrubbed)).toBe(scrubbed);
  });

  test.each([
    // The runtime
    [
      "ENOENT: no such file or directory, open '/home/jane/Ann's divorce/plan.txt'",
      "ENOENT: no such file or directory, open <file>",
    ],
    ["spawn /home/jane/old tools/ssh ENOENT", "spawn <path> ENOENT"],
    [
      "Cannot find package '@clerk/electron' imported from /home/jane/orvanta/main.js",
      "Cannot find package '@clerk/electron' imported from <path>",
    ],
    ["getaddrinfo ENOTFOUND familynas", "getaddrinfo ENOTFOUND <name>"],
    ["connect ECONNREFUSED 192.168.1.7:9300", "connect ECONNREFUSED <ip>"],
    [
      "Host: hq.familyname.ch. is not in the cert's altnames: DNS:*.familyname.ch",
      "Host: <host>. is not in the cert's altnames: DNS:*.<host>",
    ],
    ["Unexpected token 'd', \"dear Ann, m\"... is not valid JSON", "Unexpected token <secret>"],
    ["Unexpected token '<', \"<!DOCTYPE \"... is not valid JSON", "Unexpected token '<', <secret>"],
    [
      'Unexpected token \';\', "{"a":"hunter2";" is not valid JSON',
      "Unexpected token ';', <secret>",
    ],
    [
      "Cannot read properties of undefined (reading 'map')",
      "Cannot read properties of undefined (reading 'map')",
    ],
    [
      "Cannot set properties of null (setting 'Dear Ann')",
      "Cannot set properties of null (setting <text>)",
    ],
    ["deps.settings.get is not a function", "deps.settings.get is not a function"],
    ["fetch -u jane:hunter2 failed in index.js:1:23", "fetch -u <name> failed in index.js:1:23"],
    ["Command failed: mount -o pass=hunter2 //nas/jane", "Command failed: <secret>"],
    // The database
    ['near "dear": syntax error', "near <text>: syntax error"],
    ["no such table: jane_diary", "no such table: <name>"],
    // The account service's library
    ["The publishableKey is invalid. (key=pk_test_abc)", "The publishableKey <secret>"],
    ["Identifier jane.doe@acme.com not found", "Identifier <email> not found"],
    ["User Jane Doe is no member", "User <name> is no member"],
    // ssh
    [
      "ssh: connect to host nas port 22: timed out",
      "ssh: connect to host <name> port 22: timed out",
    ],
    ["jane@nas: Permission denied (publickey).", "<email> Permission denied (publickey)."],
    [
      "Warning: Identity file /home/jane/.ssh/my key not accessible: No such file.",
      "Warning: Identity file <path>",
    ],
  ])("%s", (raw, scrubbed) => {
    expect(scrub(raw)).toBe(scrubbed);
    expect(scrub(scrubbed)).toBe(scrubbed);
  });

  test("never names this computer or its user", () => {
    const [user, host] = [basename(homedir()), hostname()];
    expect(scrubMessage(`${user} on ${host}`)).toBe("<name> on <name>");
  });

  test("takes no time, however hostile it is", () => {
    const units = [
      "“",
      "a",
      'pwd="',
      "'a",
      "a.",
      "a-",
      "a@",
      "eyJ-",
      "/tmp/ ",
      "/tmp/a.b ",
      "\\\\",
      "1 ",
      "1:",
    ];
    const started = process.threadCpuUsage();
    for (const unit of units) scrubMessage(unit.repeat(Math.floor(1200 / unit.length)));
    expect(process.threadCpuUsage(started).user).toBeLessThan(250_000);
  });
});

describe("a stack", () => {
  const roots = desktopLocationRoots({
    appPath: "/home/jane/my app/",
    rendererOrigin: "orvanta://renderer",
  });
  const frames = (stack: string) => framesFromStack(toRepoLayout(stack, roots));
  const ours = "apps/desktop/out/main/index.js";

  test.each([
    [`async Hq.start [as go] (file:///home/jane/my%20app/${ours}:1:2)`, "Hq.start", ours, true],
    [`new Hq (/home/jane/my app/${ours}:1:2)`, "Hq", ours, true],
    ["orvanta://renderer/a.js:1:2", "<anonymous>", "apps/desktop/out/renderer/a.js", true],
    [String.raw`f (C:\x\node_modules\@s\p\i.js:1:2)`, "f", "node_modules/@s/p/i.js", false],
    ["f (/x/node_modules/p/jane@acme.js:1:2)", "f", "external", false],
    ["f (/x/node_modules/p/../../a.js:1:2)", "f", "external", false],
    ["f (/x/node_modules/p/sk-abc/a.js:1:2)", "f", "external", false],
    ["f (/home/jane/apps/merger/a.js:1:2)", "f", "external", false],
    ["f (/home/jane/my app/notes/a.js:1:2)", "f", "external", false],
    ["Map.a1b2c3d4e5f6a7b8c9d0 (node:fs:1:2)", "<anonymous>", "external", false],
  ])("at %s", (line, fn, module, in_app) => {
    expect(frames(`Error: x\n    at ${line}`)).toEqual([{ fn, module, line: 1, col: 2, in_app }]);
  });

  test("gives no frame for what has no sound position, and at most thirty", () => {
    const odd = ["eval (eval at f (/a.js:1:2), <anonymous>:1:2)", "f (native)", "/a.js:10000001:1"];
    expect(frames(odd.map((line) => `at ${line}`).join("\n"))).toEqual([]);
    expect(frames("at /a.js:1:2\n".repeat(40))).toHaveLength(30);
  });

  test("frames that come as data lose what doesn't belong to them", () => {
    const frame = { fn: "f", module: "/home/jane/a.js", line: 0, col: 0, in_app: false };
    const given = [
      { ...frame, note: "mine" },
      { ...frame, fn: "dear Jane" },
      { binary: "app", offset: 7, note: "mine" },
      { binary: "Mail", offset: 7 },
      null,
    ];
    expect(parseFrames(given, 30)).toEqual([
      { ...frame, module: "external" },
      { binary: "app", offset: 7 },
    ]);
  });
});
