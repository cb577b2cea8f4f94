import { randomBytes } from "node:crypto";
import { json, type Routes, refuse, textField } from "../server.ts";
import { newId, type Store } from "../store.ts";
import type { PhoneOffers } from "./offers.ts";

const APPROVAL_CODE = "zelk-approve:v1:";

/** A phone that people play on its page, and tests through the same routes. */
export function phoneRoutes(deps: {
  store: Store;
  offers: PhoneOffers;
  now: () => number;
}): Routes {
  const { store, offers, now } = deps;
  const { state } = store;
  const activeHqs = () => state.gateways.filter(({ status }) => status === "active");
  const openApprovals = () =>
    state.approvals.filter(({ decision, expiresAt }) => decision === "open" && expiresAt > now());
  const unscannedOffers = () => offers.open().filter(({ scan }) => scan === null);

  const scanOffer = (code: string, label: string) => {
    const offer = unscannedOffers().find((offer) => offer.code === code);
    if (!offer) throw refuse(404, "not_found");
    const keyEnding = randomBytes(3).toString("hex").toUpperCase();
    offer.scan = { id: newId("scan"), label, keyEnding };
    return { keyEnding, says: `Answer the question on the Mac. My key ends in ${keyEnding}.` };
  };

  const scanApproval = (approvalId: string) => {
    const approval = openApprovals().find(({ id }) => id === approvalId);
    if (!approval) throw refuse(404, "not_found");
    approval.decision = "approved";
    return { says: `Approved “${approval.label}”.` };
  };

  /** Checks what the relay and the HQ would check when the phone connects. */
  const scanPairing = (code: string) => {
    const { host, chatToken, relayCredential } = JSON.parse(code);
    const hq = activeHqs().find(({ id }) => String(host).startsWith(`${id}.`));
    const pairing = state.pairings.find(
      ({ gatewayId, status, credential }) =>
        gatewayId === hq?.id && status === "active" && credential && credential === relayCredential,
    );
    if (!pairing || chatToken !== hq?.webChatToken) throw refuse(401, "unauthorized");
    return { says: `Connected as “${pairing.deviceLabel}”.` };
  };

  return {
    "GET /operator/phone": () =>
      json({
        offers: unscannedOffers().map(({ code, gateway }) => ({ code, hq: gateway.displayName })),
        approvals: openApprovals().map(({ id, label }) => ({ id, label })),
        hqs: activeHqs().map(({ id, displayName }) => ({ id, name: displayName ?? id })),
      }),

    "POST /operator/phone/scans": (request) => {
      const code = textField(request, "code") ?? "";
      if (code.startsWith("{")) return json(scanPairing(code));
      if (code.startsWith(APPROVAL_CODE)) {
        return json(scanApproval(code.replace(APPROVAL_CODE, "")));
      }
      return json(scanOffer(code, textField(request, "label") ?? ""));
    },

    /** An iPhone needs no code: signed in to the account, it chooses one of its HQs. */
    "POST /operator/phone/hqs/:id": (request) => {
      const hq = activeHqs().find(({ id }) => id === request.params.id);
      if (!hq) throw refuse(404, "not_found");
      state.pairings.push({
        id: newId("pair"),
        gatewayId: hq.id,
        deviceLabel: textField(request, "label") ?? "",
        createdAt: now(),
        status: "active",
      });
      return json({ says: `Connected to “${hq.displayName ?? hq.id}”.` });
    },
  };
}
