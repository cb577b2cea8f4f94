import { randomBytes } from "node:crypto";
import { chmodSync, mkdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { replaceFile } from "../../../apps/hq/src/store/replace-file.ts";
import type { Usage } from "./usage-data.ts";

export interface User {
  readonly id: string;
  readonly email: string;
  readonly createdAt: number;
  readonly organizations: Organization[];
  usageData: boolean;
}

export interface Organization {
  readonly id: string;
  readonly name: string;
  readonly createdAt: number;
}

/** One copy of the authentication SDK, known by its token. */
export interface Client {
  readonly id: string;
  readonly token: string;
  readonly createdAt: number;
  sessions: Session[];
  signIn: SignIn | null;
  signUp: SignUp | null;
}

export interface Session {
  readonly id: string;
  readonly userId: string;
  readonly createdAt: number;
  organizationId: string | null;
}

export interface SignIn {
  readonly id: string;
  email: string | null;
  verification: Verification | null;
  sessionId: string | null;
}

export interface SignUp {
  readonly id: string;
  readonly email: string;
  verification: Verification | null;
  /** The password itself is never needed again: later sign-ins go by mailed code. */
  hasPassword: boolean;
  /** The service wants a first name too. */
  readonly needsName?: boolean;
  userId: string | null;
  sessionId: string | null;
}

export interface Verification {
  readonly strategy: string;
  readonly expiresAt: number;
  readonly code?: string;
  readonly browserUrl?: string;
  wrongCodes?: number;
  status: "unverified" | "verified" | "transferable";
}

export interface Mail {
  readonly email: string;
  readonly code: string;
  readonly sentAt: number;
}

export interface Gateway {
  readonly id: string;
  readonly userId: string;
  readonly publicKey: string;
  readonly dialToken: string;
  readonly createdAt: number;
  displayName: string | null;
  webChatToken: string | null;
  status: "active" | "revoked";
}

export interface Pairing {
  readonly id: string;
  readonly gatewayId: string;
  readonly deviceLabel: string;
  /** Only where the device gets it from a code. */
  readonly credential?: string;
  readonly createdAt: number;
  status: "waiting" | "active" | "revoked";
}

/** A trusted phone of the account. */
export interface Signer {
  readonly id: string;
  readonly userId: string;
  readonly label: string;
  /** The name of the HQ on which the user allowed it. */
  readonly approvedOn?: string;
  status: "active" | "revoked";
}

/** What a trusted phone is asked to allow: an HQ, or the pairing of a device. */
export interface Approval {
  readonly id: string;
  readonly userId: string;
  readonly label: string;
  readonly subjectId: string;
  readonly publicKey?: string;
  readonly expiresAt: number;
  decision: "open" | "approved" | "declined";
}

export interface CloudState {
  readonly signingKey: string;
  usage?: Usage;
  users: User[];
  clients: Client[];
  mails: Mail[];
  gateways: Gateway[];
  pairings: Pairing[];
  signers: Signer[];
  approvals: Approval[];
}

export interface Store {
  readonly state: CloudState;
  /** Writes the state down if it has changed. */
  save(): void;
}

export function openStore(folder: string): Store {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  chmodSync(folder, 0o700);
  const file = join(folder, "cloud.json");
  const state = read(file) ?? emptyState();
  let written = "";
  return {
    state,
    save: () => {
      const text = JSON.stringify(state, null, 2);
      if (text === written) return;
      try {
        replaceFile(file, text, 0o600);
        written = text;
      } catch (error) {
        // A full disk ends no service: the next request writes it all.
        console.error(`${file} could not be written:`, error);
      }
    },
  };
}

export function newId(prefix: string): string {
  return `${prefix}_${randomBytes(12).toString("hex")}`;
}

function read(file: string): CloudState | null {
  try {
    return JSON.parse(readFileSync(file, "utf8"));
  } catch (error) {
    if (error instanceof Error && "code" in error && error.code === "ENOENT") return null;
    throw error;
  }
}

function emptyState(): CloudState {
  return {
    signingKey: randomBytes(32).toString("hex"),
    users: [],
    clients: [],
    mails: [],
    gateways: [],
    pairings: [],
    signers: [],
    approvals: [],
  };
}
