import { expect, test, vi } from "vitest";
import { bridge } from "../../shared/bridge-contract.ts";
import { type AccountChannelsDeps, registerAccountChannels } from "./account-channels.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

/**
 * Shared by the whole file and not reset, so the check that it was not called holds only while no
 * test here signs in successfully.
 */
const signedIn = vi.fn(async () => {});
const handlers = new Map<string, (...args: unknown[]) => unknown>();
registerAccountChannels(
  {
    handle: (method: { channel: string }, handler: () => unknown) =>
      handlers.set(method.channel, handler),
  } as unknown as ChannelRegistry,
  {
    session: { signedIn, tokenChanged: () => {} },
    broker: { getToken: async () => null },
    getIssuedGateway: async () => null,
    readSettings: async () => ({ accountEmail: "ada@x.test" }),
    activeHqId: "hq",
  } as unknown as AccountChannelsDeps,
);
/**
 * Being async, it turns a handler's synchronous throw into a rejection, which the rejects matcher
 * needs.
 */
const call = async (method: { channel: string }, ...args: unknown[]) =>
  handlers.get(method.channel)?.(...args);

const identity = { sessionId: "s", orgId: "o" };

// The first three rows have a valid email and a bad identity, the last two the reverse, so each
// message can come from one check only.
test.each([
  [["ada@x.test", true, null], "Invalid account identity"],
  [["ada@x.test", true, { ...identity, orgId: null }], "Invalid account identity"],
  [["ada@x.test", true, { ...identity, sessionId: " " }], "Invalid account identity"],
  [[" ", true, identity], "Invalid account sign-in"],
  [["ada@x.test", "yes", identity], "Invalid account sign-in"],
])("a malformed sign-in is refused: %j", async (args, message) => {
  await expect(call(bridge.accountSignedIn, ...args)).rejects.toThrow(message);
  expect(signedIn).not.toHaveBeenCalled();
});

test("the identity of nobody is a change like any other", async () => {
  const nobody = { sessionId: null, orgId: null };
  await expect(call(bridge.accountTokenChanged, nobody)).resolves.toBeUndefined();
});

test("an HQ that isn't registered answers with its own id", async () => {
  expect(await call(bridge.controlPlaneStatus)).toEqual({
    signedIn: false,
    enrolled: false,
    hqId: "hq",
    displayName: null,
    email: "ada@x.test",
    relayHost: null,
  });
});
