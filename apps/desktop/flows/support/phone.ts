import jsqr from "jsqr";
import type { Locator } from "playwright-core";
import { PNG } from "pngjs";
import type { Operator } from "./cloud.ts";

/** What a camera reads from the code as it stands on the screen. */
export async function readQrCode(picture: Locator): Promise<string> {
  const { data, width, height } = PNG.sync.read(await picture.screenshot());
  const found = jsqr(new Uint8ClampedArray(data), width, height);
  if (!found) throw new Error("The picture holds no QR code that can be read");
  return found.data;
}

/** The played phone scans a code, and answers what it shows then. */
export async function scanWithPhone(cloud: Operator, code: string, label = "Ada’s iPhone") {
  const answer = await cloud.operate("POST", "/phone/scans", { code, label });
  return (await answer.json()) as { keyEnding?: string; says?: string; error?: string };
}
