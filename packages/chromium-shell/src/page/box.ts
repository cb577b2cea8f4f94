export interface BoxContent {
  title: string;
  message: string;
  detail: string;
  buttons: string[];
  defaultButton: number;
  cancelButton: number;
  /** The first text of an input field, for a box that asks for a folder. */
  field?: string;
}

export interface BoxAnswer {
  button: number;
  text: string;
}

/**
 * Draws a message box in a window of its own.
 *
 * The function is sent into the page as source text and refers to nothing outside itself.
 */
export function drawBox(content: BoxContent, answerName: string) {
  const add = <Tag extends keyof HTMLElementTagNameMap>(
    parent: HTMLElement,
    tag: Tag,
    text: string,
    style: string,
  ) => {
    const element = document.createElement(tag);
    element.textContent = text;
    element.style.cssText = style;
    parent.append(element);
    return element;
  };
  const answer = (window as unknown as Record<string, (text: string) => void>)[answerName];

  document.documentElement.lang = "en";
  document.title = content.title;
  document.body.style.cssText =
    "margin:0;padding:24px;box-sizing:border-box;min-height:100vh;display:flex;flex-direction:column;" +
    "gap:8px;background:#161616;color:#ececec;font:14px/1.5 system-ui,sans-serif";
  add(document.body, "h1", content.message, "margin:0;font-size:15px;font-weight:600");
  add(document.body, "p", content.detail, "margin:0;color:#a8a8a8;white-space:pre-wrap");
  const field =
    content.field === undefined
      ? undefined
      : add(
          document.body,
          "input",
          "",
          "padding:8px;border:1px solid #444;border-radius:6px;background:#0a0a0a;color:inherit;font:inherit",
        );
  if (field) field.value = content.field ?? "";

  const press = (button: number) => answer?.(JSON.stringify({ button, text: field?.value ?? "" }));
  const row = add(
    document.body,
    "div",
    "",
    "margin-top:auto;display:flex;gap:8px;justify-content:end",
  );
  content.buttons.forEach((label, index) => {
    const main = index === content.defaultButton;
    const button = add(
      row,
      "button",
      label,
      `padding:8px 16px;border:1px solid #444;border-radius:6px;font:inherit;color:inherit;background:${main ? "#3a3a3a" : "#222"}`,
    );
    button.addEventListener("click", () => press(index));
    if (main && !field) button.focus();
  });
  field?.focus();
  addEventListener("keydown", ({ key }) => {
    if (key === "Escape") press(content.cancelButton);
    if (key === "Enter" && document.activeElement === field) press(content.defaultButton);
  });
}

/** How many pixels the drawn box is higher than its window. */
export function overflow(): number {
  return document.documentElement.scrollHeight - window.innerHeight;
}
