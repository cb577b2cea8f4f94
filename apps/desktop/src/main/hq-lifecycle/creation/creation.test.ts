/*
 * Runs the creation, the relay reconnection and the reset of an HQ against a cloud and an HQ
 * process that the tests start themselves, then checks single rules with fakes. In the first group
 * launch() wires supervisor, start gate, keychain and account client together and hands out create
 * and reset. Tests drive these, steer the cloud through operate() and judge by what the account
 * lists, what the keychain holds and which process lives. The later groups need no cloud: they
 * cover whose HQ may be created, how waiting and giving up work on a fake clock, and which
 * sentence a failure gets.
 */
import { createHash } from "node:crypto";
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { MessageBoxOptions } from "electron";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from "vitest";
import { type Cloud, startCloud } from "../../../../../../tools/cloud/src/cloud.ts";
import { createAccountClient } from "../../../../../../tools/cloud/src/testing/account-client.ts";
import { startKeyringSession } from "../../../../../../tools/system/keyring-session.ts";
import { HQ_CREATION_FAILURE } from "../../../shared/hq-creation-failure.ts";
import type { HqCreated, HqCreateProgress } from "../../../shared/setup.ts";
import { createControlPlaneClient } from "../../account/control-plane-client.ts";
import { ControlPlaneError, KeychainTimeoutError } from "../../lib/failures.ts";
import { createWebChatToken } from "../chat-token/web-chat-token.ts";
import { createHqFolder, readHqMeta } from "../data-home/hq-meta.ts";
import { hqDir } from "../data-home/paths.ts";
import { defaultProcessKiller } from "../process/signals.ts";
import { createSecretStoreLock } from "../secrets/secret-store-lock.ts";
import { createStartGate } from "../start-gate.ts";
import { createLocalHq } from "../supervisor/local-hq.ts";
import { createTestInstallation, type TestInstallation } from "../testing/test-installation.ts";
import { connectToRelay, createHqCreation, type HqCreationDeps } from "./create-hq.ts";
import { createHqRunner } from "./creation-run.ts";
import { switchToNewHq } from "./new-hq.ts";
import { enrollGateway } from "./register-hq.ts";
import { asLocalHqStep, describeRegistrationError } from "./registration-failure.ts";
import { resetHq } from "./reset-hq.ts";

/**
 * launch() signs up with it and the phone is added under it, so the signer belongs to the account
 * that creates the HQ.
 */
const EMAIL = "ada@example.test";

