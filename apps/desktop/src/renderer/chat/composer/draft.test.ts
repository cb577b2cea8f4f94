// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { addImageFiles, createDraft, emptyDraft, sendDraft } from "./draft.ts";
import { isNameOf, pastedFiles } from "./images.ts";

const MIB = 1024 * 1024;
const file = (size = 4, type = "image/png") => new File([new Uint8Array(size)], "a", { type });

test.each([
  ["a file of exactly 5 MiB", [file(5 * MIB)], 1, null],
  ["a larger one", [file(5 * MIB + 1), file()], 1, "Image must be under 5MB."],
  [
    "a drawing",
    [file(4, "image/svg+xml")],
    0,
    "Unsupported image type. Use PNG, JPG, GIF, or WebP.",
  ],
  ["six files", Array.from({ length: 6 }, () => file()), 4, "Maximum 4 images per message."],
  [
    "15 MiB in three files",
    [file(5 * MIB), file(5 * MIB), file(5 * MIB)],
    2,
    "Images must total 12 MiB or less.",
  ],
])("of %s, what fits is added and the rest explained", async (_, files, added, problem) => {
  const draft = createDraft();
  await addImageFiles(draft, files, 4);
  const { images, imageProblem, reading } = draft.getState();
  expect([images.length, imageProblem, reading]).toEqual([added, problem, []]);
});

test.each([
  ["cells from a spreadsheet without the picture of them", { "text/plain": "1\t2" }, 0],
  ["a picture from a document", { "text/plain": "\r\n" }, 1],
])("a paste takes %s", (_, texts, count) => {
  const types: Record<string, string> = { "text/html": "<p>", ...texts };
  const data = { files: [file()], getData: (type: string) => types[type] ?? "" };
  expect(pastedFiles(data as unknown as DataTransfer)).toHaveLength(count);
});

test.each([
  ["image.png", true],
  ["/home/ada/my image.png\n/home/ada/b.png\n", true],
  ["file:///home/ada/my%20image.png", true],
  ["Look at image.png and tell me more", false],
  ["", true],
])("beside pictures %j is their name: %s", (text, isName) => {
  const files = ["image.png", "my image.png", "b.png"].map(
    (name) => new File([], name, { type: "image/png" }),
  );
  expect(isNameOf(files, text)).toBe(isName);
});

test("the path of a picture that is too large to attach stays", () => {
  expect(isNameOf([file(5 * MIB + 1)], "")).toBe(false);
});

test("two additions at once stay within the limit", async () => {
  const draft = createDraft();
  const files = () => [file(), file(), file()];
  await Promise.all([addImageFiles(draft, files(), 4), addImageFiles(draft, files(), 4)]);
  expect(draft.getState().images).toHaveLength(4);
});

test("a message that leaves at once takes along all pictures that were added together", async () => {
  const draft = createDraft();
  const adding = addImageFiles(draft, [file(), file(), file()], 4);
  expect(draft.getState().reading).toHaveLength(3);
  emptyDraft(draft);
  await adding;
  expect(draft.getState()).toMatchObject({ images: [], reading: [] });
});

test("what was changed while it was sent is not what was sent, also when it reads the same", async () => {
  const draft = createDraft(" Hello ", [{ mediaType: "image/png", data: "AAAA" }]);
  const isUnchanged = await sendDraft(draft, async (message) => {
    expect(message).toEqual({ text: "Hello", images: [{ mediaType: "image/png", data: "AAAA" }] });
    draft.setState({ text: "Bye" });
    draft.setState({ text: " Hello " });
  });
  expect(isUnchanged).toBe(false);
  expect(await sendDraft(draft, async () => {})).toBe(true);
});
