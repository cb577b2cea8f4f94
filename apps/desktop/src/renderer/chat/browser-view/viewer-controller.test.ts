import { expect, test, vi } from "vitest";
import type { RelayedClientFrame } from "../../../shared/chat-commands.ts";
import type { BrowserViewControl } from "../../../shared/chat-frames.ts";
import { createViewerController, type KeyPress } from "./viewer-controller.ts";

const PAGE = { id: "v1", url: "https://example.com", title: "Example" };
const SIZE = { width: 1280, height: 800 };

function watch(control: BrowserViewControl = "user") {
  const send = vi.fn<(frame: RelayedClientFrame) => void>();
  const [paint, onChange] = [vi.fn(), vi.fn()];
  const viewer = createViewerController({ id: "v1", send, paint, onChange });
  viewer.handleServerFrame({ type: "browser_view_started", ...PAGE, ...SIZE, control });
  const inputs = () => send.mock.calls.flatMap(([frame]) => ("input" in frame ? frame.input : []));
  return { viewer, send, paint, onChange, inputs };
}

const key = (value: string, more: Partial<KeyPress> = {}): KeyPress => ({
  key: value,
  code: value.toUpperCase(),
  altKey: false,
  ctrlKey: false,
  metaKey: false,
  shiftKey: false,
  ...more,
});

test("only its own pictures are painted and acknowledged, and a failed write ends the view", () => {
  const { viewer, send, paint, onChange } = watch();
  const picture = { type: "browser_view_frame", seq: 7, data: "AA", ...SIZE } as const;
  viewer.handleServerFrame({ ...picture, id: "other" });
  viewer.handleServerFrame({ ...picture, id: "v1" });
  expect(paint).toHaveBeenCalledOnce();
  expect(send.mock.calls).toEqual([[{ type: "browser_view_ack", id: "v1", seq: 7 }]]);

  send.mockImplementation(() => {
    throw new Error("gone");
  });
  viewer.handleServerFrame({ ...picture, id: "v1" });
  expect(onChange.mock.lastCall).toMatchObject([{ phase: "error", error: "Connection lost" }]);
});

test("input goes out only with control, at the scale of the picture", () => {
  const { viewer, inputs } = watch("agent");
  const scroll = (width: number) =>
    viewer.scroll({ x: 440, y: 50, dx: 1, dy: 3 }, { width, height: 200 });
  scroll(440);
  viewer.handleServerFrame({ type: "browser_view_state", ...PAGE, control: "user" });
  scroll(440);
  scroll(0);
  viewer.handleServerFrame({ type: "browser_view_stopped", id: "v1", reason: "replaced" });
  scroll(440);
  expect(inputs()).toEqual([1280, 0].map((x) => ({ kind: "scroll", x, y: 200, dx: 1, dy: 3 })));
});

test("shortcuts are keys, no key stays down, and an accent takes the place of its letter", () => {
  const { viewer, inputs } = watch();
  viewer.text("e");
  viewer.key(key("e"), "up");
  viewer.text("é", 1);
  viewer.key(key("k", { metaKey: true, shiftKey: true }), "down");
  viewer.key(key("k"), "up");
  viewer.key(key("Alt", { altKey: true }), "down");
  viewer.releaseKeys();
  viewer.releaseKeys();
  viewer.key(key("Meta", { metaKey: true }), "down");
  viewer.key(key("a", { metaKey: true }), "down");
  viewer.key(key("Meta"), "up");
  expect(inputs()).toMatchObject([
    { kind: "text", text: "e" },
    { key: "Backspace", phase: "down" },
    { key: "Backspace", phase: "up" },
    { kind: "text", text: "é" },
    { key: "k", phase: "down", modifiers: 12 },
    { key: "k", phase: "up" },
    { key: "Alt", phase: "down", modifiers: 1 },
    { key: "Alt", phase: "up" },
    { key: "Meta", phase: "down" },
    { key: "a", phase: "down" },
    { key: "Meta", phase: "up" },
    { key: "a", phase: "up" },
  ]);
});

test("a long paste is cut, but not through a character", () => {
  const { viewer, inputs } = watch();
  for (const text of ["", "x".repeat(5000), `${"x".repeat(4095)}😀`]) viewer.text(text);
  expect(inputs().map((input) => "text" in input && input.text.length)).toEqual([4096, 4095]);
});