describe("with the account", () => {
  let stopKeyring: () => Promise<void>;
  let cloudFolder: string;
  let cloud: Cloud;
  let installation: TestInstallation;
  beforeAll(async () => {
    // Creation logs a failed stage before it throws, and many tests here fail on purpose.
    vi.spyOn(console, "error").mockReturnValue();
    stopKeyring = await startKeyringSession();
  });
  afterAll(() => stopKeyring());
  beforeEach(async () => {
    cloudFolder = mkdtempSync(join(tmpdir(), "orvanta-cloud-"));
    // Port 0 lets the system pick a free port, so the addresses are read from the started cloud.
    cloud = await startCloud({ accountPort: 0, controlPlanePort: 0, dataFolder: cloudFolder });
    installation = createTestInstallation();
    vi.stubEnv("ORVANTA_HOME", installation.home);
    // The reset test expects the new folder to take over this name.
    await createHqFolder(installation.folder.dir, installation.folder.hqId, "Studio");
  });
  afterEach(async () => {
    vi.unstubAllEnvs();
    await installation.remove();
    // The test with the account out of reach has closed the cloud already, so this close has to
    // bear a second call. The data folder goes last, as the cloud keeps its state there.
    await cloud.close();
    rmSync(cloudFolder, { recursive: true });
  });

  /** One launch of the application by someone who is signed in. */
  async function launch() {
    const { folder, keychain } = installation;
    const account = createAccountClient(() => cloud);
    const { bearer } = await account.signUp(EMAIL);
    // A mock, so that a test can sign the user out in the middle of a reset.
    const getAccountToken = vi.fn(async (): Promise<string | null> => bearer);
    const controlPlane = createControlPlaneClient(cloud.controlPlaneUrl, getAccountToken);
    const supervisor = installation.launch({ controlPlaneUrl: cloud.controlPlaneUrl });
    // Creation and reset share this one gate, which is how a finished reset can refuse a later
    // start of the same HQ.
    const gate = createStartGate(createSecretStoreLock());
    const progress: HqCreateProgress[] = [];
    const { register: registerWebChatToken } = createWebChatToken({
      getIssuedGateway: () => supervisor.getIssuedGateway(),
      getChatToken: () => supervisor.getChatToken(),
      getAccountToken,
      controlPlane,
    });
    const hq = createLocalHq(supervisor, gate);
    const deps: HqCreationDeps = {
      hq,
      // Asks the same store as getIssuedGateway below, so the two answers fit together.
      isRegistered: async () => (await supervisor.getIssuedGateway()) !== null,
      getIssuedGateway: () => supervisor.getIssuedGateway(),
      getUnissuedHqId: async () => folder.hqId,
      readLocalLabel: async () => "Studio",
      getAccountToken,
      listAccountHqs: () => controlPlane.listGateways(),
      registerHq: (local, onApproval) =>
        enrollGateway(
          {
            startHq: hq.start,
            controlPlane,
            // The method is looked up when it is called, so a spy that a test sets on the keychain
            // after launch() still takes effect.
            saveIssuedGateway: (identity) => keychain.setIssuedGateway(folder.hqId, identity),
            registerWebChatToken,
            onRegistered: () => {},
          },
          local,
          onApproval,
        ),
      refreshChat: async () => undefined,
      push: (next) => progress.push(next),
    };
    // Nothing is stored by this mock; the id of the new HQ can be read from its last call.
    const chooseNewFolder = vi.fn(async (_hqId: string) => {});
    const assertChoiceCanBeStored = vi.fn(async () => {});
    const relaunch = vi.fn();
    // Button 1 goes through with the reset. Button 0 leaves the HQ alone, and reset() then answers
    // false.
    const ask = vi.fn(async (_question: MessageBoxOptions) => 1);
    const reset = () =>
      resetHq({
        folder,
        gate,
        supervisor,
        keychain,
        getAccountToken,
        controlPlane,
        ask,
        switchToNewHq: (giveUpOldHq) =>
          switchToNewHq(
            { reset: folder, assertChoiceCanBeStored, chooseNewFolder, relaunch },
            giveUpOldHq,
          ),
      });
    return {
      create: createHqCreation(deps),
      deps,
      supervisor,
      progress,
      assertChoiceCanBeStored,
      chooseNewFolder,
      relaunch,
      ask,
      reset,
      gate,
      getAccountToken,
    };
  }

  // The path is appended to the operator address as it stands: an empty one reads the whole state,
  // the others bring their own slash. The type of the answer is asserted, not checked.
  async function operate(method: string, path: string, body?: object) {
    const answer = await fetch(`${cloud.operatorUrl}operator${path}`, {
      method,
      headers: { "content-type": "application/json" },
      ...(body ? { body: JSON.stringify(body) } : {}),
    });
    return (await answer.json()) as {
      approvals: { id: string }[];
      accounts: { gateways: { id: string; status: string }[] }[];
    };
  }
  // A test signs up a single account, so the first one is the one it created.
  const gateways = async () => (await operate("GET", "")).accounts[0]?.gateways;

  test("a new HQ is started, registered and connected to its relay, once", async () => {
    const { create, progress, supervisor } = await launch();
    const { hqId } = installation.folder;
    expect(await create()).toEqual({ hqId, displayName: "Studio" });
    expect(progress.map(({ stage, state }) => `${stage} ${state}`)).toEqual([
      "start running",
      "start done",
      "register running",
      "register done",
      "relay running",
      "relay done",
    ]);
    const { pid } = await installation.running();
    // Linux keeps the arguments separated by NUL bytes. After the split, toContain asks for a
    // whole argument, not for a part of one.
    const commandLine = readFileSync(`/proc/${pid}/cmdline`, "utf8").split("\0");
    expect(commandLine).toContain(`wss://${hqId}.relay.localhost`);
    expect(commandLine).toContain(hqId);
    expect(installation.read("logs/hq.log")).toContain("bearers on fd 3: management, chat, relay");
    const issued = await supervisor.getIssuedGateway();
    // Joined to one string, so that the token would be found inside a longer argument too.
    expect(commandLine.join()).not.toContain(issued?.dialToken);
    const registered = await gateways();
    expect(registered).toMatchObject([{ id: hqId }]);
    const known = readFileSync(join(cloudFolder, "cloud.json"), "utf8");
    expect(known).toContain(`"webChatToken": "${await supervisor.getChatToken()}"`);

    // Now the HQ is issued and the account lists it as active: with 0 others out of 1 active, the
    // register stage returns without asking the account. A new registration would show as a
    // changed list.
    await create();
    expect(await gateways()).toEqual(registered);
  });

  test("a registration that this computer couldn't keep is taken up by the next try", async () => {
    const { create, supervisor } = await launch();
    const keep = vi.spyOn(installation.keychain, "setIssuedGateway");
    // The keychain refuses after the account has answered. So the account lists the HQ as active
    // while this computer has no identity for it.
    keep.mockRejectedValueOnce(new Error("The user did not allow it."));
    await expect(create()).rejects.toThrow("The user did not allow it.");
    const registered = await gateways();
    expect(registered).toMatchObject([{ status: "active" }]);

    // Without an identity here the HQ counts as not issued, so it registers again under the same
    // id and key, and the account must not list a second one.
    await create();
    expect(await gateways()).toEqual(registered);
    expect(await supervisor.getIssuedGateway()).not.toBeNull();
  });

  test("an HQ that was left before its last restart gets its relay all the same", async () => {
    const { create, deps, supervisor, gate } = await launch();
    // Fails in place of the real restart, so the HQ runs on without a relay although its identity
    // is saved by then.
    vi.spyOn(deps.hq, "restart").mockRejectedValueOnce(new Error("does not answer"));
    await expect(create()).rejects.toThrow("does not answer");

    // Another wrapper around the same supervisor, whose restart is not the spied one.
    const hq = createLocalHq(supervisor, gate);
    const relay = async () => (await (await hq.start()).runtimeStatus()).relay?.connection;
    expect(await relay()).toBe("disabled");
    await connectToRelay(hq, deps.isRegistered);
    expect(await relay()).not.toBe("disabled");
    const { pid } = await installation.running();
    // The relay is no longer disabled, so this call must not restart anything; the unchanged pid
    // proves it.
    await connectToRelay(hq, deps.isRegistered);
    expect((await installation.running()).pid).toBe(pid);
  });

  test("an account with a phone has to approve the HQ", async () => {
    // The cloud now reports a fingerprint that doesn't match the local key. The comparison comes
    // before anything is shown or saved, hence no approval and no stored identity.
    await operate("PATCH", "/switches", { fingerprintForged: true });
    const { create, progress, supervisor } = await launch();
    await operate("POST", "/signers", { email: EMAIL });
    await expect(create()).rejects.toThrow(HQ_CREATION_FAILURE.fingerprintMismatch);
    expect(await supervisor.getIssuedGateway()).toBeNull();

    await operate("PATCH", "/switches", { fingerprintForged: false });
    const decide = async (decision: "approved" | "declined") => {
      // Empties the very array that push fills, so the wait below can't take the approval of an
      // earlier round for the new one.
      progress.length = 0;
      const created = create();
      // Keeps a failure during the wait from counting as unhandled; the caller still gets it from
      // the returned promise.
      created.catch(() => undefined);
      await vi.waitFor(() => expect(progress.at(-1)?.approval).toBeDefined(), { timeout: 30_000 });
      await operate("POST", `/approvals/${progress.at(-1)?.approval?.approvalId}`, { decision });
      return created;
    };
    await expect(decide("declined")).rejects.toThrow(HQ_CREATION_FAILURE.approvalDenied);
    await decide("approved");
    expect(await gateways()).toMatchObject([{ status: "active" }]);
  });

  test("a reset leaves the old folder whole and begins anew with an empty one", async () => {
    const { create, ask, reset, chooseNewFolder, relaunch, supervisor, gate } = await launch();
    await create();
    const { hqId, dir } = installation.folder;
    const { pid } = await installation.running();
    // The user declines first, and neither the process nor the registration may change.
    ask.mockResolvedValueOnce(0);
    expect(await reset()).toBe(false);
    expect(defaultProcessKiller.isAlive(pid)).toBe(true);
    expect(await gateways()).toMatchObject([{ status: "active" }]);

    expect(await reset()).toBe(true);
    expect(relaunch).toHaveBeenCalledOnce();
    expect(defaultProcessKiller.isAlive(pid)).toBe(false);
    // The gate stays shut after a reset, so nothing can start the old HQ again before the
    // relaunch.
    expect(() => gate.assertHqMayStart()).toThrow("orvanta is resetting this HQ.");
    expect(await gateways()).toMatchObject([{ status: "revoked" }]);
    expect(await supervisor.getIssuedGateway()).toBeNull();
    // Nobody else may stand in its chats.
    expect(await readHqMeta(dir)).toMatchObject({ ownedAs: hqId });
    expect(readdirSync(dir)).toEqual(expect.arrayContaining(["hq.json", "hq.db", "agents.json"]));
    const [newHqId = ""] = chooseNewFolder.mock.lastCall ?? [];
    expect(newHqId).not.toBe(hqId);
    expect(await readHqMeta(hqDir(newHqId))).toMatchObject({ displayName: "Studio" });
    // The new folder has its metadata but no database, so no HQ has run in it.
    expect(existsSync(join(hqDir(newHqId), "hq.db"))).toBe(false);
  });

  test("the old HQ stays on the account only when the user was told so", async () => {
    const { create, ask, reset, relaunch, getAccountToken } = await launch();
    await create();
    // The user signs out while the question is open. The text just confirmed didn't say that the
    // old HQ stays on the account, so the reset has to fail instead of leaving it there silently.
    ask.mockImplementationOnce(async () => {
      getAccountToken.mockResolvedValue(null);
      return 1;
    });
    await expect(reset()).rejects.toThrow("orvanta could not reset this HQ. Try again.");
    expect(relaunch).not.toHaveBeenCalled();

    // Signed out from the beginning this time, so the question can say it and the reset may go on.
    expect(await reset()).toBe(true);
    expect(ask.mock.calls.map(([{ detail }]) => /old HQ stays on it/.test(`${detail}`))).toEqual([
      false,
      true,
    ]);
    expect(await gateways()).toMatchObject([{ status: "active" }]);
  });

  test("a disk without room or an account out of reach keeps the HQ as it is", async () => {
    const { create, reset, relaunch, gate, assertChoiceCanBeStored } = await launch();
    await create();
    const folders = readdirSync(join(installation.folder.dir, ".."));
    // This check comes before the old HQ is given up, so its failure leaves the registration
    // active.
    assertChoiceCanBeStored.mockRejectedValueOnce(new Error("disk full"));
    await expect(reset()).rejects.toThrow("orvanta could not reset this HQ. Try again.");
    expect(await gateways()).toMatchObject([{ status: "active" }]);

    await cloud.close();
    await expect(reset()).rejects.toThrow("orvanta could not reset this HQ. Try again.");
    // Both failed tries have removed the folder that they made for the new HQ.
    expect(readdirSync(join(installation.folder.dir, ".."))).toEqual(folders);
    expect(defaultProcessKiller.isAlive((await installation.running()).pid)).toBe(true);
    expect(relaunch).not.toHaveBeenCalled();
    // Throws if the gate is still shut, which would fail the test.
    gate.assertHqMayStart();
  });
});

