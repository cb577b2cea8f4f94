import { randomBytes } from "node:crypto";
import { type CloudRequest, json, type Routes, refuse } from "./server.ts";
import { newId } from "./store.ts";

const CODES = 6;
const CODE_MS = 20_000;

interface Pairing {
  readonly id: string;
  /** The number of the code that is shown follows from it. */
  startedAt: number;
  keys?: Readonly<Record<string, string>>;
}

/** Plays the linking of a device: a few codes, one after another, and the phone that scans one. */
export function whatsAppRoutes(now: () => number): Routes {
  const pairings = new Map<string, Pairing>();
  const codeOf = ({ startedAt }: Pairing) => Math.floor((now() - startedAt) / CODE_MS) + 1;
  const isWaiting = (pairing: Pairing) => !pairing.keys && codeOf(pairing) <= CODES;

  function named({ params: { id = "" } }: CloudRequest, fits = (_: Pairing) => true): Pairing {
    const pairing = pairings.get(id);
    if (!pairing || !fits(pairing)) throw refuse(404, "not_found");
    return pairing;
  }

  return {
    "POST /whatsapp/pairings": () => {
      const id = newId("link");
      pairings.set(id, { id, startedAt: now() });
      return json({ id });
    },
    "GET /whatsapp/pairings/:id": (request) => {
      const pairing = named(request);
      if (pairing.keys) return json({ state: "linked", keys: pairing.keys });
      if (!isWaiting(pairing)) return json({ state: "expired" });
      return json({ state: "waiting", qr: `orvanta-stand-in,${pairing.id},${codeOf(pairing)}` });
    },
    "DELETE /whatsapp/pairings/:id": (request) => json(pairings.delete(named(request).id)),

    "GET /operator/whatsapp": () =>
      json(
        [...pairings.values()].filter(isWaiting).map((one) => ({ id: one.id, code: codeOf(one) })),
      ),
    "POST /operator/whatsapp/:id/next-code": (request) => {
      named(request, isWaiting).startedAt -= CODE_MS;
      return json({});
    },
    "POST /operator/whatsapp/:id/scan": (request) => {
      const key = () => randomBytes(32).toString("base64");
      named(request, isWaiting).keys = { identity: key(), session: key() };
      return json({});
    },
  };
}
