type Progress =
  | { readonly state: "waiting"; readonly qr: string }
  | { readonly state: "linked"; readonly keys: Readonly<Record<string, string>> }
  | { readonly state: "expired" };

export interface LinkService {
  /** Answers the id of a new pairing. */
  begin(): Promise<string>;
  progress(id: string): Promise<Progress>;
  /** Nobody waits for this: a pairing that isn't ended runs out by itself. */
  end(id: string): void;
}

const ANSWER_MS = 10_000;

/** The side of a pairing that tools/cloud plays. */
export function openLinkService(signal: AbortSignal): LinkService {
  const address = process.env.ORVANTA_WHATSAPP_URL;
  if (!address) {
    throw new Error("This build can't link a real WhatsApp account, and no stand-in is set.");
  }

  async function ask<Answer>(method: string, path: string): Promise<Answer> {
    const response = await fetch(`${address}${path}`, {
      method,
      signal: AbortSignal.any([signal, AbortSignal.timeout(ANSWER_MS)]),
    }).catch(() => null);
    if (!response) throw new Error(`The stand-in for WhatsApp doesn't answer at ${address}.`);
    if (!response.ok) throw new Error(`The stand-in for WhatsApp refused (${response.status}).`);
    return (await response.json()) as Answer;
  }

  return {
    begin: async () => (await ask<{ id: string }>("POST", "/pairings")).id,
    progress: (id) => ask("GET", `/pairings/${id}`),
    end: (id) => void fetch(`${address}/pairings/${id}`, { method: "DELETE" }).catch(() => {}),
  };
}