// The faked start rejects with "started", so that message means the ownership check let the HQ
// through. A revoked entry passes as well, since the check looks for the id and not for the
// status.
describe("whose HQ it is", () => {
  const listed = (gatewayId: string, status: string) => [{ gatewayId, status }];
  const id = "hq";
  test.each([
    ["signed out", { token: null }, HQ_CREATION_FAILURE.signedOut],
    ["known to the account only", { listed: listed(id, "active") }, "started"],
    ["known here, no list", { issued: true }, HQ_CREATION_FAILURE.registerFailed],
    [
      "known here, not to this account",
      { issued: true, listed: listed("other", "active") },
      HQ_CREATION_FAILURE.otherAccount,
    ],
    ["removed from the account", { issued: true, listed: listed(id, "revoked") }, "started"],
  ])("%s", async (_case, given, failure) => {
    const push = vi.fn();
    const issued = "issued" in given;
    const create = createHqCreation({
      getAccountToken: async () => ("token" in given ? given.token : "token"),
      isRegistered: async () => issued,
      getIssuedGateway: async () => (issued ? { gatewayId: id } : null),
      getUnissuedHqId: async () => id,
      readLocalLabel: async () => "Studio",
      listAccountHqs: async () => ("listed" in given ? given.listed : null),
      hq: { start: () => Promise.reject(new Error("started")) },
      push,
    } as unknown as HqCreationDeps);
    vi.spyOn(console, "error").mockReturnValue();
    await expect(create()).rejects.toThrow(failure);
    // A start that fails has pushed "running" but not "done", which makes one. A refusal comes
    // before the first stage and pushes nothing.
    expect(push).toHaveBeenCalledTimes(failure === "started" ? 1 : 0);
  });
});

