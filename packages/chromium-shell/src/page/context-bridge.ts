/**
 * The two ends of the context bridge. The preload script and the page run in worlds of their own
 * that share no JavaScript objects, only the document's. One event target, known to the two ends
 * alone, carries the calls: the browser clones an event's detail from world to world.
 *
 * All functions here are sent into pages as source text and refer to nothing outside themselves.
 */

/** What crosses in place of a function or a promise. */
type Reference = { kind: "function" | "promise"; id: number };
type Parcel = { value: unknown; references?: true };
type Request =
  | { type: "expose"; key: string; api: Parcel }
  | { type: "call"; id: number; args: Parcel }
  | { type: "settle"; id: number; failed: boolean; value: Parcel }
  | { type: "forget"; id: number };
type Reply = { failed: boolean; value: Parcel };

export interface BridgeEnd {
  /** Publishes an object in the other world. */
  expose(key: string, api: unknown): void;
}

/** Runs alike in both worlds; `publish` is what an end does with an object that it is offered. */
export function createBridgeEnd(
  channel: EventTarget,
  side: "page" | "preload",
  publish: (key: string, api: unknown) => void,
): BridgeEnd {
  const REFERENCE = "$reference";
  const { apply } = Reflect;
  // A page may replace these later; the bridge keeps the originals.
  const { dispatchEvent } = EventTarget.prototype;
  const Event = CustomEvent;
  const other = side === "page" ? "preload" : "page";

  let lastId = 0;
  const offered = new Map<number, unknown>();
  const idsOfFunctions = new WeakMap<object, number>();
  const waiting = new Map<
    number,
    { resolve: (value: unknown) => void; reject: (reason: unknown) => void }
  >();
  const proxies = new Map<number, WeakRef<object>>();
  const collected = new FinalizationRegistry<number>((id) => {
    // The same function may have come again meanwhile, and has a new proxy then.
    if (proxies.get(id)?.deref()) return;
    proxies.delete(id);
    request({ type: "forget", id });
  });

  /** A detail that holds something uncloneable arrives as null. */
  const refuse = (): never => {
    throw new Error("An object could not be cloned.");
  };

  const holdsReference = (value: unknown): boolean => {
    if (typeof value === "function" || value instanceof Promise) return true;
    if (typeof value !== "object" || value === null) return false;
    if (Array.isArray(value)) return value.some(holdsReference);
    const prototype = Object.getPrototypeOf(value);
    if (prototype !== null && prototype !== Object.prototype) return false;
    return Object.values(value).some(holdsReference);
  };

  const refer = (value: unknown): unknown => {
    if (typeof value === "function") {
      const id = idsOfFunctions.get(value) ?? ++lastId;
      idsOfFunctions.set(value, id);
      offered.set(id, value);
      return { [REFERENCE]: { kind: "function", id } satisfies Reference };
    }
    if (value instanceof Promise) {
      const id = ++lastId;
      const settle = (failed: boolean) => (value: unknown) => {
        const reply = request({ type: "settle", id, failed, value: pack(value) });
        if (reply.failed) request({ type: "settle", id, failed: true, value: reply.value });
      };
      value.then(settle(false), settle(true));
      return { [REFERENCE]: { kind: "promise", id } satisfies Reference };
    }
    if (typeof value !== "object" || value === null) return value;
    if (Array.isArray(value)) return value.map(refer);
    const prototype = Object.getPrototypeOf(value);
    if (prototype !== null && prototype !== Object.prototype) return value;
    return Object.fromEntries(Object.entries(value).map(([key, field]) => [key, refer(field)]));
  };

  const pack = (value: unknown): Parcel =>
    holdsReference(value) ? { value: refer(value), references: true } : { value };

  const proxyOf = (id: number) => {
    const known = proxies.get(id)?.deref();
    if (known) return known;
    const proxy = (...args: unknown[]) => {
      const reply = request({ type: "call", id, args: pack(args) });
      const value = unpack(reply.value);
      if (reply.failed) throw value;
      return value;
    };
    proxies.set(id, new WeakRef(proxy));
    collected.register(proxy, id);
    return proxy;
  };

  const revive = (value: unknown): unknown => {
    if (typeof value !== "object" || value === null) return value;
    if (Array.isArray(value)) return value.map(revive);
    if (REFERENCE in value) {
      const { kind, id } = value[REFERENCE] as Reference;
      if (kind === "function") return proxyOf(id);
      return new Promise((resolve, reject) => waiting.set(id, { resolve, reject }));
    }
    const prototype = Object.getPrototypeOf(value);
    if (prototype !== Object.prototype) return value;
    return Object.fromEntries(Object.entries(value).map(([key, field]) => [key, revive(field)]));
  };

  const unpack = (parcel: Parcel) => (parcel.references ? revive(parcel.value) : parcel.value);

  /** Most calls answer nothing, which is said by cancelling their event: it saves a second one. */
  const NOTHING: Reply = { failed: false, value: { value: undefined } };
  let reply: Reply | null;
  const request = (request: Request): Reply => {
    reply = null;
    const event = new Event(other, { detail: request, cancelable: true });
    return apply(dispatchEvent, channel, [event]) ? (reply ?? refuse()) : NOTHING;
  };

  const answer = (request: Request): unknown => {
    switch (request.type) {
      case "expose":
        return publish(request.key, unpack(request.api));
      case "call": {
        const target = offered.get(request.id);
        if (typeof target !== "function") throw new Error("The function is gone.");
        return target(...(unpack(request.args) as unknown[]));
      }
      case "settle": {
        const promise = waiting.get(request.id);
        waiting.delete(request.id);
        promise?.[request.failed ? "reject" : "resolve"](unpack(request.value));
        return undefined;
      }
      case "forget":
        offered.delete(request.id);
        return undefined;
    }
  };

  channel.addEventListener(side, (event) => {
    let outcome: Reply;
    try {
      const { detail } = event as CustomEvent<Request | null>;
      const value = answer(detail ?? refuse());
      if (value === undefined) return event.preventDefault();
      outcome = { failed: false, value: pack(value) };
    } catch (error) {
      outcome = { failed: true, value: pack(error) };
    }
    apply(dispatchEvent, channel, [new Event(`${other} reply`, { detail: outcome })]);
  });
  channel.addEventListener(`${side} reply`, (event) => {
    reply = (event as CustomEvent<Reply | null>).detail;
  });

  return {
    expose: (key, api) => {
      const reply = request({ type: "expose", key, api: pack(api) });
      if (reply.failed) throw unpack(reply.value);
    },
  };
}

/** The page's end: waits for the preload script's channel and publishes what comes through it. */
export function openPageEnd(createEnd: typeof createBridgeEnd, greeting: string) {
  const freeze = (value: unknown): unknown => {
    if (typeof value === "object" && value !== null && !ArrayBuffer.isView(value)) {
      Object.values(value).forEach(freeze);
    }
    return Object.freeze(value);
  };
  const publish = (key: string, api: unknown) => {
    if (key in window) {
      throw new Error("Cannot bind an API on top of an existing property on the window object");
    }
    Object.defineProperty(window, key, { value: freeze(api), enumerable: true });
  };
  const greet = (event: Event) => {
    const channel = (event as FocusEvent).relatedTarget;
    if (channel) createEnd(channel, "page", publish);
  };
  document.addEventListener(greeting, greet, { once: true });
}
