import { createAccountHqRemoval } from "../account/account-hq-removal.ts";
import { createAccountHqs } from "../account/account-hqs.ts";
import { createAccountHandlers } from "../account/account-session.ts";
import { createPairedDevices } from "../account/paired-devices.ts";
import { enrollGateway, type RegisterHq } from "../hq-lifecycle/creation/register-hq.ts";
import { readHqMeta, writeHqMeta } from "../hq-lifecycle/data-home/hq-meta.ts";
import { isHqId } from "../lib/hq-id.ts";
import type { Services } from "./services.ts";

/** The user's account: who is signed in, and the HQs and phones that belong to it. */
export function createAccountServices(
  deps: Pick<Services, "home" | "controlPlane" | "localHq" | "usage" | "mainWindow"> & {
    onHqRenamed: () => Promise<unknown>;
    onSignedIn: () => Promise<void>;
  },
) {
  const { client, token } = deps.controlPlane;
  const { folder, settings } = deps.home;
  const { hq, supervisor, keychain, secretStore, webChatToken } = deps.localHq;

  const access = {
    client,
    getToken: token.getToken,
    getIssuedGateway: () => supervisor.getIssuedGateway(),
    async getUnissuedHqId() {
      const { hqId = "" } = await settings.get();
      const { ownedAs = folder.hqId } = (await readHqMeta(folder.dir)) ?? {};
      return isHqId(hqId) ? hqId : ownedAs;
    },
  };
  /** Registers this HQ with the account, also after it has lost its earlier identity there. */
  const registerHq: RegisterHq = (local, onApproval) =>
    enrollGateway(
      {
        startHq: hq.start,
        controlPlane: client,
        saveIssuedGateway: (identity) => keychain.setIssuedGateway(folder.hqId, identity),
        registerWebChatToken: webChatToken.register,
        onRegistered: () => deps.usage.track("gateway_paired"),
      },
      local,
      onApproval,
    );
  const readUnsentName = async () => {
    const meta = await readHqMeta(folder.dir);
    return meta?.isNameUnsent ? meta.displayName : null;
  };
  const hqs = createAccountHqs({
    ...access,
    async saveLocalName(displayName, { isSent }) {
      const meta = await readHqMeta(folder.dir);
      const isNameUnsent = isSent ? undefined : true;
      if (meta) await writeHqMeta(folder.dir, { ...meta, displayName, isNameUnsent });
      await deps.onHqRenamed();
    },
    readUnsentName,
  });
  return {
    ...access,
    readUnsentName,
    registerHq,
    devices: createPairedDevices({
      ...access,
      onRevoked: () => deps.usage.track("gateway_removed"),
    }),
    removeHq: createAccountHqRemoval({ ...access, showMessageBox: deps.mainWindow.ask }),
    hqs,
    session: createAccountHandlers({
      analytics: deps.usage.forAccount,
      clearToken: token.clear,
      dropPendingToken: token.dropPending,
      saveEmail: (accountEmail) => settings.set({ accountEmail }),
      async healChatToken() {
        void hqs.sendKeptName();
        await deps.onSignedIn();
      },
      noteFreshSignIn: secretStore.noteFreshSignIn,
    }),
  };
}
