// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { installFakeBridge } from "../../testing/fake-bridge.ts";
import { Markdown } from "./markdown.tsx";

afterEach(cleanup);

test("only web links open, in the system's browser, and no link is followed in the page", () => {
  const { calls } = installFakeBridge({ openExternal: async () => {} });
  render(
    <Markdown>
      {"[web](https://example.com) [route](#/settings) [file](notes.md) [mail](mailto:a@b.co)"}
    </Markdown>,
  );
  for (const link of screen.getAllByRole("link")) {
    // Answers false when the default was cancelled.
    expect(fireEvent.click(link)).toBe(false);
    expect(fireEvent(link, new MouseEvent("auxclick", { cancelable: true, bubbles: true }))).toBe(
      false,
    );
  }
  expect(calls).toEqual([["openExternal", "https://example.com"]]);
});

test("a long text is there from its end, and soon as a whole", async () => {
  const paragraphs = Array.from({ length: 200 }, (_, n) => `${n} ${"word ".repeat(40)}`.trim());
  render(<Markdown isEndFirst>{paragraphs.join("\n\n")}</Markdown>);
  const shown = () => screen.getAllByRole("paragraph").map(({ textContent }) => textContent);
  expect(shown()).toEqual(paragraphs.slice(-shown().length));
  expect(shown().length).toBeLessThan(50);
  await expect.poll(shown).toEqual(paragraphs);
});

test("HTML and script addresses in a text stay text", () => {
  const text = '<img src=x onerror="alert(1)"> [a](javascript:alert(1)) ![b](javascript:alert(1))';
  const { container } = render(<Markdown>{text}</Markdown>);
  expect(container.textContent).toBe(text);
  expect(container.querySelector("img, a, script")).toBeNull();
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

test("code that has streamed in ends in the colours of the whole", () => {
  // Until its last line has come, nothing tells that this is one string.
  const text = `\`\`\`ruby\ntext = <<~END\n${"if so\n\n".repeat(400)}END\nputs text\n\`\`\``;
  const streamed = render(<Markdown isGrowing>{""}</Markdown>);
  for (let length = 0; length < text.length; length += 300) {
    streamed.rerender(<Markdown isGrowing>{text.slice(0, length)}</Markdown>);
  }
  streamed.rerender(<Markdown>{text}</Markdown>);
  expect(streamed.container.innerHTML).toBe(
    render(<Markdown>{text}</Markdown>).container.innerHTML,
  );
});
