import type { OnHeadersReceivedListenerDetails, Session } from "electron";
import { expect, test, vi } from "vitest";
import { buildCsp, installCspHeader } from "./content-security-policy.ts";

const directive = (policy: string, name: string) =>
  policy.split("; ").find((each) => each.startsWith(`${name} `));

test("the policy names what the build talks to, and no more", () => {
  const bare = buildCsp("", { development: false });
  expect(directive(bare, "script-src")).toBe(
    "script-src 'self' https://challenges.cloudflare.com https://*.protect.clerk.com",
  );
  expect(bare.endsWith("form-action 'self'")).toBe(true);

  const full = buildCsp("accounts.example", {
    development: true,
    devServerUrl: "http://localhost:5173/",
    controlPlaneOrigin: "https://control.example",
  });
  expect(directive(full, "script-src")).toMatch(
    /^script-src 'self' https:\/\/accounts\.example .* 'unsafe-inline' 'unsafe-eval'$/,
  );
  expect(directive(full, "connect-src")).toMatch(
    /^connect-src 'self' https:\/\/accounts\.example .* https:\/\/control\.example .* http:\/\/127\.0\.0\.1:\* ws:\/\/127\.0\.0\.1:\* http:\/\/localhost:5173 ws:\/\/localhost:5173$/,
  );
});

test("a page document ends with exactly one policy header", () => {
  const onHeadersReceived = vi.fn();
  const session = { webRequest: { onHeadersReceived } } as unknown as Session;
  installCspHeader(session, "new", "orvanta://renderer");
  const [listener] = onHeadersReceived.mock.calls[0] ?? [];
  const change = (details: Partial<OnHeadersReceivedListenerDetails>) => {
    const answer = vi.fn();
    const responseHeaders = { "content-security-policy": ["old"], "x-other": ["1"] };
    listener({ resourceType: "mainFrame", responseHeaders, ...details }, answer);
    return answer.mock.calls[0]?.[0];
  };
  expect(change({ url: "orvanta://renderer/settings" })).toEqual({
    responseHeaders: { "x-other": ["1"], "Content-Security-Policy": ["new"] },
  });
  expect(change({ url: "https://elsewhere.example/" })).toEqual({});
  expect(change({ url: "orvanta://renderer/a.css", resourceType: "stylesheet" })).toEqual({});
});
