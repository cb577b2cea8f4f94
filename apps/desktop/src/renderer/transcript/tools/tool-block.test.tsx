// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { ToolBlock, type ToolCall } from "./tool-block.tsx";

afterEach(cleanup);

/**
 * A successful read without text; each test changes only the fields it is about.
 */
const call = (changes: Partial<ToolCall>): ToolCall => ({
  toolCallId: "1",
  name: "read",
  input: { path: "src/a.ts" },
  result: "",
  isError: false,
  ...changes,
});

/**
 * The block's own line comes before its pictures and its body in the document, so its button is
 * the first even when those hold buttons too.
 */
const header = () => screen.getAllByRole("button")[0] as HTMLElement;
const isOpen = () => header().getAttribute("aria-expanded") === "true";

// No click is needed here: the error opens the block, and the body must then hold the drawing's
// source and no picture.
test("a drawing whose writing failed stays text, since its call opens by itself", () => {
  const content = '<svg xmlns="http://www.w3.org/2000/svg"/>';
  const input = { path: "a.svg", content };
  render(<ToolBlock {...call({ name: "write", input, result: "No access", isError: true })} />);
  expect(screen.getByText(content)).toBeTruthy();
  expect(screen.queryByRole("img", { name: "SVG preview" })).toBeNull();
});

// Each case has a title, the changes to the call and the text of the opened body. That text joins
// neighbouring elements without a gap: the path "/src" and the entries "a/" and "b.txt" read
// "/srca/b.txt". The numbered lines of the bash case stay as they are, since only a read is taken
// for numbered source.
test.each<[string, Partial<ToolCall>, string]>([
  ["nothing", { result: " \n" }, "No output"],
  ["numbered source", { result: "1|let a;\n2|let b;" }, "1|let a;\n2|let b;\n"],
  [
    "a folder",
    { name: "ls", result: "<path>/src</path>\n<type>directory</type>\na/\nb.txt\n(2 entries)" },
    "/srca/b.txt",
  ],
  [
    "no file of an empty folder",
    { name: "ls", result: "<path>/src</path>\n<type>directory</type>\n(empty directory)" },
    "(empty directory)",
  ],
  [
    "a file without numbers, whose lines begin as names do",
    {
      result: "<path>a.txt</path>\n<type>file</type>\n<content>\nDear Ada,\n  see you\n</content>",
    },
    "Dear Ada,\n  see you",
  ],
  ["an empty file", { result: "<path>a</path>\n<content>\n</content>" }, "No output"],
  ["a short text", { name: "bash", input: { command: "x" }, result: "done" }, "done"],
  [
    "an output as it is, with its first column and its indentation",
    { name: "bash", input: { command: "x" }, result: "  7|Alice\n8|Bob\n9|Cleo\n10|Dan\n" },
    "  7|Alice\n8|Bob\n9|Cleo\n10|Dan",
  ],
  [
    "a written file, indented",
    {
      name: "write",
      input: { path: "a.json", content: '{"id":1234567890123456789}' },
      result: "Wrote it",
    },
    '{\n  "id": 1234567890123456789\n}\n',
  ],
  [
    "a to-do list",
    { name: "TodoWrite", input: { todos: [{ content: "Test", status: "completed" }] } },
    "1/1 completed✓TestShow raw",
  ],
  [
    "a connector's fields",
    { name: "files__read_text", input: { file: "a", deep: { x: 1 } }, result: "text" },
    'Deep:{"x":1}text',
  ],
])("a finished call opens to %s", (_, changes, content) => {
  const { container } = render(<ToolBlock {...call(changes)} />);
  // None of the cases has an error or a diff, so all must start closed.
  expect(isOpen()).toBe(false);
  fireEvent.click(header());
  // Looks at the body alone, so the summary and the outcome in the line above it can't affect the
  // comparison.
  expect(container.querySelector("[data-selectable]")?.textContent).toBe(content);
});

test("a call that gave a picture and no words isn't said to have no output", () => {
  const images = [{ mediaType: "image/png", data: "" } as const];
  const { container } = render(<ToolBlock {...call({ name: "files__draw", images })} />);
  // Taken before the click, because the line shows its outcome only while it is closed; the body
  // can be read only afterwards. Both texts are checked together at the end.
  const closed = container.textContent;
  fireEvent.click(header());
  expect([closed, container.textContent].join()).not.toMatch(/no output/i);
});

test("a failure is open from the start, and opens a block that turns into one", () => {
  const { rerender } = render(<ToolBlock {...call({ result: "fine" })} />);
  expect(isOpen()).toBe(false);
  // Rendering again keeps the component's state, so this tests the effect that opens the block and
  // not its initial state.
  rerender(<ToolBlock {...call({ result: "No such file", isError: true })} />);
  expect(isOpen()).toBe(true);
  expect(screen.getByText("No such file")).toBeTruthy();
});

test("an edit is open from the start, with its diff in place of its input", () => {
  const input = { path: "a.txt", oldText: "b" };
  // The diff is read from the details, while the input keeps the old text that the diff is to
  // replace.
  const edit = (diff: string) => call({ name: "edit", input, details: { diff }, result: "ok" });
  const { rerender } = render(<ToolBlock {...edit("+ 1 a")} />);
  expect(isOpen()).toBe(true);
  expect(screen.queryByText("OldText:")).toBeNull();
  // Without a diff the input's fields are listed again. The block is still open, as its state
  // outlives the change.
  rerender(<ToolBlock {...edit("")} />);
  expect(screen.getByText("OldText:")).toBeTruthy();
});
