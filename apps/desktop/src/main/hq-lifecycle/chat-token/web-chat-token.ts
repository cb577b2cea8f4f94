import type { ControlPlaneClient } from "../../account/control-plane-client.ts";
import { errorMessage } from "../../lib/error-message.ts";

/** The account's copy of the HQ's chat token, without which no browser can be paired. */
export function createWebChatToken(deps: {
  readonly getIssuedGateway: () => Promise<{ readonly gatewayId: string } | null>;
  readonly getChatToken: () => Promise<string | null>;
  /** The account's bearer; none while signed out. */
  readonly getAccountToken: () => Promise<string | null>;
  readonly controlPlane: Pick<ControlPlaneClient, "setWebChatToken">;
}) {
  /** Hands over the HQ's present one; never fails. */
  async function register(gatewayId: string): Promise<void> {
    const name = `web chat token for ${gatewayId}`;
    try {
      const chatToken = await deps.getChatToken();
      if (!chatToken) return;
      if (await deps.getAccountToken()) {
        await deps.controlPlane.setWebChatToken(gatewayId, chatToken);
      } else {
        console.info(
          `[km] ${name} not registered: no account token; the sign-in heal registers it`,
        );
      }
    } catch (error) {
      const reason = errorMessage(error);
      console.warn(
        `[km] could not register the ${name}; ` +
          `browser pairing will be unavailable until the next enroll: ${reason}`,
      );
    }
  }

  return {
    register,

    /** Before the HQ uses a new one: false when the account must have it but couldn't get it. */
    async upload(chatToken: string): Promise<boolean> {
      const issued = await deps.getIssuedGateway();
      if (!issued) return true;
      if (!(await deps.getAccountToken())) return false;
      await deps.controlPlane.setWebChatToken(issued.gatewayId, chatToken);
      return true;
    },

    /** As `register`, unless the next start replaces the token anyway. */
    async repair(isRotationDue: () => Promise<boolean>): Promise<void> {
      const issued = await deps.getIssuedGateway();
      if (issued && !(await isRotationDue())) await register(issued.gatewayId);
    },
  };
}
