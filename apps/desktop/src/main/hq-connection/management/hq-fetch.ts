import { parseHqJson } from "../../../shared/json.ts";
import { type Reader, readAs } from "../../../shared/reader.ts";
import { HqAnswerLostError, HqUnreachableError, OddAnswerError } from "../../lib/failures.ts";
import { isWebPage } from "../../lib/page-answer.ts";
import { quietDelay, quietTimeout } from "../../lib/timers.ts";
import { listenToHqs, watchFetchesTo } from "../wires/wires.ts";

type Headers = Readonly<Record<string, string>>;

/**
 * Fails when an HQ of this computer has ended: any other account may listen at its ports then. Runs
 * before each request and socket that carries a key.
 */
export type AssertHqThere = () => Promise<void>;

/** What a request to an HQ's management interface takes. */
export interface ManagementAccess {
  readonly managementBaseUrl: string;
  readonly managementToken: string;
  /** The relay's credential and the capabilities. */
  readonly headers: Headers;
  /** A remote HQ proves itself by its certificate. */
  readonly assertHqThere?: AssertHqThere;
  /** For a slow way to the HQ: no time limit is shorter. */
  readonly leastPatienceMs?: number;
}

export interface HqRequest {
  readonly method: "GET" | "POST" | "PUT" | "PATCH" | "DELETE";
  readonly body?: unknown;
  readonly headers?: Headers;
  readonly signal?: AbortSignal;
  /** For a read that must not run twice. */
  readonly once?: boolean;
}

/** How long an HQ may take until it begins the answer to a read, and until it says the next of it. */
const SILENCE_LIMIT_MS = 20_000;
/** An HQ that says nothing to anybody for so long is away, whatever it is asked. */
const AWAY_MS = 10_000;

/**
 * A request that carries the HQ's key. When its connection dies, a read is asked again on another
 * one. A change isn't, since it may have been made. It lasts as long as the HQ takes.
 */
export async function askHq(
  hq: ManagementAccess,
  path: string,
  { signal, once = false, ...request }: HqRequest,
): Promise<Response> {
  const silence = new AbortController();
  const signals = signal ? [signal, silence.signal] : [silence.signal];
  const ask = () => askHqOnce(hq, path, { ...request, signal: AbortSignal.any(signals) });
  if (once || request.method !== "GET") {
    const stopListening = whenAllAreSilent(() => silence.abort());
    return ask().finally(stopListening);
  }
  const hqs = listenToHqs();
  const stopWaiting = quietTimeout(() => {
    silence.abort();
    // A busy HQ is silent everywhere. When it has spoken elsewhere, this connection is dead.
    if (hqs.haveSpoken()) hqs.endIfSilent();
  }, SILENCE_LIMIT_MS);
  return askAgainIfLost(ask).finally(stopWaiting);
}

function whenAllAreSilent(giveUp: () => void): () => void {
  const hqs = listenToHqs();
  let stop = quietTimeout(() => {
    if (hqs.isThere()) stop = whenAllAreSilent(giveUp);
    else giveUp();
  }, AWAY_MS);
  return () => stop();
}

/** Without a time limit or a second try. */
export async function askHqOnce(
  hq: ManagementAccess,
  path: string,
  { body, headers, ...rest }: HqRequest,
): Promise<Response> {
  await hq.assertHqThere?.();
  return hqFetch(hq.managementBaseUrl + path, {
    ...rest,
    headers: {
      ...sendable({ ...hq.headers, Authorization: `Bearer ${hq.managementToken}` }),
      ...headers,
    },
    body: JSON.stringify(body),
  });
}

/** How long `fetch` keeps an unused connection, whether or not its network is still there. */
const KEPT_MS = 4000;

/**
 * After a change of network an old connection breaks at the next request or swallows it. So a read
 * is asked once more then, on another connection, and the first answer counts.
 */
export async function askAgainIfLost(ask: () => Promise<Response>): Promise<Response> {
  const first = ask();
  const { promise: isLost, resolve: decide } = Promise.withResolvers<boolean>();
  const stopWaiting = quietTimeout(() => decide(true), KEPT_MS);
  first
    .then(
      () => decide(false),
      (error) => decide(error instanceof HqAnswerLostError),
    )
    .finally(stopWaiting);
  if (!(await isLost)) return first;
  const second = ask();
  // After a short gap in the network the first connection may go on, so it gets a little longer.
  const patient = second.catch(async (error) => {
    await quietDelay(KEPT_MS);
    throw error;
  });
  const answer = Promise.race([patient, first.catch(() => second)]);
  // The other answer is never read, and would keep its connection open.
  const taken = answer.catch(() => undefined);
  for (const each of [first, second]) {
    each.then(async (one) => one !== (await taken) && one.body?.cancel()).catch(() => {});
  }
  return answer;
}

