// @vitest-environment happy-dom
import { cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { copyWithoutColours } from "./plain-copies.ts";

afterEach(cleanup);

copyWithoutColours(document);

function copied(from: Node, to = from, type = "text/html"): string {
  getSelection()?.setBaseAndExtent(from, 0, to, to.childNodes.length || 3);
  const clipboardData = new DataTransfer();
  document.dispatchEvent(new ClipboardEvent("copy", { clipboardData }));
  return clipboardData.getData(type);
}

test("what is copied has the form of the text, and neither colours nor the names of buttons", () => {
  const { container } = render(
    <section>
      <button type="button">Copy message</button>
      <div data-selectable className="text-ink">
        <p>{"a\nb"}</p>
        <ul className="list-disc">
          <li>one</li>
          <li>
            two <a href="https://a.co">three</a>
          </li>
        </ul>
        <pre className="font-mono">
          <span className="select-none">1 </span>
          <code>{"x\ny"}</code>
        </pre>
      </div>
      1.8k in
    </section>,
  );
  const list = '<li>one</li><li>two <a href="https://a.co">three</a></li>';
  expect(copied(container)).toBe(
    `<section><div><p>a<br>b</p><ul>${list}</ul><pre><code>x\ny</code></pre></div></section>`,
  );
  expect(copied(screen.getByRole("list"))).toBe(`<ul>${list}</ul>`);
  expect(copied(screen.getByText("one").firstChild as Node)).toBe("one");
  const lines = container.querySelector("p")?.firstChild as Node;
  expect(copied(lines)).toBe("a<br>b");
});

test("the numbers of a list come along, also from its middle", () => {
  render(
    <ol data-selectable start={3}>
      <li>one</li>
      <li>two</li>
      <li>
        six
        <ul>
          <li>ten</li>
        </ul>
      </li>
    </ol>,
  );
  const from = screen.getByText("two").firstChild as Text;
  const to = screen.getByText("ten");
  expect(copied(from, to, "text/plain")).toBe("4. two5. six   - ten");
  expect(copied(from, to)).toContain('<li value="4">two</li><li>six<ul><li>ten</li></ul></li>');
  expect(copied(from)).toBe("two");
});
