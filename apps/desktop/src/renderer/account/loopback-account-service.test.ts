// @vitest-environment happy-dom
import { afterEach, expect, test } from "vitest";
import { allowLoopbackAccountService } from "./loopback-account-service.ts";

const keyFor = (host: string) => `pk_live_${btoa(`${host}$`).replace(/=+$/, "")}`;

const sdkHooks = window as {
  __internal_onBeforeRequest?: (request: { url: URL }) => Promise<void>;
};

afterEach(() => {
  delete sdkHooks.__internal_onBeforeRequest;
});

test("a service on this computer is called without https", async () => {
  allowLoopbackAccountService(keyFor("127.0.0.1:4710"));
  const request = { url: new URL("https://127.0.0.1:4710/v1/client") };
  await sdkHooks.__internal_onBeforeRequest?.(request);
  expect(request.url.href).toBe("http://127.0.0.1:4710/v1/client");
});

test.each(["clerk.example.com", "127.0.0.1.example.com", "evil.example.com/127.0.0.1:4710"])(
  "the key of %s changes nothing",
  (host) => {
    allowLoopbackAccountService(keyFor(host));
    expect(sdkHooks.__internal_onBeforeRequest).toBeUndefined();
  },
);