describe("a creation and its callers", () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  test("a phone's answer is awaited while the account is out of reach for a moment", async () => {
    const approvalExpiresAt = Date.now() + 5 * 60_000;
    // Built the way awaitApproval builds its own, the first 16 hex digits of the key's SHA-256, so
    // the comparison succeeds.
    const fingerprint = createHash("sha256").update("key").digest("hex").slice(0, 16);
    // One pending answer, then three kinds of outage: no connection, a 503 and a network's sign-in
    // page with status 200. None of them may end the wait for the phone.
    const transport = vi
      .fn<typeof fetch>()
      .mockResolvedValueOnce(
        Response.json({ status: "pending", approvalId: "a", approvalExpiresAt, fingerprint }),
      )
      .mockRejectedValueOnce(new TypeError("fetch failed"))
      .mockResolvedValueOnce(new Response("", { status: 503 }))
      .mockResolvedValueOnce(new Response("<title>Sign in to this network</title>"))
      .mockResolvedValueOnce(
        Response.json({ gatewayId: "hq", dialToken: "dial", subdomain: "hq.relay.test" }),
      );
    const saveIssuedGateway = vi.fn(async () => {});
    const enrolled = enrollGateway(
      {
        startHq: async () => ({ getIdentity: async () => ({ publicKey: "key" }) }),
        controlPlane: createControlPlaneClient("http://account", async () => "token", transport),
        saveIssuedGateway,
        registerWebChatToken: async () => {},
        onRegistered: () => {},
      },
      { hqId: "hq", displayName: "Studio" },
      () => {},
    );
    // Four checks, 3 seconds apart, reach the registration at 12 seconds. The clock has to move
    // alongside, as the enrolment can't end before it does.
    await Promise.all([enrolled, vi.advanceTimersByTimeAsync(12_000)]);
    expect(saveIssuedGateway).toHaveBeenCalledWith(expect.objectContaining({ dialToken: "dial" }));
  });

  test("it goes on when a caller gives up, and tells the next one where it stands", async () => {
    const created = Promise.withResolvers<HqCreated>();
    const create = vi.fn((emit: (progress: HqCreateProgress) => void) => {
      emit({ stage: "start", state: "running" });
      // At 90 seconds the first caller has been gone for 30, so this approval reaches nobody until
      // someone joins.
      setTimeout(() => {
        const approvalExpiresAt = Date.now() + 5 * 60_000;
        const approval = { approvalId: "a", approvalExpiresAt, fingerprint: "f" };
        emit({ stage: "register", state: "running", approval });
      }, 90_000);
      return created.promise;
    });
    const push = vi.fn();
    const run = createHqRunner(create, push);
    // The handler is attached at once, because the rejection comes while the clock is being
    // advanced.
    const first = run().catch((error: Error) => error.message);
    await vi.advanceTimersByTimeAsync(60_000);
    expect(await first).toBe(HQ_CREATION_FAILURE.timedOut);
    await vi.advanceTimersByTimeAsync(40_000);
    // At 100 seconds both steps were emitted, but the approval came without a caller, so only the
    // start was pushed.
    expect(push).toHaveBeenCalledOnce();

    push.mockClear();
    const second = run();
    // The replay happens within the call, before any waiting. forEach also passes an index and the
    // array to push, so just the first argument is compared.
    expect(push.mock.lastCall?.[0]).toMatchObject({ approval: { approvalId: "a" } });
    // Far beyond the usual 60 seconds: the approval extends the wait to its own expiry plus 30
    // seconds, at 420 on this clock, and now it is 340.
    await vi.advanceTimersByTimeAsync(4 * 60_000);
    created.resolve({ hqId: "hq", displayName: "Studio" });
    expect(await second).toEqual({ hqId: "hq", displayName: "Studio" });
    expect(create).toHaveBeenCalledOnce();
    // An answered caller aborts its delay, so no timer is left behind.
    expect(vi.getTimerCount()).toBe(0);
  });
});

