import { expect, test } from "vitest";
import { resolveRendererChannel } from "../../shared/renderer-channel.ts";
import { validatePackagedRendererChannel } from "./build-identity.ts";

test("the callback scheme belongs to the channel", () => {
  expect(resolveRendererChannel()).toMatchObject({
    scheme: "orvanta",
    origin: "orvanta://renderer",
    redirectUrl: "orvanta://renderer/",
  });
  expect(resolveRendererChannel("qa", "orvanta-qa-pr-12").origin).toBe(
    "orvanta-qa-pr-12://renderer",
  );
  for (const [channel, scheme] of [
    ["beta"],
    ["production", "orvanta-qa-x"],
    ["qa"],
    ["qa", "orvanta-qa-"],
    ["qa", "orvanta-qa-A"],
  ]) {
    expect(() => resolveRendererChannel(channel, scheme)).toThrow();
  }
});

test("a package must be made for the callback that its code was built with", () => {
  const qa = resolveRendererChannel("qa", "orvanta-qa-x");
  const manifest = {
    name: "orvanta-qa-x",
    orvantaDesktopChannel: "qa",
    orvantaRendererScheme: "orvanta-qa-x",
  };
  validatePackagedRendererChannel({ name: "orvanta" });
  validatePackagedRendererChannel(manifest, qa);
  expect(() => validatePackagedRendererChannel({ name: "orvanta" }, qa)).toThrow(/does not match/);
  expect(() => validatePackagedRendererChannel({ ...manifest, name: "orvanta" }, qa)).toThrow(
    /must match its isolated callback scheme/,
  );
});
