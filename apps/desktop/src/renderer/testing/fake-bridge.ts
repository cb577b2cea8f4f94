import type { BridgeApi } from "../../shared/bridge-api.ts";
import { bridge } from "../../shared/bridge-contract.ts";
import type { BridgeMethod, BridgeTable } from "../../shared/bridge-kinds.ts";
import type { FailureKind } from "../../shared/failure-kinds.ts";

type Events = {
  [Name in keyof BridgeApi]: BridgeApi[Name] extends (callback: never) => () => void ? Name : never;
}[keyof BridgeApi];

type Payload<Name extends keyof BridgeApi> = BridgeApi[Name] extends (
  callback: (...args: infer Args) => void,
) => () => void
  ? Args
  : never;

type Callback = (...args: readonly unknown[]) => void;

export interface FakeBridge {
  readonly api: BridgeApi;
  /** Every request and one-way message, as [method, ...arguments]. */
  readonly calls: readonly (readonly [method: string, ...args: unknown[]])[];
  /** Pushes to the page what the main process would. */
  emit<Name extends Events>(event: Name, ...payload: Payload<Name>): void;
}

/** A bridge for tests: it answers what the test gives it and refuses every other request. */
export function fakeBridge(answers: Partial<BridgeApi> = {}): FakeBridge {
  const calls: [string, ...unknown[]][] = [];
  const listeners = new Map<string, Set<Callback>>();

  const fakeMethod = (name: string, { kind }: BridgeMethod, answer: unknown) => {
    if (kind === "event") {
      const registered = new Set<Callback>();
      listeners.set(name, registered);
      return (callback: Callback) => {
        registered.add(callback);
        return () => registered.delete(callback);
      };
    }
    return (...args: unknown[]) => {
      calls.push([name, ...args]);
      if (typeof answer === "function") return answer(...args);
      if (kind !== "oneWay")
        return Promise.reject(new Error(`The test gives no answer to ${name}`));
    };
  };

  const fakeTable = (table: BridgeTable, script: Readonly<Record<string, unknown>>): object =>
    Object.fromEntries(
      Object.entries(table).map(([name, entry]) => [
        name,
        isMethod(entry)
          ? fakeMethod(name, entry, script[name])
          : fakeTable(entry, (script[name] ?? {}) as Readonly<Record<string, unknown>>),
      ]),
    );

  return {
    api: { testLabel: null, accountKey: "", ...fakeTable(bridge, answers) } as BridgeApi,
    calls,
    emit(event, ...payload) {
      for (const callback of listeners.get(event) ?? []) callback(...payload);
    },
  };
}

const isMethod = (entry: BridgeMethod | BridgeTable): entry is BridgeMethod =>
  typeof entry.kind === "string";

/** The same, put in place as the page's own bridge. */
export function installFakeBridge(answers: Partial<BridgeApi> = {}): FakeBridge {
  const fake = fakeBridge(answers);
  Object.assign(globalThis, { window: globalThis, api: fake.api });
  return fake;
}

/** How a call fails. */
export const failure = (message: string, kind?: FailureKind): Error =>
  Object.assign(new Error(message), { kind });

/** The HQ may have done what was asked. */
export const answerLost = (): Error => failure("HQ did not answer. Try again.", "hqAnswerLost");

/** The HQ has said no. */
export const refuse = (sentence: string): Promise<never> => Promise.reject(failure(sentence));
