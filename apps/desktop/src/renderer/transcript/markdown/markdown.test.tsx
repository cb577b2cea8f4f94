// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { useUndoToastStore } from "../../lib/undo-toast-store.ts";
import { installFakeBridge } from "../../testing/fake-bridge.ts";
import "../code/highlight.ts";
import { Markdown } from "./markdown.tsx";

afterEach(cleanup);

test("only web links open, in the system's browser, and no link is followed in the page", () => {
  const { calls } = installFakeBridge({ openExternal: async () => {} });
  render(
    <Markdown>
      {
        "[web](https://example.com) [route](#/settings) [file](notes.md) [disk](file:///notes.md) [mail](mailto:a@b.co)"
      }
    </Markdown>,
  );
  const links = screen.getAllByRole("link");
  expect(links).toHaveLength(5);
  for (const link of links) {
    // Answers false when the default was cancelled.
    for (const detail of [1, 2]) expect(fireEvent.click(link, { detail })).toBe(false);
    expect(fireEvent(link, new MouseEvent("auxclick", { cancelable: true, bubbles: true }))).toBe(
      false,
    );
  }
  expect(calls).toEqual([["openExternal", "https://example.com"]]);
});

test("whose computer has no browser is told so", async () => {
  installFakeBridge({ openExternal: () => Promise.reject(new Error("No program opens it")) });
  render(<Markdown>https://example.org</Markdown>);
  const middle = new MouseEvent("auxclick", { button: 1, bubbles: true });
  fireEvent(screen.getByRole("link"), middle);
  await expect.poll(() => useUndoToastStore.getState().toast?.message).toMatch(/^No browser/);
});

test("a bare address is a link as far as it goes, as it was written", () => {
  const text =
    "See https://a.co/my%20file: it is new. Not ~~https://b.co/x~~, but www.ü.de/a_(b)。Or react@18.2.0, //c.co/x.";
  const { container } = render(<Markdown>{text}</Markdown>);
  expect(screen.getAllByRole("link").map(({ textContent }) => textContent)).toEqual([
    "https://a.co/my%20file",
    "https://b.co/x",
    "www.ü.de/a_(b)",
  ]);
  expect(container.querySelector("s")?.textContent).toBe("https://b.co/x");
});

test("a phrase in bold may touch the words around it where these know no spaces", () => {
  const text =
    "**注意：**这是**“重点”**。日本語の**「強調」**です。**강조(強調)**입니다 **(คำ)**คือ";
  const { container } = render(<Markdown>{text}</Markdown>);
  const phrases = [...container.querySelectorAll("strong")].map(({ textContent }) => textContent);
  expect(phrases).toEqual(["注意：", "“重点”", "「強調」", "강조(強調)", "(คำ)"]);
});

test("HTML and script addresses in a text stay text", () => {
  const text = '<img src=x onerror="alert(1)"> [a](javascript:alert(1)) ![b](javascript:alert(1))';
  const { container } = render(<Markdown>{text}</Markdown>);
  expect(container.textContent).toBe(text);
  expect(container.querySelector("img, a, script")).toBeNull();
});

test("marks that would show a command as a comment are named", () => {
  const { container } = render(
    <Markdown>{"```sh\necho hi \u2067\u2066 && run \u2069\u2066#\u2069\u2069\n```"}</Markdown>,
  );
  expect(container.querySelector("code")?.textContent).toBe(
    "echo hi [2 hidden characters] && run [2 hidden characters]#[2 hidden characters]\n",
  );
});

test("a picture that comes with the text is there at once, and a drawing after a click", () => {
  const [picture, drawing] = ["data:image/png;base64,AAAA", "data:image/svg+xml;base64,AAAA"];
  const text = `![Sales](${picture}) ![](${drawing}) ![](plots/sales.png)`;
  const { container } = render(<Markdown>{text}</Markdown>);
  const sources = () => [...container.querySelectorAll("img")].map(({ src }) => src);
  expect(sources()).toEqual([picture]);
  fireEvent.click(screen.getByRole("button", { name: "Show picture Drawing" }));
  expect(sources()).toEqual([picture]);
  const frame = container.querySelector("iframe");
  expect(frame?.getAttribute("sandbox")).toBe("");
  expect(frame?.srcdoc).toContain(`<img src="${drawing}">`);
  expect(screen.getByRole("button", { name: "Image not available sales.png" })).toBeTruthy();
});

test("a line break can stand in a table's cell, and nowhere else", () => {
  const { container } = render(
    <Markdown>{"a<br>b\n\n| a |\n|-|\n| one<br>two<BR/>three |"}</Markdown>,
  );
  expect(container.querySelector("p")?.innerHTML).toBe("a&lt;br&gt;b");
  expect(container.querySelector("td")?.innerHTML).toBe("one<br>two<br>three");
});

test("the lines of a file flow on, and all others end where they were ended", () => {
  const { container, rerender } = render(<Markdown>{"one\ntwo"}</Markdown>);
  expect(container.querySelector("p")?.innerHTML).toBe("one<br>two");
  rerender(<Markdown place="file">{"one\ntwo"}</Markdown>);
  expect(container.querySelector("p")?.innerHTML).toBe("one two");
});

test("an item keeps its number, unless all are called the first", () => {
  const { container } = render(<Markdown>{"2. a\n5. b\n\n---\n1. c\n1. d"}</Markdown>);
  const numbers = [...container.querySelectorAll("li")].map((item) => item.getAttribute("value"));
  expect(numbers).toEqual(["2", "5", null, null]);
});

test("a copy tells how it went only while the code is still the one copied", async () => {
  const copies: PromiseWithResolvers<void>[] = [];
  vi.stubGlobal("navigator", {
    clipboard: {
      writeText: () => {
        const copy = Promise.withResolvers<void>();
        copies.push(copy);
        return copy.promise;
      },
    },
  });
  const { rerender } = render(<Markdown>{"```ts\nconst a = 1;"}</Markdown>);
  const button = screen.getByRole("button", { name: "Copy code" });
  fireEvent.click(button);
  expect(button.textContent).toBe("Copying…");

  rerender(<Markdown>{"```ts\nconst a = 1;\nconst b = 2;"}</Markdown>);
  copies[0]?.resolve();
  await expect.poll(() => button.textContent).toBe("Copy");

  fireEvent.click(button);
  copies[1]?.reject(new Error("refused"));
  expect(await screen.findByText("Couldn't copy code. Try again.")).toBeTruthy();
  vi.unstubAllGlobals();
});

const lines = (count: number, line: (n: number) => string) =>
  Array.from({ length: count }, (_, n) => line(n)).join("\n");

test("a table of thousands of rows begins with both its ends, and is soon whole and in order", async () => {
  const rows = Array.from({ length: 3000 }, (_, n) => `${n}`);
  const { container } = render(<Markdown>{`| n |\n|-|\n${rows.join("\n")}`}</Markdown>);
  const drawn = () => Array.from(container.querySelectorAll("td"), (cell) => cell.textContent);
  expect(drawn().length).toBeLessThan(300);
  expect([drawn()[0], drawn().at(-1)]).toEqual(["0", "2999"]);
  await expect.poll(drawn).toEqual(rows);
});

test("who selects all right away gets all rows of a long table", () => {
  const { container } = render(<Markdown>{`| n |\n|-|\n${"1\n".repeat(3000)}`}</Markdown>);
  fireEvent.keyDown(container, { key: "a", ctrlKey: true });
  expect(container.querySelectorAll("td")).toHaveLength(3000);
});

const PIECES = [
  "## A heading",
  "Some **bold** words, `code`, a [link](https://example.com), 2 ** 8 and [1] and a note[^n].",
  "Underlined\n---",
  lines(30, (n) => `${n + 3}. Item **${n}**`),
  lines(6, (n) => `- [${n % 2 ? "x" : " "}] Task ${n}\n  - below it`),
  `${lines(5, (n) => `* Tight ${n}`)}\n\n* and spaced out\n* again`,
  "- # a\n- b\n- # c\n- # d\n\n- # e",
  "1. Run it:\n   ```bash\n   echo 'a'\n   ```\n2. Done\n\n3.5 is a number.",
  `| a | b |\n|:-:|--:|\n${lines(30, (n) => `| ${n} | *row* \\| ${n} [1] |`)}`,
  `\`\`\`ts\n${lines(30, (n) => `const a${n} = \`\n\${b} ${n}\`; /* c */`)}\n\`\`\``,
  // Until its last line has come, nothing tells that this is one string.
  `\`\`\`ruby\ntext = <<~END\n${"if so\n\n".repeat(20)}END\nputs text\n\`\`\``,
  "```\n10%\r50%\r\n100%\n\n\n```",
  "> A quote\n> - with\n> - a list",
  "    indented\n\n    code",
  "[1]: Smith and others",
  "[1]: https://example.com/1",
  "[^n]: The note.",
  "So:\n$$\na \\\\\n- b*c*d\n$$\nand $x_{1}*y*z$, C:\\Users\\.ada, __init__ and src/**/*.ts",
  "| a | b |\n|-|-|\n| `x | y` | $P(A|B)$ |\n| 1 | 2 | 3 |",
  "- Item\n| a | b |\n|-|-|\n| 1 | 2 |\nSource: me",
  "```md\n1. Run\n   ```sh\n   go\n   ```\n```",
  "An **open end",
];

