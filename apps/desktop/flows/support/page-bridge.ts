import type { Page } from "playwright-core";
import type { bridge } from "../../src/shared/bridge-contract.ts";
import type { ApiOf, EventMethod } from "../../src/shared/bridge-kinds.ts";

type Table = typeof bridge;
type EventName = {
  [Name in keyof Table]: Table[Name] extends EventMethod<infer _Args> ? Name : never;
}[keyof Table];
type EventArgs<Name extends EventName> = Table[Name] extends EventMethod<infer Args> ? Args : never;

export type PageBridge = Omit<ApiOf<Table>, EventName> & {
  /** Collects what an event brings from now on; the answer reads what came so far. */
  listen<Name extends EventName>(name: Name): Promise<() => Promise<EventArgs<Name>[]>>;
};

/** The bridge of a page, callable from a test; a call fails with what it fails with on the page. */
export function bridgeOf(page: Page): PageBridge {
  const listen = async (name: EventName) => {
    const seen = await page.evaluateHandle((name) => {
      const seen: unknown[][] = [];
      window.api[name]((...args: unknown[]) => void seen.push(args));
      return seen;
    }, name);
    return () => seen.jsonValue();
  };
  return methods(page, [], { listen }) as PageBridge;
}

/** Each property is a method and, for a group like `plugins`, the way to more of them. */
function methods(page: Page, path: readonly string[], own: object = {}): unknown {
  const call = async (...args: unknown[]) => {
    const answer = await page.evaluate(callMethod, { path, args });
    if ("failure" in answer) throw Object.assign(new Error(), answer.failure);
    return answer.value;
  };
  return new Proxy(call, {
    get: (_call, name) => {
      // An async function that answers the bridge looks whether it is a promise.
      if (name === "then") return undefined;
      return Reflect.get(own, name) ?? methods(page, [...path, String(name)]);
    },
  });
}

/** Runs in the page. */
async function callMethod({ path, args }: { path: readonly string[]; args: unknown[] }) {
  const method = path.reduce<unknown>(
    (owner, name) => Reflect.get(Object(owner), name),
    window.api,
  ) as (...args: unknown[]) => unknown;
  try {
    return { value: await method(...args) };
  } catch (failure) {
    return { failure };
  } finally {
    // The DevTools hold a settled promise weakly. Among the page's own work, which the same batch of
    // answers sets off, it can be collected before they have read it: so it settles in its own task.
    await scheduler.postTask(() => {});
  }
}
