/** The kinds of bridge method, and the types that the bridge table gives to each side. */

export interface RequestMethod<Args extends readonly unknown[], Answer> {
  readonly kind: "request";
  readonly channel: string;
  readonly types?: { args: Args; answer: Answer };
}

export interface OneWayMethod<Args extends readonly unknown[]> {
  readonly kind: "oneWay";
  readonly channel: string;
  readonly types?: { args: Args };
}

export interface EventMethod<Args extends readonly unknown[]> {
  readonly kind: "event";
  readonly channel: string;
  readonly types?: { args: Args };
}

export const request = <Args extends readonly unknown[], Answer>(
  channel: string,
): RequestMethod<Args, Answer> => ({ kind: "request", channel });

export const oneWay = <Args extends readonly unknown[]>(channel: string): OneWayMethod<Args> => ({
  kind: "oneWay",
  channel,
});

export const event = <Args extends readonly unknown[]>(channel: string): EventMethod<Args> => ({
  kind: "event",
  channel,
});

export type BridgeMethod =
  | RequestMethod<readonly unknown[], unknown>
  | OneWayMethod<readonly unknown[]>
  | EventMethod<readonly unknown[]>;

export interface BridgeTable {
  readonly [method: string]: BridgeMethod | BridgeTable;
}

/** The object that a page gets, made from a table. */
export type ApiOf<Table> = {
  readonly [Name in keyof Table]: Table[Name] extends { kind: string }
    ? MethodOf<Table[Name]>
    : ApiOf<Table[Name]>;
};

export type MethodOf<Method> =
  Method extends RequestMethod<infer Args, infer Answer>
    ? (...args: Args) => Promise<Answer>
    : Method extends OneWayMethod<infer Args>
      ? (...args: Args) => void
      : Method extends EventMethod<infer Args>
        ? (callback: (...args: Args) => void) => () => void
        : never;

export type ArgsOf<Method> = Method extends { readonly types?: { args: infer Given } }
  ? Given extends readonly unknown[]
    ? Given
    : never
  : never;