test("each failure of the registration has its sentence", async () => {
  const refusal = (status: number, error = "") =>
    new ControlPlaneError("POST /v1/gateways", status, JSON.stringify({ error }));
  // Wraps the coded error in as many outer ones as depth says. The cases below set the limit: a
  // code under 4 wrappers is still found, one under 5 is not.
  const withCode = (code: string, depth: number): Error =>
    depth === 0
      ? Object.assign(new Error("tls"), { code })
      : new Error("fetch failed", { cause: withCode(code, depth - 1) });
  const timeout = new KeychainTimeoutError("issued-gateway-id", 15_000);
  // The failure is caught as a value, marked as a step on this computer, so it gets the keychain's
  // sentence and not one about the account.
  const local = await asLocalHqStep(() => Promise.reject(timeout)).catch((error) => error);
  // The number counts the account's other active HQs. It decides the sentence when a trusted
  // device is required: with 0 support has to help, with 1 there is another HQ to turn to.
  const cases: [unknown, number, string][] = [
    [refusal(409), 0, HQ_CREATION_FAILURE.idTaken],
    [refusal(401), 0, HQ_CREATION_FAILURE.signedOut],
    [refusal(403, "trusted_device_required"), 0, HQ_CREATION_FAILURE.needsSupport],
    [refusal(403, "trusted_device_required"), 1, HQ_CREATION_FAILURE.trustedDeviceRequired],
    [refusal(429), 0, HQ_CREATION_FAILURE.tooManyRequests],
    [refusal(500), 0, HQ_CREATION_FAILURE.registerFailed],
    [withCode("CERT_HAS_EXPIRED", 2), 0, HQ_CREATION_FAILURE.clockWrong],
    [withCode("SELF_SIGNED_CERT_IN_CHAIN", 4), 0, HQ_CREATION_FAILURE.certificateBlocked],
    [withCode("SELF_SIGNED_CERT_IN_CHAIN", 5), 0, HQ_CREATION_FAILURE.registerFailed],
    [local, 0, "Your Mac did not answer the keychain request."],
  ];
  expect(cases.map(([error, others]) => describeRegistrationError(error, others).message)).toEqual(
    cases.map(([, , sentence]) => sentence),
  );
});
