import { describe, expect, test } from "vitest";
import { desktopLocationRoots, toRepoLayout } from "./location-roots.ts";
import { scrubMessage } from "./scrub-message.ts";
import { framesFromStack, parseFrames } from "./stack-frames.ts";

describe("a message", () => {
  test.each([
    // Quotes
    ["open 'Q3 plan.xlsx' failed", "open <file> failed"],
    ["no member “name” of it", "no member “name” of it"],
    [`bad "${"word ".repeat(9)}" here`, "bad <text> here"],
    ["in 'apps/desktop/main.ts'", "in 'apps/desktop/main.ts'"],
    ["in 'apps/merger/plan.txt'", "in <file>"],
    ["can't read 'x' in \"dear Jane, I", "can't read 'x' in <text>"],
    // Addresses
    ["GET https://me:pw@Control.orvanta.example:8/v1?t=1", "GET https://control.orvanta.example"],
    ["GET https://orvanta.example@evil.com/a", "GET <url>"],
    ["GET https://notorvanta.example/a", "GET <url>"],
    ["at file:///home/jane/x/node_modules/ws/lib/a.js:3:4", "at node_modules/ws/lib/a.js:3:4"],
    ["mail jane.doe+x@acme.co.uk now", "mail <email> now"],
    ["10.0.0.5:443, [fe80::1%en0]:80, ::1 at 12:30:45", "<ip>, <ip>, <ip> at 12:30:45"],
    ["nas.local, box.corp:22, index.ts, a.COM", "<host>, <host>, index.ts, a.COM"],
    ["to relay.orvanta.example:443", "to relay.orvanta.example:443"],
    ["No 10.0.0.5. No acme.com. No cv.pdf.", "No <ip>. No <host>. No <file>."],
    // Paths
    ["read /Users/jane/apps/merger/plan.txt failed", "read <path> failed"],
    ["read /home/jane/shop/apps/desktop/src/a.ts failed", "read <path> failed"],
    ["read /Users/jane/My Tax Papers/2025 return.pdf failed", "read <path> failed"],
    ["read /Users/jane/Divorce papers and so on, twice", "read <path>, twice"],
    ["read /tmp/a/ and ~/b c", "read <path> and <path>"],
    [String.raw`C:\Users\Jane Doe\a.txt or \\nas\share\b.txt`, "<path> or <path>"],
    ["lost report-final.DOCX today", "lost <file> today"],
    ["open '/media/jane/Divorce' and /run/user/1000/doc", "open '<path>' and <path>"],
    ["open /data/jürgen/tax/return.pdf or 離婚.pdf", "open <file> or <file>"],
    ["open /Users/jane/Jane's divorce/plan.txt", "open <path>'s <file>"],
    // Secrets and numbers
    ['{"password":"my dog Rex","chatToken": "abc"}', '{"password":<secret>,"chatToken": <secret>}'],
    ["client_secret=abc, DB_PASSWORD='a b'", "client_secret=<secret>, DB_PASSWORD=<secret>"],
    ["Authorization: Basic amFuZTpyZXg=", "Authorization: <secret>"],
    ["no digit in zYxWvUtSrQpOnMlKjIhGfEdCbA-zYxWvUtSrQpOnM_k", "no digit in <secret>"],
    ["Authorization: Bearer abc.def", "Authorization: Bearer <secret>"],
    ["got eyJhbGc.eyJzdWI.sig back", "got <secret> back"],
    ["key sk-abcdefgh refused", "key <secret> refused"],
    ["password = hunter2&API_KEY:x=y", "password = <secret>&API_KEY:<secret>"],
    ["id 25ffd3c1-2e9f-472d-9bd3-9f502c8cb6ab", "id <secret>"],
    ["in createDesktopAnalyticsQueue", "in createDesktopAnalyticsQueue"],
    ["call +1 (555) 010-9999 or 123 456", "call <number> or 123 456"],
    // Form
    ["a\tb\n c sk\u200b-abcdefgh", "a b c <secret>"],
    [`${" ".repeat(1190)}key sk-abcdefgh`, "key"],
    ["x".repeat(1201), ""],
    ["😀".repeat(400), "😀".repeat(300)],
  ])("%#: leaves without what is the user's", (raw, scrubbed) => {
    expect(scrubMessage(raw)).toBe(scrubbed);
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
    const started = process.cpuUsage();
    for (const unit of units) scrubMessage(unit.repeat(Math.floor(1200 / unit.length)));
    expect(process.cpuUsage(started).user).toBeLessThan(250_000);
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
