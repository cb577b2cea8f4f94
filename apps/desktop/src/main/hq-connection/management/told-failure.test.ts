import { expect, it } from "vitest";
import { closeError, protocolError } from "../../../shared/chat-errors.ts";
import {
  ControlPlaneError,
  HqAnswerLostError,
  HqUnreachableError,
  KeychainTimeoutError,
} from "../../lib/failures.ts";
import { GatewayHttpError } from "./management-errors.ts";
import { toldFailure } from "./told-failure.ts";

const OFFLINE = "HQ is not reachable. Check that HQ runs, then try again.";
const UNEXPECTED = "That did not work. Try again. If it fails again, restart orvanta.";
const answered = (status: number, body: string) => new GatewayHttpError(status, "getGoal", body);
const ofAccount = (status: number) => new ControlPlaneError("GET /", status, '{"error":"no"}');
const ofSystem = (code: string) =>
  Object.assign(new Error(`${code}: no such luck, open '/x'`), { code, syscall: "open" });

it.each([
  [answered(409, '{"error":" It rests. "}'), "conflictError: It rests."],
  [answered(422, '{"error":{"message":"Too long."}}'), "Error: Too long."],
  [answered(409, "Agent already exists"), "conflictError: Agent already exists"],
  [answered(409, '{"error":"  "}'), "conflictError: HQ refused the request (409)."],
  [answered(404, "<html>"), "Error: HQ refused the request (404)."],
  [
    answered(401, '{"error":"The management token is wrong."}'),
    "hqKeyRefusedError: HQ authorization failed. Reconnect this HQ to continue.",
  ],
  [answered(503, '{"error":"The disk is full."}'), "Error: The disk is full."],
  [answered(502, "Bad gateway"), "hqAnswerLostError: HQ could not do this now. Try again."],
  [ofAccount(401), "signedOutError: Sign in to orvanta again, then try again."],
  [ofAccount(403), "Error: Your orvanta account refused the request (403)."],
  [ofAccount(502), "Error: Your orvanta account could not do this now. Try again."],
  [
    closeError(4401, ""),
    "hqKeyRefusedError: HQ authorization failed. Reconnect this HQ to continue.",
  ],
  [closeError(4429, ""), "Error: HQ rate limit reached. Try again shortly."],
  [
    protocolError(),
    "Error: This HQ does not support this version of orvanta. Update the HQ, then try again.",
  ],
  [new HqAnswerLostError("HQ did not answer."), "hqAnswerLostError: HQ did not answer."],
  [new HqUnreachableError(), `hqUnreachableError: ${OFFLINE}`],
  [new TypeError("x is not a function"), `Error: ${UNEXPECTED}`],
  [ofSystem("ENOSPC"), "Error: The disk is full. Free some space."],
  [ofSystem("EDQUOT"), "Error: The disk is full. Free some space."],
  [ofSystem("EMFILE"), `Error: ${UNEXPECTED}`],
  [
    new KeychainTimeoutError("gateway-chat-token", 15_000),
    "Error: Your Mac did not answer the keychain request.",
  ],
  [
    new Error("Platform failure: User canceled the operation."),
    "Error: This computer did not let orvanta use its keychain. Try again, and allow access.",
  ],
  [
    new Error("Couldn't access platform storage: Secret Service: no result found"),
    "Error: This computer's keychain has no keyring that orvanta can use. Create one, for example with Seahorse, then try again.",
  ],
  [new Error("Choose a folder."), "Error: Choose a folder."],
  [new Error(""), `Error: ${OFFLINE}`],
  ["thrown text", `Error: ${OFFLINE}`],
])("%s reaches the page as one sentence", (error, told) => {
  expect(String(toldFailure(error))).toBe(told);
  expect(String(toldFailure(toldFailure(error)))).toBe(told);
});