/** The values are secrets, and `fetch` repeats one that it can't send in its error's text. */
export function sendable(headers: Headers): Headers {
  if (Object.values(headers).every((value) => /^[\x20-\x7e]*$/.test(value))) return headers;
  throw new Error("A token has a character that can't be sent. Copy it again.");
}

/**
 * Every request to an HQ. A redirect counts as a failed connection: following it would carry the
 * relay's credential to whatever host it names.
 */
export function hqFetch(address: string, init: RequestInit): Promise<Response> {
  watchFetchesTo(address);
  return fetch(address, { ...init, redirect: "error" }).catch(outOfReach);
}

/**
 * What the HQ answered, once `reader` has checked it; `route` names the request in the log.
 * An HQ answers in JSON. Anything else is the page of a relay or of a network's sign-in.
 */
export async function hqJson<T>(answer: Response, route: string, reader: Reader<T>): Promise<T> {
  const value = parseHqJson(await answerText(answer));
  if (value === undefined) throw elseAnswered();
  return fromHq(value, route, reader);
}

/** More than any chat weighs with its pictures. An answer without end would fill the memory. */
const LONGEST_ANSWER = 256 * 1024 * 1024;

export async function answerText(answer: Response): Promise<string> {
  const decoder = new TextDecoder();
  let text = "";
  try {
    for await (const chunk of chunksOf(answer, () => SILENCE_LIMIT_MS)) {
      text += decoder.decode(chunk, { stream: true });
      if (text.length > LONGEST_ANSWER) throw new Error("The HQ's answer has no end.");
    }
  } catch (error) {
    outOfReach(error as Error);
  }
  return text + decoder.decode();
}

/** An answer piece by piece. Its connection may die in the middle, so it fails after such a silence. */
export async function* chunksOf(
  { body }: Response,
  silenceMs: () => number,
): AsyncGenerator<Uint8Array> {
  const reader = body?.getReader();
  let isSilent = false;
  const giveUp = () => {
    isSilent = true;
    reader?.cancel().catch(() => {});
  };
  try {
    while (reader) {
      const stopWaiting = quietTimeout(giveUp, silenceMs());
      const { value } = await reader.read().finally(stopWaiting);
      if (isSilent) throw new Error("The HQ has gone silent.");
      if (!value) return;
      yield value;
    }
  } finally {
    reader?.cancel().catch(() => {});
  }
}

/** Ends an answer of which only the status counts. Fails when a web page came instead. */
export async function acceptUnread(answer: Response): Promise<void> {
  const text = await answerText(answer).catch(() => "");
  if (isWebPage(text)) throw elseAnswered();
}

const elseAnswered = (cause?: Error) =>
  new HqUnreachableError("HQ is not reachable. Your network may want you to sign in first.", {
    cause,
  });

/** Fails with a sentence for the page when the value as a whole is odd. */
export function fromHq<T>(value: unknown, route: string, reader: Reader<T>): T {
  const result = readAs(`HQ ${route}`, value, reader);
  if (result === undefined) {
    throw new OddAnswerError(
      "HQ sent an answer that this version of orvanta can't read. Update orvanta, then try again.",
    );
  }
  return result;
}

/** No connection was made, or one to somebody else. A certificate that is out of date may be the HQ's own. */
const NEVER_HEARD =
  /ECONNREFUSED|ENOTFOUND|EAI_AGAIN|EHOSTUNREACH|ENETUNREACH|CONNECT_TIMEOUT|CERT_HAS_EXPIRED|CERT_NOT_YET_VALID|unexpected redirect/;

/** Somebody else's certificate, before anything was sent: most often that of a network's sign-in. */
const ELSE_CERTIFIED = /CERT|UNABLE_TO_VERIFY/;

function outOfReach(failure: Error): never {
  const { code, message } = (failure.cause ?? failure) as Error & { readonly code?: string };
  if (NEVER_HEARD.test(`${code} ${message}`)) {
    throw new HqUnreachableError(undefined, { cause: failure });
  }
  if (ELSE_CERTIFIED.test(`${code}`)) throw elseAnswered(failure);
  throw new HqAnswerLostError("HQ did not answer. Try again.", { cause: failure });
}
