import { errorMessage } from "../../lib/error-message.ts";
import { quietDelay, quietTimeout } from "../../lib/timers.ts";
import type { GatewayEndpoint } from "../active-hq/endpoint.ts";
import { askHqOnce, chunksOf } from "../management/hq-fetch.ts";
import { type HqEvent, joinEqual } from "./join-equal.ts";

const RETRY_MS = 5000;
/** An event names what has changed, and no more. */
const LONGEST_LINE = 1_000_000;
/** The pages don't wait longer for an HQ that is slow to open its events. */
const PATIENCE_MS = 1000;
/** For an HQ that has shown that it writes a comment line when nothing happens. Not all do so. */
const SILENCE_LIMIT_MS = 90_000;
const NO_LIMIT_MS = 2 ** 31 - 1;

export type GatewayEventStreamManager = ReturnType<typeof createGatewayEventStreamManager>;

/** One lasting connection to the HQ's events. */
export function createGatewayEventStreamManager(deps: {
  getEndpoint(): Promise<GatewayEndpoint | null>;
  /** The next event waits until this one is handled. */
  onEvent(type: string, data: string): Promise<void>;
  /** Events from before are lost. `isLate`: `restart` has resolved already, without the stream. */
  onOpened(isLate: boolean): void;
}) {
  let current = new AbortController();
  /** The log tells it once: an HQ whose events can't be followed may stay so for days. */
  let toldFailure: string | undefined;

  async function follow(signal: AbortSignal, letGoOn: () => void): Promise<void> {
    let isLate = false;
    const goOn = () => {
      isLate = true;
      endPatience();
      letGoOn();
    };
    const endPatience = quietTimeout(goOn, PATIENCE_MS);
    const opened = () => {
      deps.onOpened(isLate);
      goOn();
    };
    while (!signal.aborted) {
      await read(signal, opened).catch((error) => {
        const failure = errorMessage(error);
        if (signal.aborted || failure === toldFailure) return;
        toldFailure = failure;
        console.warn("[sse] Gateway event stream disconnected:", failure);
      });
      goOn();
      await quietDelay(RETRY_MS, signal);
    }
  }

  async function read(signal: AbortSignal, onOpened: () => void): Promise<void> {
    const endpoint = await deps.getEndpoint();
    if (!endpoint) return;
    const answer = await askHqOnce(endpoint, "/events", { method: "GET", signal });
    if (!answer.ok || !answer.body) return answer.body?.cancel();
    signal.throwIfAborted();
    onOpened();
    let comments = 0;
    // The first one may only greet.
    const limit = () => (comments > 1 ? SILENCE_LIMIT_MS : NO_LIMIT_MS);
    const onComment = () => {
      comments += 1;
    };
    const tell = joinEqual(({ type, data }) => deps.onEvent(type, data), signal);
    for await (const event of hqEvents(chunksOf(answer, limit), onComment)) {
      signal.throwIfAborted();
      toldFailure = undefined;
      tell(event);
    }
  }

  return {
    /**
     * Opens a new connection in place of the current one. Resolves when it is open, has failed or takes
     * too long.
     */
    restart() {
      current.abort();
      current = new AbortController();
      const { signal } = current;
      return new Promise<void>((resolve) => void follow(signal, resolve));
    },
    stop: () => current.abort(),
  };
}

/** An event is one "event:" line and the first "data:" line after it. */
async function* hqEvents(
  body: AsyncIterable<Uint8Array>,
  onComment: () => void,
): AsyncGenerator<HqEvent> {
  let type: string | undefined;
  for await (const line of lines(body)) {
    if (line.startsWith(":")) onComment();
    if (line.startsWith("event:")) {
      type = line.slice("event:".length).trim();
    } else if (line.startsWith("data:") && type) {
      yield { type, data: line.slice("data:".length).trim() };
      type = undefined;
    }
  }
}

async function* lines(body: AsyncIterable<Uint8Array>) {
  const decoder = new TextDecoder();
  let unfinished = "";
  for await (const chunk of body) {
    const parts = (unfinished + decoder.decode(chunk, { stream: true })).split("\n");
    unfinished = parts.pop() ?? "";
    if (unfinished.length > LONGEST_LINE) throw new Error("The HQ's events make no sense.");
    yield* parts;
  }
}
