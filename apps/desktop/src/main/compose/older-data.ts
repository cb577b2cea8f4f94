import { singleFlight } from "../../shared/single-flight.ts";
import { prepareHqFolder } from "../hq-lifecycle/data-home/active-hq-folder.ts";
import { thisMacHqLabel } from "../hq-lifecycle/data-home/hq-label.ts";
import { hqDir, orvantaHome } from "../hq-lifecycle/data-home/paths.ts";
import type { KeychainStore } from "../hq-lifecycle/keychain/keychain-store.ts";
import { isLegacyHqRunning } from "../hq-lifecycle/legacy/legacy-hq.ts";
import { legacyMoveErrorText, moveRelayIdentity } from "../hq-lifecycle/legacy/legacy-move.ts";
import { legacyZelkHome, oldestLayout } from "../hq-lifecycle/legacy/legacy-paths.ts";
import { readMoveMarkerHqId } from "../hq-lifecycle/legacy/move-marker.ts";
import { carryOlderDataForward } from "../hq-lifecycle/legacy/older-installation.ts";
import { newHqId } from "../lib/hq-id.ts";
import type { SettingsStore } from "../settings/settings-store.ts";

export async function takeOverOlderData(settings: SettingsStore, keychain: KeychainStore) {
  const legacyHome = legacyZelkHome();
  const hqId = (await readMoveMarkerHqId(legacyHome)) ?? newHqId();
  const target = { hqId, dir: hqDir(hqId) };
  const move = () =>
    carryOlderDataForward(
      {
        source: oldestLayout(),
        legacyHome,
        home: orvantaHome(),
        hqId,
        settings,
        isRunning: isLegacyHqRunning,
        hqLabel: thisMacHqLabel,
      },
      process.env,
    );
  let blocked = await move();
  return {
    /** Why it couldn't move yet, and so no HQ may start. */
    get blocked() {
      return blocked;
    },
    /** Where it goes. A blocked run works with this folder, and leaves it alone meanwhile. */
    target,
    /** Fails with what still blocks. */
    retryBlockedMove: singleFlight(async () => {
      blocked =
        (await move()) ??
        (await prepareHqFolder(target, settings).then(() => null, legacyMoveErrorText));
      if (blocked !== null) throw new Error(blocked);
    }),
    /** Before anyone looks for the relay identity of the HQ that moved. */
    takeRelayIdentity: singleFlight(async () => {
      const moved = await readMoveMarkerHqId(legacyHome);
      if (moved) await moveRelayIdentity(hqDir(moved), keychain.migrateLegacyIssuedGateway);
    }),
  };
}
