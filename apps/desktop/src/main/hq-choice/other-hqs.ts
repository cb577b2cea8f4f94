import { stat } from "node:fs/promises";
import { join } from "node:path";
import type { AccountHqSummary } from "../../shared/account.ts";
import type { GatewayConnectionProfile, OtherHq } from "../../shared/hq.ts";
import type { HqFolder } from "../hq-lifecycle/data-home/active-hq-folder.ts";
import { listHqs } from "../hq-lifecycle/data-home/hq-folders.ts";
import { readHqMeta } from "../hq-lifecycle/data-home/hq-meta.ts";
import { getProcessIdentity } from "../hq-lifecycle/process/process-identity.ts";
import { servingHq } from "../hq-lifecycle/process/running-files.ts";
import { hqFolderHoldsData } from "../hq-lifecycle/secrets/store-facts.ts";
import { bounded } from "../lib/in-background.ts";
import type { RemoteHqs } from "./remote-hqs.ts";

/** A keychain or an account service that is slow must not hold up the list. */
const PATIENCE_MS = 3000;

interface HqHere extends HqFolder {
  readonly lastUsedAt: string;
}

/** The HQs besides the one in use: the user can come back to them, and some may still be at work. */
export function createOtherHqs(deps: {
  /** The HQ that this run supervises. */
  readonly folder: HqFolder;
  readonly profile: () => Promise<GatewayConnectionProfile>;
  readonly remoteHqs: Pick<RemoteHqs, "list">;
  /** The id by which an account knows the HQ of a folder; null if it was never registered. */
  readonly accountIdOf: (hqId: string) => Promise<string | null>;
  /** Also those removed from the account. Null while signed out, or when the list can't be read. */
  readonly accountHqs: () => Promise<readonly AccountHqSummary[] | null>;
}) {
  const { folder, accountIdOf, accountHqs } = deps;

  /** The last used first. Nobody misses a folder in which no HQ has ever run. */
  async function hqsHere(): Promise<HqHere[]> {
    const listed = await listHqs();
    const found = await Promise.all(
      listed.map(async ({ hqId, dir }) => {
        const isMissed = hqId !== folder.hqId && (await hqFolderHoldsData(dir));
        return isMissed ? [{ hqId, dir, lastUsedAt: await lastUse(dir) }] : [];
      }),
    );
    return found.flat().sort((a, b) => b.lastUsedAt.localeCompare(a.lastUsedAt));
  }

  return {
    /** Without those of this computer that belong to another account. */
    async offered(): Promise<OtherHq[]> {
      const [here, elsewhere, inUse, known] = await Promise.all([
        hqsHere(),
        deps.remoteHqs.list(),
        deps.profile(),
        bounded(accountHqs, null, PATIENCE_MS),
      ]);
      const isOthers = async ({ hqId }: HqFolder) => {
        const accountId = await bounded(() => accountIdOf(hqId), null, PATIENCE_MS);
        return known && accountId && !known.some(({ gatewayId }) => gatewayId === accountId);
      };
      const offeredHere = await Promise.all(
        here.map(async (hq) => ((await isOthers(hq)) ? [] : [await described(hq)])),
      );
      return [
        ...offeredHere.flat(),
        ...elsewhere
          .filter(({ managementBaseUrl }) => managementBaseUrl !== inUse.managementBaseUrl)
          .map(({ keysId = "", name, managementBaseUrl = "" }) => ({
            id: keysId,
            name: name || "Existing HQ",
            address: managementBaseUrl,
          })),
      ];
    },

    /** On this computer. */
    async running(): Promise<OtherHq[]> {
      const isSupervisedInUse = (await deps.profile()).mode === "local";
      const supervised = isSupervisedInUse ? [] : [{ ...folder, lastUsedAt: "" }];
      const found = await Promise.all(
        [...supervised, ...(await hqsHere())].map(async (hq) =>
          // The usual look is remembered for the next requests, which go to the HQ in use.
          (await servingHq(hq.dir, { identity: getProcessIdentity })) ? [await described(hq)] : [],
        ),
      );
      return found.flat();
    },

    /**
     * The folder of another HQ on this computer that belongs to the signed-in account. Fails when
     * nobody can tell: a user who has one must not get an empty one instead, unless by a reset.
     */
    async findOwn(): Promise<HqFolder | null> {
      const here = await hqsHere();
      if (here.length === 0) return null;
      const known = await accountHqs();
      if (!known) throw new Error("Could not load your account HQs. Try again.");
      const statusOf = async (hqId: string) => {
        const find = (id: string | null) => known.find(({ gatewayId }) => gatewayId === id)?.status;
        // The account has an older version's HQ under another id, which only the keychain tells.
        return find(hqId) ?? find(await accountIdOf(hqId));
      };
      const inUse = await statusOf(folder.hqId);
      const { replaces } = (await readHqMeta(folder.dir)) ?? {};
      const isAskedFor = replaces && (await statusOf(replaces));
      if (inUse === "active" || isAskedFor) return null;
      const found = await Promise.all(
        here.map(async (hq) => ({ hq, status: await statusOf(hq.hqId) })),
      );
      const own =
        found.find(({ status }) => status === "active") ??
        // An HQ that was removed from the account still holds all that its user has.
        found.find(({ status }) => status && !inUse);
      return own?.hq ?? null;
    },
  };
}

async function described({ hqId, dir, lastUsedAt }: HqHere): Promise<OtherHq> {
  return { id: hqId, name: (await readHqMeta(dir))?.displayName || hqId.slice(0, 8), lastUsedAt };
}

/** While an HQ runs it writes its log. */
async function lastUse(dir: string): Promise<string> {
  const written = await stat(join(dir, "logs/hq.log")).catch(() => null);
  return written?.mtime.toISOString() ?? (await readHqMeta(dir))?.createdAt ?? "";
}
