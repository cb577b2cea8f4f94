import type { MessageBoxOptions } from "electron";
import { beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import { AccountUnreachableError, ControlPlaneError } from "../lib/failures.ts";
import { createAccountHqRemoval } from "./account-hq-removal.ts";
import { createAccountHqs } from "./account-hqs.ts";
import type { AccountGateway, ControlPlaneClient } from "./control-plane-client.ts";

const hq = (gatewayId: string, status = "active"): AccountGateway => ({
  gatewayId,
  status,
  subdomain: `${gatewayId}.relay.test`,
  displayName: `HQ ${gatewayId}`,
  hqVersion: null,
  createdAt: 0,
  devices: [],
});

const unissuedId = "00000000-0000-4000-8000-000000000000";

const account = {
  token: "T" as string | null,
  gateways: [] as AccountGateway[],
  signers: [] as { status: string }[],
  issued: null as { gatewayId: string } | null,
};

const client = {
  listGateways: vi.fn(async () => account.gateways),
  listSigners: async () => account.signers,
  deleteGateway: vi.fn(async () => {}),
  updateGatewayDisplayName: vi.fn(async () => {}),
} as unknown as ControlPlaneClient;

const shared = {
  client,
  getToken: async () => account.token,
  getIssuedGateway: async () => account.issued,
  getUnissuedHqId: async () => unissuedId,
};

beforeEach(() => {
  vi.clearAllMocks();
  account.token = "T";
  account.gateways = [hq("mine"), hq("other"), hq("old", "revoked")];
  account.signers = [];
  account.issued = { gatewayId: "mine" };
});

describe("the account's HQs", () => {
  let unsent: string | null = null;
  const saveLocalName = vi.fn(async (name: string, { isSent }: { isSent: boolean }) => {
    unsent = isSent ? null : name;
  });
  const readUnsentName = async () => unsent;
  const hqs = createAccountHqs({ ...shared, saveLocalName, readUnsentName });

  test("lists the active ones and marks the one configured here", async () => {
    expect(await hqs.listActive({ strict: true })).toMatchObject([
      { gatewayId: "mine", thisMac: true },
      { gatewayId: "other", thisMac: false },
    ]);
  });

  test("a failure is told only to who asked strictly", async () => {
    vi.spyOn(console, "warn").mockImplementation(() => {});
    vi.mocked(client.listGateways).mockRejectedValue(new Error("HTTP 500"));
    expect(await hqs.listActive({ strict: false })).toEqual([]);
    await expect(hqs.listActive({ strict: true })).rejects.toThrow(
      "Could not load your account HQs. Try again.",
    );
    account.token = null;
    expect(await hqs.list()).toBeNull();
    await expect(hqs.listActive({ strict: true })).rejects.toThrow(
      "Sign in to manage your account HQs.",
    );
    vi.mocked(client.listGateways).mockImplementation(async () => account.gateways);
  });

  test("knows whether the HQ configured here was removed elsewhere", async () => {
    expect(await hqs.isThisHqRemoved()).toBe(false);
    account.issued = { gatewayId: "old" };
    expect(await hqs.isThisHqRemoved()).toBe(true);
  });

  test("a refused renaming leaves the local name", async () => {
    const refusal = new ControlPlaneError("PATCH", 400, "too long");
    vi.mocked(client.updateGatewayDisplayName).mockRejectedValueOnce(refusal);
    await expect(hqs.renameThisHq("Studio")).rejects.toThrow("too long");
    expect(saveLocalName).not.toHaveBeenCalled();
    await hqs.renameThisHq("Studio");
    expect(saveLocalName).toHaveBeenCalledWith("Studio", { isSent: true });
  });

  test("a name that the account can't hear of now is sent later, unless a newer one was", async () => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const rename = vi.mocked(client.updateGatewayDisplayName);
    rename.mockRejectedValueOnce(new AccountUnreachableError());
    rename.mockRejectedValueOnce(new ControlPlaneError("PATCH", 503, ""));
    await hqs.renameThisHq("Attic");
    expect(unsent).toBe("Attic");
    await vi.advanceTimersByTimeAsync(60_000);
    expect(unsent).toBeNull();
    expect(rename.mock.calls).toEqual(Array(3).fill(["mine", "Attic"]));

    rename.mockRejectedValueOnce(new AccountUnreachableError());
    await hqs.renameThisHq("Cellar");
    await hqs.renameThisHq("Studio");
    await vi.advanceTimersByTimeAsync(60_000);
    expect(rename).toHaveBeenLastCalledWith("mine", "Studio");
  });

  test("a name that is slow on its way doesn't arrive after a newer one", async () => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    let atAccount = "";
    const arriveAfter = (milliseconds: number) => async (_hqId: string, name: string) => {
      await new Promise((resolve) => setTimeout(resolve, milliseconds));
      atAccount = name;
    };
    vi.mocked(client.updateGatewayDisplayName)
      .mockImplementationOnce(arriveAfter(8000))
      .mockImplementationOnce(arriveAfter(0));
    const renamed = [hqs.renameThisHq("Attic"), hqs.renameThisHq("Studio")];
    await vi.advanceTimersByTimeAsync(10_000);
    await Promise.all(renamed);
    expect(atAccount).toBe("Studio");
  });
});

