import { drawPage } from "../../browser/picture.ts";
import type { ToolCall } from "../steps.ts";
import type { Scenario } from "./scenario.ts";

const SOURCE = Array.from({ length: 240 }, (_, at) => {
  const line = at + 1;
  if (line % 8 === 1) return `export function step${line}(input: number): number {`;
  if (line % 8 === 7) return "}";
  if (line % 8 === 0) return "";
  return `  const value${line} = input * ${line}; // keeps the order of the parts`;
});

const numbered = (lines: readonly string[]): string =>
  lines.map((line, at) => `${String(at + 1).padStart(5)}\t${line}`).join("\n");

const READ: ToolCall = {
  name: "read",
  input: { path: "src/steps.ts" },
  result: `<path>src/steps.ts</path>\n<type>file</type>\n<content>\n${numbered(SOURCE)}\n</content>`,
};

const LIST: ToolCall = {
  name: "ls",
  input: { path: "src" },
  result:
    "<path>src</path>\n<type>directory</type>\n<entries>\ncomponents/\nlib/\nREADME.md\nindex.ts\nsteps.ts\n</entries>\n(5 entries)",
};

const SEARCH: ToolCall = {
  name: "grep",
  input: { pattern: "formatDate", path: "src" },
  result:
    "src/index.ts:12:import { formatDate } from './lib/date.ts';\nsrc/index.ts:40:  formatDate(now)",
};

const EDIT: ToolCall = {
  name: "edit",
  input: {
    path: "src/lib/date.ts",
    oldText: "return date.toString();",
    newText: "return date.toISOString().slice(0, 10);",
  },
  result: "Successfully replaced text in src/lib/date.ts.",
  details: {
    diff: [
      "  1 export function formatDate(date: Date): string {",
      "- 2   return date.toString();",
      "+ 2   // Sorts well and means the same everywhere.",
      "+ 3   return date.toISOString().slice(0, 10);",
      "  4 }",
      "  ...",
      " 20 export const today = () => formatDate(new Date());",
    ].join("\n"),
  },
};

const TEST: ToolCall = {
  name: "bash",
  input: { command: "npm test -- src/lib/date.test.ts", timeout: 120 },
  result: "✓ formats a date (3 ms)\n✓ formats today (1 ms)\n\nTests  2 passed (2)\nTime   0.41 s",
  seconds: 2,
};

const DRAWING = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 120 80">
  <rect width="120" height="80" rx="8" fill="#1d2433"/>
  <circle cx="42" cy="40" r="18" fill="#f4b942"/>
  <path d="M66 56 L84 28 L102 56 Z" fill="#5aa9e6"/>
</svg>
`;

const TODOS = ["Read the old code", "Change the format", "Run the tests"];

const todos = (done: number): ToolCall => ({
  name: "todowrite",
  input: {
    todos: TODOS.map((content, at) => ({
      id: String(at + 1),
      content,
      status: at < done ? "completed" : at === done ? "in_progress" : "pending",
    })),
  },
  result: "The list is saved.",
});

export const tools: readonly Scenario[] = [
  {
    command: "/tools",
    about: "reading, searching, an edit with its changes, and a command",
    steps: [
      { say: "Let me look at the code first.\n\n" },
      { event: { type: "tool_use_delta", partial_json: '{"pattern":"format' } },
      { tool: SEARCH },
      { tool: READ },
      { tool: EDIT },
      { tool: TEST },
      { say: "The date now reads like 2026-03-01, and both tests pass." },
    ],
  },
  {
    command: "/files",
    about: "a folder, a long source file, and written files: Markdown, JSON and a drawing",
    steps: [
      { tool: LIST },
      { tool: READ },
      {
        tool: {
          name: "write",
          input: { path: "NOTES.md", content: "# Notes\n\n- **Dates** are ISO dates now.\n" },
          result: "Successfully wrote 41 bytes to NOTES.md.",
        },
      },
      {
        tool: {
          name: "write",
          input: { path: "settings.json", content: '{"theme":"dark","sizes":[12,14]}' },
          result: "Successfully wrote 32 bytes to settings.json.",
        },
      },
      {
        tool: {
          name: "write",
          input: { path: "logo.svg", content: DRAWING },
          result: `Successfully wrote ${DRAWING.length} bytes to logo.svg.`,
        },
      },
      {
        tool: {
          name: "write",
          input: {
            path: "bad.svg",
            content: DRAWING.replace("<rect", "<script>alert(1)</script><rect"),
          },
          result: "Successfully wrote the file.",
        },
      },
      {
        say: "All four files are written. The last drawing contains a script, so it is shown as text.",
      },
    ],
  },
  {
    command: "/image",
    about: "a tool result with a picture",
    // Drawn when it is asked for: it would hold up every start.
    steps: () => [
      {
        tool: {
          name: "browser_screenshot",
          input: {},
          result: "A picture of the page.",
          images: [
            {
              mediaType: "image/jpeg",
              data: drawPage({ tick: 12, pointer: { x: 300, y: 180 }, typedLength: 20 }),
            },
          ],
        },
      },
      { say: "This is what the page looks like." },
    ],
  },
  {
    command: "/todo",
    about: "a to-do list that gets done",
    steps: [
      { tool: todos(0) },
      { tool: { ...READ, seconds: 1 } },
      { tool: todos(1) },
      { tool: { ...EDIT, seconds: 1 } },
      { tool: todos(2) },
      { tool: TEST },
      { tool: todos(3) },
      { say: "Everything on the list is done." },
    ],
  },
  {
    command: "/step",
    takes: "<seconds>",
    about: "a step that runs long, to try “Stop step” and steering",
    steps: (seconds = 120) => [
      { say: "This takes a while.\n\n" },
      {
        tool: {
          name: "bash",
          input: { command: "./scripts/build.sh --everything" },
          result: "Built 214 files.",
          seconds,
        },
      },
      { say: "The step is over, and the reply goes on." },
    ],
  },
  {
    command: "/failing-tool",
    about: "a tool call that fails, and a connector's tool",
    steps: [
      {
        tool: {
          name: "bash",
          input: { command: "cat /etc/missing" },
          result: "cat: /etc/missing: No such file or directory\nexit code 1",
          isError: true,
        },
      },
      {
        tool: {
          name: "github__create_issue",
          input: { title: "The date is wrong", labels: ["bug"], repository: { owner: "me" } },
          result: '{"number": 17}',
        },
      },
      {
        event: {
          type: "mcp_server_error",
          server: "calendar",
          error: "the command was not found",
        },
      },
      { say: "The file isn't there, so I filed an issue." },
    ],
  },
  {
    command: "/messages",
    about: "messages to other agents, and a card to connect an account",
    steps: [
      {
        tool: {
          name: "send_message",
          input: { to: "agent:Ada", message: "Could you check the figures for March?" },
          result: JSON.stringify({
            status: "delivered",
            deliveredTo: { agent: "Ada", chat: "Figures" },
          }),
        },
      },
      {
        tool: {
          name: "send_message",
          input: { to: "agent:Linus", message: "The build is green again." },
          result: JSON.stringify({ status: "queued" }),
        },
      },
      { say: "Both know about it. For the calendar I need an account.\n\n" },
      {
        tool: {
          name: "connect_account",
          input: { capabilityId: "calendar" },
          result: "The user was asked to connect an account.",
        },
      },
    ],
  },
];
