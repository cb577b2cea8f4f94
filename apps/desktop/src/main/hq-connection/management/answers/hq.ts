import type { PhoneApproval, PhoneApprovalList, PhoneOffer } from "../../../../shared/account.ts";
import type {
  BrowserInstall,
  BrowserProfile,
  BrowserStatus,
  HqHealth,
  HqIdentity,
  MessageRoutingView,
  RuntimeStatus,
} from "../../../../shared/hq.ts";
import {
  flag,
  ifGiven,
  list,
  number,
  optional,
  orElse,
  orNull,
  record,
  text,
} from "../../../lib/reader.ts";

const textOrNull = orElse(orNull(text), null);

/** Lenient, since what answers may be an HQ of any release, or none: the callers judge it. */
export const health = record<HqHealth>({
  status: orElse(text, ""),
  startedAt: orElse(text, ""),
  pid: optional(number),
  version: optional(text),
  build: optional(text),
  contractVersion: optional(number),
  apiVersion: optional(number),
  capabilities: optional(list(text)),
});

export const identity = record<HqIdentity>({ gatewayId: optional(text), publicKey: text });

/** Without the counts an update would end the work that they stand for. */
export const runtimeStatus = record<RuntimeStatus>({
  execution: record<RuntimeStatus["execution"]>({
    activeCanonicalTurns: number,
    activeLegacyTurns: number,
  }),
  relay: orElse(record<NonNullable<RuntimeStatus["relay"]>>({ connection: text }), undefined),
});

export const messageRouting = record<MessageRoutingView>({
  config: record<MessageRoutingView["config"]>({ mode: text }),
  reason: optional(text),
});

interface Speech {
  readonly language?: string | null;
}

/** All of it may be missing until a language was chosen. */
export const speechConfig = record<{ readonly config?: { readonly stt?: Speech } }>({
  config: ifGiven(
    record<{ readonly stt?: Speech }>({
      stt: ifGiven(record<Speech>({ language: ifGiven(orNull(text)) })),
    }),
  ),
});

const browserInstall = record<BrowserInstall>({
  state: text,
  done: orElse(number, 0),
  total: orElse(number, 0),
  error: textOrNull,
});

export const startedInstall = record<{ readonly install: BrowserInstall }>({
  install: browserInstall,
});

export const browserStatus = record<BrowserStatus>({
  source: textOrNull,
  path: textOrNull,
  managedBuildId: textOrNull,
  unverifiedSource: textOrNull,
  unverifiedPath: textOrNull,
  unverifiedReason: textOrNull,
  unverifiedDetail: textOrNull,
  install: browserInstall,
  sizes: record<BrowserStatus["sizes"]>({ downloadMb: number, diskMb: number }),
  liveSessions: orElse(number, 0),
});

export const browserProfiles = record<{ readonly profiles: BrowserProfile[] }>({
  profiles: list(
    record<BrowserProfile>({
      name: text,
      inUse: orElse(flag, false),
      lastUsedAt: orElse(text, ""),
      sizeBytes: orElse(number, 0),
    }),
    "name",
  ),
});

export const phoneOffer = record<PhoneOffer>({ offerId: text, qrPayload: text, expiresAt: number });

/** The user says yes to the name and the code of the phone that asks, so nothing stands in for them. */
export const phoneApprovals = record<PhoneApprovalList>({
  approvals: list(
    record<PhoneApproval>({ approvalId: text, offerId: text, label: text, keyEnding: text }),
  ),
  notices: list(record<PhoneApprovalList["notices"][number]>({ label: text, approvedOn: text })),
});