/** The same numbers below a limit for the same seed. */
function dice(seed: number) {
  let state = seed * 7919;
  return (limit: number) => {
    state = (state * 48271) % 2147483647;
    return state % limit;
  };
}

test.each(Array.from({ length: 40 }, (_, n) => n + 1))(
  "a text that has streamed in ends as the same text drawn at once (%i)",
  async (seed) => {
    const roll = dice(seed);
    const piece = () => `${PIECES[roll(PIECES.length)]}${["\n\n", "\n\n", "\n"][roll(3)]}`;
    const text = Array.from({ length: 5 }, piece)
      .join("")
      .slice(0, -1 - roll(6));
    const longestCut = [5, 30, 200][roll(3)] ?? 1;
    const streamed = render(<Markdown isGrowing>{"```ts\nconst"}</Markdown>);
    await expect.poll(() => streamed.container.innerHTML).toContain("text-code-keyword");

    for (let length = 0; length < text.length; length += 1 + roll(longestCut)) {
      streamed.rerender(<Markdown isGrowing>{text.slice(0, length)}</Markdown>);
    }
    streamed.rerender(<Markdown>{text}</Markdown>);
    const atOnce = render(<Markdown>{text}</Markdown>);
    expect(streamed.container.innerHTML).toBe(atOnce.container.innerHTML);
  },
);
