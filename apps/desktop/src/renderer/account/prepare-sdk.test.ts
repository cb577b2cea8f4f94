// @vitest-environment happy-dom
import { afterEach, expect, test } from "vitest";
import { prepareSdk } from "./prepare-sdk.ts";

const keyFor = (host: string) => `pk_live_${btoa(`${host}$`).replace(/=+$/, "")}`;

const sdkHooks = window as {
  __internal_onBeforeRequest?: (request: { url: URL }) => Promise<void>;
  __internal_onAfterResponse?: (request: object, answer: { payload: object }) => Promise<void>;
};

afterEach(() => {
  delete sdkHooks.__internal_onBeforeRequest;
});

test("a service on this computer is called without https", async () => {
  prepareSdk(keyFor("127.0.0.1:4710"));
  const request = { url: new URL("https://127.0.0.1:4710/v1/client") };
  await sdkHooks.__internal_onBeforeRequest?.(request);
  expect(request.url.href).toBe("http://127.0.0.1:4710/v1/client");
});

test.each(["clerk.example.com", "127.0.0.1.example.com", "evil.example.com/127.0.0.1:4710"])(
  "calls to %s stay as they are",
  (host) => {
    prepareSdk(keyFor(host));
    expect(sdkHooks.__internal_onBeforeRequest).toBeUndefined();
  },
);

test("an answer that was overtaken doesn't tell who is signed in", async () => {
  prepareSdk("");
  const tells = async (updated_at: number) => {
    const payload = { response: {}, client: { updated_at } };
    await sdkHooks.__internal_onAfterResponse?.({}, { payload });
    return "client" in payload;
  };
  expect(await tells(20_000)).toBe(true);
  expect(await tells(5000)).toBe(false);
  expect(await tells(19_990)).toBe(true);
  expect(await tells(30_000)).toBe(true);
  expect(await tells(20_000)).toBe(false);
});
