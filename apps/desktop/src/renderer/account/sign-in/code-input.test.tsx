// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test } from "vitest";
import { CodeInput } from "./code-input.tsx";

const completed: string[] = [];
const fields = () => screen.getAllByRole<HTMLInputElement>("textbox");
const field = (number: number) => screen.getByLabelText<HTMLInputElement>(`Digit ${number}`);
const shown = () =>
  fields()
    .map(({ value }) => value || "_")
    .join("");
const type = (number: number, value: string) =>
  fireEvent.change(field(number), { target: { value } });
const paste = (number: number, text: string) =>
  fireEvent.paste(field(number), { clipboardData: { getData: () => text } });

beforeEach(() => {
  completed.length = 0;
  render(<CodeInput disabled={false} onComplete={(code) => completed.push(code)} />);
});
afterEach(cleanup);

test("typed digits move on by themselves, and the last one submits", () => {
  expect(document.activeElement).toBe(field(1));
  type(1, "x");
  for (const [index, digit] of [..."12３٤۵"].entries()) type(index + 1, digit);
  expect(document.activeElement).toBe(field(6));
  expect(completed).toEqual([]);
  type(6, "6");
  type(3, "9");
  expect(completed).toEqual(["123456", "129456"]);
});

test.each([
  [5, "Your code is 123 456.", "123456", 6],
  [4, "78", "___78_", 6],
  [2, "no code", "______", 1],
])("pasted into field %i: '%s'", (number, text, expected, focused) => {
  paste(number, text);
  expect(shown()).toBe(expected);
  expect(document.activeElement).toBe(field(focused));
  expect(completed).toEqual(expected.includes("_") ? [] : [expected]);
});

test("backspace in an empty field takes the digit before it", () => {
  paste(1, "12");
  fireEvent.keyDown(field(3), { key: "Backspace" });
  expect(shown()).toBe("1_____");
  expect(document.activeElement).toBe(field(2));
});

test("a code can be typed over another, also where they agree", () => {
  paste(1, "12345");
  field(1).focus();
  for (const key of "129456") fireEvent.keyDown(document.activeElement as Element, { key });
  expect(completed).toEqual(["129456"]);
});
