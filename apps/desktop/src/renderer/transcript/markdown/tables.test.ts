import { expect, test } from "vitest";
import { cellsOf } from "./tables.ts";

test.each([
  ["| a \\| b | `c \\| d` |", ["a | b", "`c | d`"]],
  ["| `string | null` | $P(A|B)$ |", ["`string | null`", "$P(A|B)$"]],
  ["| $5 | `^a$` |", ["$5", "`^a$`"]],
  ["| a | [b](https://b.co/?c=1|2) |", ["a", "[b](https://b.co/?c=1|2)"]],
])("the row %j has the cells %j", (row, cells) => {
  expect(cellsOf(row, 2)).toEqual(cells);
});
