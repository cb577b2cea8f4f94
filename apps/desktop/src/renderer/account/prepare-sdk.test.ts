// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { dropSignInCalls, prepareSdk } from "./prepare-sdk.ts";

const keyFor = (host: string) => `pk_live_${btoa(`${host}$`).replace(/=+$/, "")}`;

const sdkHooks = window as unknown as {
  __internal_onBeforeRequest(request: { url: URL; signal?: AbortSignal }): Promise<void>;
  __internal_onAfterResponse(request: object, answer: { payload: object }): Promise<void>;
};

test.each([
  ["127.0.0.1:4710", "http:"],
  ["clerk.example.com", "https:"],
  ["127.0.0.1.example.com", "https:"],
  ["evil.example.com/127.0.0.1:4710", "https:"],
])("a service at %s is called by %s", async (host, protocol) => {
  prepareSdk(keyFor(host));
  const request = { url: new URL("https://service.test/v1/client") };
  await sdkHooks.__internal_onBeforeRequest(request);
  expect(request.url.protocol).toBe(protocol);
});

test("a lost answer isn't waited for as long as the page lives", async () => {
  const { signal } = new AbortController();
  vi.spyOn(AbortSignal, "timeout").mockReturnValueOnce(signal);
  prepareSdk("");
  const request = { url: new URL("https://service.test/v1/client") };
  await sdkHooks.__internal_onBeforeRequest(request);
  expect(request).toHaveProperty("signal", signal);
});

test("what is asked for a sign-in ends when that is left, and nothing else does", async () => {
  prepareSdk("");
  const ask = async (path: string) => {
    const request = { url: new URL(path, "https://service.test/v1/client/") };
    await sdkHooks.__internal_onBeforeRequest(request);
    return request as { signal?: AbortSignal };
  };
  const [left, other] = [await ask("sign_ins"), await ask("sessions/s/tokens")];
  dropSignInCalls();
  const next = await ask("sign_ins");
  expect([left, other, next].map(({ signal }) => signal?.aborted)).toEqual([true, false, false]);
});

test("an answer that was overtaken doesn't tell who is signed in", async () => {
  prepareSdk("");
  const tells = async (updated_at: number) => {
    const payload = { response: {}, client: { updated_at } };
    await sdkHooks.__internal_onAfterResponse({}, { payload });
    return "client" in payload;
  };
  expect(await tells(20_000)).toBe(true);
  expect(await tells(5000)).toBe(false);
  expect(await tells(19_990)).toBe(true);
  expect(await tells(30_000)).toBe(true);
  expect(await tells(20_000)).toBe(false);
});
