import type { PairedDevice } from "../../../shared/account.ts";
import type { SetupFacts } from "../../../shared/setup.ts";
import { countPhones } from "../../account/paired-devices.ts";
import { bounded } from "../../lib/in-background.ts";
import type { HqMeta } from "../data-home/hq-meta.ts";

const SETUP_FACTS_TIMEOUT_MS = 3000;

export interface SetupFactProbes {
  readonly isSignedIn: () => Promise<boolean>;
  /** This HQ was registered with an account. */
  readonly isRegistered: () => Promise<boolean>;
  readonly readMeta: () => Promise<Pick<HqMeta, "ownedAs"> | null>;
  readonly hasCredential: () => Promise<boolean>;
  /** The HQ's place in the signed-in account: undefined without one, null when nobody can tell. */
  readonly findInAccount: () => Promise<
    { readonly devices: readonly PairedDevice[] } | undefined | null
  >;
  readonly isCompleted: () => Promise<boolean>;
  readonly hasTray: () => boolean;
}

/** What the first-run wizard need not ask for again. Slow and failing probes count as "no". */
export async function readSetupFacts(probes: SetupFactProbes): Promise<SetupFacts> {
  const soon = <T, Fallback>(probe: () => Promise<T>, fallback: Fallback) =>
    bounded(probe, fallback, SETUP_FACTS_TIMEOUT_MS);
  const [signedIn, registered, meta, hasCredential, listed, setupCompleted] = await Promise.all([
    soon(probes.isSignedIn, false),
    soon(probes.isRegistered, false),
    soon(probes.readMeta, null),
    soon(probes.hasCredential, false),
    soon(probes.findInAccount, null),
    soon(probes.isCompleted, false),
  ]);
  const hasOwner = registered || meta?.ownedAs !== undefined;
  return {
    signedIn,
    hqEnrolled: registered && !!listed,
    hqFolderExists: meta !== null,
    hasCredential,
    phonePaired: countPhones(listed?.devices ?? []) > 0,
    setupCompleted,
    otherAccountHq: hasOwner && listed === undefined,
    isOwnerUnknown: hasOwner && listed === null,
    hasTray: probes.hasTray(),
  };
}
