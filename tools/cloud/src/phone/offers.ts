import { type CloudRequest, type Handler, json, type Routes, refuse } from "../server.ts";
import { type Gateway, newId, type Signer, type Store } from "../store.ts";
import type { Switches } from "../switches.ts";

const offerLifetimeMs = 5 * 60_000;

/** An HQ's code for a phone that wants to become a trusted one. It doesn't outlast the program. */
export interface Offer {
  readonly id: string;
  readonly code: string;
  readonly gateway: Gateway;
  readonly expiresAt: number;
  /** The account's phones that need no notice any more. */
  readonly knownSigners: Set<Signer>;
  scan: { readonly id: string; readonly label: string; readonly keyEnding: string } | null;
  isStopped: boolean;
}

export interface PhoneOffers {
  /** For the HQs, which are known by their dial token. */
  readonly routes: Routes;
  /** Those that can still be scanned or answered. */
  open(): Offer[];
}

export function createPhoneOffers(deps: {
  store: Store;
  switches: Switches;
  now: () => number;
}): PhoneOffers {
  const { store, switches, now } = deps;
  const { state } = store;
  let offers: Offer[] = [];

  const unexpired = () => offers.filter(({ expiresAt }) => expiresAt > now());
  const open = () => unexpired().filter(({ isStopped }) => !isStopped);
  const phonesOf = (gateway: Gateway) =>
    state.signers.filter(({ userId, status }) => userId === gateway.userId && status === "active");

  const forHq =
    (work: (gateway: Gateway, request: CloudRequest) => object): Handler =>
    (request) => {
      const gateway = state.gateways.find(
        ({ dialToken, status }) =>
          status === "active" && request.headers.authorization === `Bearer ${dialToken}`,
      );
      if (!gateway) throw refuse(401, "unauthorized");
      if (switches.firstPhonePaused) throw refuse(503, "paused");
      return json(work(gateway, request));
    };

  const create = (gateway: Gateway) => {
    if (switches.tooManyRequests) throw refuse(429, "rate_limited");
    const id = newId("offer");
    const code = `zelk-phone:v1:${id}`;
    const expiresAt = now() + offerLifetimeMs;
    const knownSigners = new Set(phonesOf(gateway));
    offers = [
      ...unexpired(),
      { id, code, gateway, expiresAt, knownSigners, scan: null, isStopped: false },
    ];
    return { offerId: id, qrPayload: code, expiresAt };
  };

  const stop = (gateway: Gateway, { params }: CloudRequest) => {
    const offer = offers.find((offer) => offer.gateway === gateway && offer.id === params.id);
    if (offer) offer.isStopped = true;
    return {};
  };

  const list = (gateway: Gateway) => {
    const own = open().filter((offer) => offer.gateway === gateway);
    const newPhones = phonesOf(gateway).filter((phone) =>
      own.some(({ knownSigners }) => !knownSigners.has(phone)),
    );
    for (const { knownSigners } of own) for (const phone of newPhones) knownSigners.add(phone);
    return {
      approvals: own.flatMap(({ id: offerId, scan }) =>
        scan ? { approvalId: scan.id, offerId, label: scan.label, keyEnding: scan.keyEnding } : [],
      ),
      notices: newPhones.map(({ label, approvedOn = "" }) => ({ label, approvedOn })),
    };
  };

  const decide = (gateway: Gateway, { params, fields }: CloudRequest) => {
    const offer = unexpired().find(
      (offer) => offer.gateway === gateway && offer.scan?.id === params.id,
    );
    if (!offer?.scan) throw refuse(404, "not_found");
    if (offer.isStopped) throw refuse(409, "stopped");
    offer.isStopped = true;
    if (fields.decision !== "allow") return {};
    state.signers.push({
      id: newId("signer"),
      userId: gateway.userId,
      label: offer.scan.label,
      approvedOn: gateway.displayName ?? "",
      status: "active",
    });
    return {};
  };

  return {
    open,
    routes: {
      "POST /v1/hq/phone-offers": forHq(create),
      "DELETE /v1/hq/phone-offers/:id": forHq(stop),
      "GET /v1/hq/phone-approvals": forHq(list),
      "POST /v1/hq/phone-approvals/:id": forHq(decide),
    },
  };
}