describe("removing an HQ from the account", () => {
  const showMessageBox = vi.fn(async (_box: MessageBoxOptions) => 1);
  const remove = createAccountHqRemoval({ ...shared, showMessageBox });

  test("asks once, also when clicked twice, and removes it", async () => {
    expect(await Promise.all([remove("other"), remove("other")])).toEqual([true, true]);
    expect(showMessageBox).toHaveBeenCalledOnce();
    expect(client.deleteGateway).toHaveBeenCalledExactlyOnceWith("other");
  });

  test("changes nothing when it is cancelled", async () => {
    showMessageBox.mockResolvedValueOnce(0);
    expect(await remove("other")).toBe(false);
    expect(client.deleteGateway).not.toHaveBeenCalled();
  });

  test("warns when no phone and no other HQ would be left", async () => {
    const warning =
      /^Add your phone first, or you will need support to add an HQ again\.\n\nHQ id:/;
    await remove("other");
    expect(showMessageBox.mock.lastCall?.[0].detail).not.toMatch(warning);
    account.gateways = [hq("other")];
    await remove("other");
    expect(showMessageBox.mock.lastCall?.[0].detail).toMatch(warning);
    account.signers = [{ status: "active" }];
    await remove("other");
    expect(showMessageBox.mock.lastCall?.[0].detail).not.toMatch(warning);
  });

  test("goes on when the session's bearer was renewed while the question was open", async () => {
    const bearer = (claims: object) =>
      `head.${Buffer.from(JSON.stringify(claims)).toString("base64url")}.signature`;
    account.token = bearer({ sid: "session", exp: 1 });
    showMessageBox.mockImplementationOnce(async () => {
      account.token = bearer({ sid: "session", exp: 2 });
      return 1;
    });
    expect(await remove("other")).toBe(true);
  });

  test("stops when the account changed while the question was open", async () => {
    showMessageBox.mockImplementationOnce(async () => {
      account.token = "another";
      return 1;
    });
    await expect(remove("other")).rejects.toThrow("Your account session changed.");
    expect(client.deleteGateway).not.toHaveBeenCalled();
  });

  test.each([
    ["   ", "Choose an HQ from your account."],
    ["x".repeat(257), "Choose an HQ from your account."],
    ["mine", "Use Reset HQ for the HQ configured on this Mac."],
    ["old", "This HQ is no longer available on your account. Reload the list."],
  ])("refuses %j", async (target, message) => {
    await expect(remove(target)).rejects.toThrow(message);
    expect(showMessageBox).not.toHaveBeenCalled();
  });
});
