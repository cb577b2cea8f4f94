import { fileURLToPath } from "node:url";
import { expect, test } from "vitest";
import { fileAddress } from "./file-address.ts";

test.each([
  ["/Users/ada/100% #1? ü\\x", false, "/Users/ada/100% #1? ü\\x/logs"],
  ["C:\\Users\\Ada #1", true, "C:\\Users\\Ada #1\\logs"],
])("the address of the logs in %j leads back to them", (folder, windows, path) => {
  expect(fileURLToPath(fileAddress(folder, "logs"), { windows })).toBe(path);
});
