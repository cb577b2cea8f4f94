import { parseHqJson } from "../../../shared/json.ts";
import { type Reader, readAs } from "../../lib/reader.ts";
import { quietDelay, quietTimeout } from "../../lib/timers.ts";
import {
  HqAnswerLostError,
  HqUnreachableError,
  OddAnswerError,
} from "../../lib/transport-failure.ts";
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
}

export interface HqRequest {
  readonly method: "GET" | "POST" | "PUT" | "PATCH" | "DELETE";
  readonly body?: unknown;
  readonly headers?: Headers;
  readonly signal?: AbortSignal;
}

/** So long an HQ takes at most until it begins its answer: no person would wait longer for a change. */
const SILENCE_LIMIT_MS = { read: 20_000, change: 10_000 };

/**
 * A request that carries the HQ's key. One that only reads is sure to be asked on a living connection;
 * of a change nobody knows what became of it when its connection has died.
 */
export async function askHq(
  hq: ManagementAccess,
  path: string,
  { signal, ...request }: HqRequest,
): Promise<Response> {
  const silence = new AbortController();
  const signals = signal ? [signal, silence.signal] : [silence.signal];
  const ask = () => askHqOnce(hq, path, { ...request, signal: AbortSignal.any(signals) });
  const isRead = request.method === "GET";
  const hqs = listenToHqs();
  const stopWaiting = quietTimeout(
    () => {
      silence.abort();
      // A busy HQ is silent everywhere. One that answers elsewhere has lost this line.
      if (hqs.haveSpoken()) hqs.endIfSilent();
    },
    isRead ? SILENCE_LIMIT_MS.read : SILENCE_LIMIT_MS.change,
  );
  return (isRead ? askAgainIfLost(ask) : ask()).finally(stopWaiting);
}

/** For a read that must not run twice, and for what takes an HQ its time. */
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
      ...(body !== undefined && { "Content-Type": "application/json" }),
      ...headers,
    },
    body: JSON.stringify(body),
  });
}

/** So long `fetch` keeps a connection that nobody uses, whether or not its network is still there. */
const KEPT_MS = 4000;

/**
 * For what only reads. A connection that has ended with its network breaks at the next request or
 * swallows it; then the request goes out once more, on another one, and the first answer counts.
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
  // After a short gap in the network the first connection may go on. Otherwise it is silent for minutes.
  const patient = second.catch(async (error) => {
    await quietDelay(KEPT_MS);
    throw error;
  });
  const answer = Promise.race([patient, first.catch(() => second)]);
  // Unread, the other answer would keep its connection, and the HQ all that it has yet to send.
  const taken = answer.catch(() => undefined);
  for (const each of [first, second]) {
    each.then(async (one) => one !== (await taken) && one.body?.cancel()).catch(() => {});
  }
  return answer;
}

/** `fetch` would repeat a value that it can't send in its error text, and these are secrets. */
export function sendable(headers: Headers): Headers {
  if (Object.values(headers).every((value) => /^[\x20-\x7e]*$/.test(value))) return headers;
  throw new Error("The HQ key holds a character that can't be sent");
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

export async function answerText(answer: Response): Promise<string> {
  const chunks = await Array.fromAsync(chunksOf(answer, SILENCE_LIMIT_MS.read)).catch(outOfReach);
  return new TextDecoder().decode(Buffer.concat(chunks));
}

/** An answer as it comes. Its line may die in the middle, so it fails after a silence of this length. */
export async function* chunksOf({ body }: Response, silenceMs: number): AsyncGenerator<Uint8Array> {
  const reader = body?.getReader();
  let isSilent = false;
  const giveUp = () => {
    isSilent = true;
    reader?.cancel().catch(() => {});
  };
  try {
    while (reader) {
      const stopWaiting = quietTimeout(giveUp, silenceMs);
      const { value } = await reader.read().finally(stopWaiting);
      if (isSilent) throw new Error("The HQ has gone silent.");
      if (!value) return;
      yield value;
    }
  } finally {
    reader?.cancel().catch(() => {});
  }
}

/** Ends an answer whose status says it all. Fails when a page stands in the HQ's place. */
export async function acceptUnread(answer: Response): Promise<void> {
  const text = await answerText(answer).catch(() => "");
  if (isWebPage(text)) throw elseAnswered();
}

/** An HQ sends none: it is a relay's, or that of a network's sign-in. */
export const isWebPage = (text: string): boolean => text.trimStart().startsWith("<");

const elseAnswered = () =>
  new HqUnreachableError("HQ is not reachable. Something else answered in its place.");

/** Fails with a sentence for the page when the value as a whole is odd. */
export function fromHq<T>(value: unknown, route: string, reader: Reader<T>): T {
  const result = readAs(`HQ ${route}`, value, reader);
  if (result === undefined) {
    throw new OddAnswerError("HQ sent an answer that this version of orvanta can't read.");
  }
  return result;
}

/** No connection was made, or one to somebody else. */
const NEVER_HEARD =
  /ECONNREFUSED|ENOTFOUND|EAI_AGAIN|EHOSTUNREACH|ENETUNREACH|CONNECT_TIMEOUT|unexpected redirect/;

function outOfReach(failure: Error): never {
  const { code, message } = (failure.cause ?? failure) as Error & { readonly code?: string };
  if (NEVER_HEARD.test(`${code} ${message}`)) {
    throw new HqUnreachableError(undefined, { cause: failure });
  }
  throw new HqAnswerLostError("HQ did not answer. Try again.", { cause: failure });
}
