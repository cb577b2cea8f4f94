/*
 * Finds out whether an account has, apart from one given HQ, neither an active phone nor another
 * active HQ, and if so puts a warning above a dialog's own detail text.
 */
import type { MessageBoxOptions } from "electron";
import type { ControlPlaneClient } from "./control-plane-client.ts";

const LAST_HQ_GUARD_LINE = "Add your phone first, or you will need support to add an HQ again.";

/** Without a phone and another HQ nobody could approve the next one. In doubt the user is warned. */
export async function isLastHqWithoutPhone(
  client: Pick<ControlPlaneClient, "listGateways" | "listSigners">,
  gatewayId: string,
): Promise<boolean> {
  try {
    // Both lists are needed for a "no": if either request fails, the `catch` answers true.
    const [gateways, signers] = await Promise.all([client.listGateways(), client.listSigners()]);
    const hasPhone = signers.some(({ status }) => status === "active");
    const hasOtherHq = gateways.some(
      (gateway) => gateway.gatewayId !== gatewayId && gateway.status === "active",
    );
    return !hasPhone && !hasOtherHq;
  } catch {
    return true;
  }
}

export function withLastHqGuard(dialog: MessageBoxOptions, isLastHq: boolean): MessageBoxOptions {
  return isLastHq ? { ...dialog, detail: `${LAST_HQ_GUARD_LINE}\n\n${dialog.detail}` } : dialog;
}
