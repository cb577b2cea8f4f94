import { bridge } from "../../shared/bridge-contract.ts";

const fails = (message: string) => () => {
  throw new Error(message);
};
const answersFalse = () => false;
const answersNothing = () => undefined;

const notFromThisWindow = fails("Not allowed from this window.");

const refusals: readonly (readonly [{ readonly channel: string }, () => unknown])[] = [
  [bridge.gatewayGetHqVersion, notFromThisWindow],
  [bridge.gatewayRestart, notFromThisWindow],
  [bridge.gatewayConnectionTest, notFromThisWindow],
  [bridge.gatewayConnectionSaveRelay, notFromThisWindow],
  [bridge.gatewayDeployVps, notFromThisWindow],
  [bridge.gatewayDeployment, notFromThisWindow],
  [bridge.gatewayDeploymentEnd, notFromThisWindow],
  [bridge.gatewayUseDeployed, notFromThisWindow],
  [bridge.phoneOfferCreate, notFromThisWindow],
  [bridge.phoneOfferCancel, notFromThisWindow],
  [bridge.phoneApprovalsList, notFromThisWindow],
  [bridge.phoneApprovalConfirm, notFromThisWindow],
  [bridge.hqCreate, notFromThisWindow],
  [bridge.hqReturn, notFromThisWindow],
  [bridge.hqOthers, notFromThisWindow],
  [bridge.hqOthersRunning, notFromThisWindow],
  [bridge.hqUseOther, notFromThisWindow],
  [bridge.hqStopOther, notFromThisWindow],
  [bridge.hqAccountGateways, notFromThisWindow],
  [bridge.hqRemoveFromAccount, notFromThisWindow],
  [bridge.secretStoreRecover, fails("Only the main window can unlock orvanta.")],
  [
    bridge.mcpCancelAuthorization,
    fails("Authorization can only be cancelled from the main window."),
  ],
  [bridge.signersActiveCount, fails("The phone count can only be read from the main window.")],
  [bridge.hqKeychainItemExists, answersFalse],
  [bridge.hqReset, answersFalse],
  [bridge.hqRemovedFromAccount, answersFalse],
  [bridge.accountKeychainOpened, answersFalse],
  [bridge.setupCompleteLater, answersNothing],
  [bridge.hqUseNewHq, answersNothing],
  [bridge.dismissChatTokenNotice, answersNothing],
  [bridge.accountTokenResponse, answersNothing],
  [bridge.accountSignedIn, answersNothing],
  [bridge.accountTokenChanged, answersNothing],
  [bridge.accountSignedOut, answersNothing],
  [bridge.controlPlaneSignOut, answersNothing],
  [bridge.reportError, answersNothing],
];

/**
 * What changes accounts, secrets or the HQ, or answers with data that only the main window may see,
 * and what any other page gets instead.
 */
export const mainWindowRefusals: ReadonlyMap<string, () => unknown> = new Map(
  refusals.map(([method, refusal]) => [method.channel, refusal]),
);
