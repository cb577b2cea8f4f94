import { useEffect, useState } from "react";
import { isPairedPhone } from "../../../shared/phones.ts";
import { api } from "../../lib/api.ts";

const DEVICE_POLL_MS = 3000;

export interface ConnectedPhone {
  readonly label: string;
  readonly connectedAt: string;
}

/**
 * Watches for the first phone that is paired with this HQ. One may reach it as soon as it has scanned
 * a code: while the user has yet to answer whether it may manage the account, it doesn't count.
 */
export function usePhonePairing(): ConnectedPhone | null {
  const [phone, setPhone] = useState<ConnectedPhone | null>(null);
  useEffect(() => {
    let isShown = true;
    const poll = async () => {
      const devices = await api.devicesList().catch(() => []);
      const found = devices.find(isPairedPhone);
      const isAsked = found !== undefined && (await hasPhoneApproval());
      if (!isShown) return;
      const connectedAt = new Date().toISOString();
      if (found && !isAsked) setPhone({ label: found.label || "Your iPhone", connectedAt });
      else timer = setTimeout(poll, DEVICE_POLL_MS);
    };
    let timer = setTimeout(poll, DEVICE_POLL_MS);
    return () => {
      isShown = false;
      clearTimeout(timer);
    };
  }, []);
  return phone;
}

/** An HQ that doesn't tell is asked again. */
const hasPhoneApproval = (): Promise<boolean> =>
  api.phoneApprovalsList().then(
    (list) => list !== null && list.approvals.length > 0,
    () => true,
  );
