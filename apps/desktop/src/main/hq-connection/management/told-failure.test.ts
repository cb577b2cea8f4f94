import { expect, it } from "vitest";
import { closeError, protocolError } from "../../../shared/chat-errors.ts";
import {
  ControlPlaneError,
  GatewayHttpError,
  HqAnswerLostError,
  HqUnreachableError,
  KeychainTimeoutError,
} from "../../lib/failures.ts";
import { isKeychainRefusal, toldFailure } from "./told-failure.ts";

const OFFLINE = "HQ is not reachable. Check that HQ runs, then try again.";
const UNEXPECTED = "That did not work. Try again. If it fails again, restart orvanta.";
const answered = (status: number, body: string) => new GatewayHttpError(status, "getGoal", body);
const ofAccount = (status: number) => new ControlPlaneError("GET /", status, '{"error":"no"}');
const ofSystem = (code: string) =>
  Object.assign(new Error(`${code}: no such luck, open '/x'`), { code, syscall: "open" });

it.each([
  [answered(409, '{"error":" It rests. "}'), "It rests."],
  [answered(422, '{"error":{"message":"Too long."}}'), "Too long."],
  [answered(409, "Agent already exists"), "nameTaken: Agent already exists"],
  [answered(409, '{"error":"  "}'), "HQ refused the request (409)."],
  [answered(404, "<html>"), "HQ refused the request (404)."],
  [
    answered(401, '{"error":"The management token is wrong."}'),
    "hqKeyRefused: HQ authorization failed. Reconnect this HQ to continue.",
  ],
  [answered(503, '{"error":"The disk is full."}'), "The disk is full."],
  [answered(502, "Bad gateway"), "hqAnswerLost: HQ could not do this now. Try again."],
  [ofAccount(401), "signedOut: Sign in to orvanta again, then try again."],
  [ofAccount(403), "Your orvanta account refused the request (403)."],
  [ofAccount(502), "Your orvanta account could not do this now. Try again."],
  [closeError(4401, ""), "hqKeyRefused: HQ authorization failed. Reconnect this HQ to continue."],
  [closeError(4429, ""), "HQ rate limit reached. Try again shortly."],
  [
    protocolError(),
    "This HQ does not support this version of orvanta. Update the HQ, then try again.",
  ],
  [new HqAnswerLostError("HQ did not answer."), "hqAnswerLost: HQ did not answer."],
  [new HqUnreachableError(), `hqUnreachable: ${OFFLINE}`],
  [new TypeError("x is not a function"), UNEXPECTED],
  [ofSystem("ENOSPC"), "The disk is full. Free some space."],
  [ofSystem("EDQUOT"), "The disk is full. Free some space."],
  [ofSystem("EMFILE"), UNEXPECTED],
  [
    new KeychainTimeoutError("gateway-chat-token", 15_000),
    "Your Mac did not answer the keychain request.",
  ],
  [
    new Error("Platform failure: User canceled the operation."),
    "This computer did not let orvanta use its keychain. Try again, and allow access.",
  ],
  [
    new Error("Couldn't access platform storage: Secret Service: no result found"),
    "This computer's keychain has no keyring that orvanta can use. Open or create one, for example with Seahorse or KWalletManager, then try again.",
  ],
  [
    new Error(
      "Platform failure: DBus error: Object does not exist at path “/org/freedesktop/secrets/collection/login”",
    ),
    "This computer's keyring is ready after your next login. Log out and in again, then try again.",
  ],
  [
    new Error("Entry is matched by 2 credentials: [Entry { inner: Wrapper { path: … } }]"),
    "This computer's keychain has an entry of orvanta twice. Delete the older one, then try again.",
  ],
  [new Error("Choose a folder."), "Choose a folder."],
  [new Error(""), OFFLINE],
  ["thrown text", OFFLINE],
])("%s reaches the page as one sentence", (error, told) => {
  const { kind, message } = toldFailure(error);
  expect(kind ? `${kind}: ${message}` : message).toBe(told);
});

it.each([
  ["Couldn't access platform storage: Secret Service: unlock prompt was dismissed", true],
  ["Couldn't access platform storage: Secret Service: no result found", false],
  ["Platform failure: DBus error: timed out", false],
])("that somebody has kept orvanta out is told from %j: %s", (message, isRefusal) => {
  expect(isKeychainRefusal(new Error(message))).toBe(isRefusal);
});
