import type { ArgsOf, OneWayMethod, RequestMethod } from "../../shared/bridge-kinds.ts";
import { isAbsence, type Outcome } from "../../shared/failure-kinds.ts";
import { failureKind, toldFailure } from "../hq-connection/management/told-failure.ts";
import { logFailure, noteSuccess } from "./failure-log.ts";
import { mainWindowRefusals } from "./main-window-refusals.ts";

/** The page that calls. */
export interface PageSender {
  readonly id: number;
}

export interface ChannelCall {
  readonly sender: PageSender;
}

/** The part of the shell's own registry that the application uses. */
export interface RawChannels {
  handle(channel: string, handler: (call: ChannelCall, ...args: unknown[]) => unknown): void;
  on(channel: string, listener: (call: ChannelCall, ...args: unknown[]) => void): void;
}

export type Asked = RequestMethod<readonly unknown[], unknown>;

export type Answer<Method extends Asked> = NonNullable<Method["types"]>["answer"];

export type ChannelRegistry = ReturnType<typeof createChannelRegistry>;

const COMPANION_IPC_REFUSED = "Not allowed from the Pet window.";

/**
 * The one door for calls from pages. It refuses the companion window's page everywhere and any page
 * but the main window's on the channels of `mainWindowRefusals`, so a handler never has to ask.
 * And a handler may fail as it likes: the page gets one sentence, the log the rest.
 */
export function createChannelRegistry(deps: {
  raw: RawChannels;
  isCompanionSender: (sender: PageSender) => boolean;
  isMainWindowSender: (sender: PageSender) => boolean;
  /** The HQ was away when a page asked for something. */
  onAbsence?: () => void;
}) {
  let underWay = 0;
  function handle<Method extends Asked>(
    method: Method,
    handler: (...args: ArgsOf<Method>) => Answer<Method> | Promise<Answer<Method>>,
  ): void {
    const refusal = mainWindowRefusals.get(method.channel);
    deps.raw.handle(method.channel, ({ sender }, ...args) =>
      outcomeOf(method.channel, args, async () => {
        if (deps.isCompanionSender(sender)) throw new Error(COMPANION_IPC_REFUSED);
        if (refusal && !deps.isMainWindowSender(sender)) return refusal();
        underWay += 1;
        try {
          return await handler(...(args as ArgsOf<Method>));
        } catch (error) {
          if (isAbsence(failureKind(error))) deps.onAbsence?.();
          throw error;
        } finally {
          underWay -= 1;
        }
      }),
    );
  }
  return {
    /** A page waits for an answer: a deployment, a pairing or the making of an HQ is one long call. */
    isAnswering: () => underWay > 0,
    handle,
    /** The other way round: for what only the companion window's page may say. */
    onCompanion: (method: OneWayMethod<[]>, listener: () => void): void =>
      deps.raw.on(method.channel, ({ sender }) => {
        if (deps.isCompanionSender(sender)) listener();
      }),
    on: <Method extends OneWayMethod<readonly unknown[]>>(
      method: Method,
      listener: (...args: ArgsOf<Method>) => void,
    ): void =>
      deps.raw.on(method.channel, ({ sender }, ...args) => {
        if (!deps.isCompanionSender(sender)) listener(...(args as ArgsOf<Method>));
      }),
  };
}

/** For the page one sentence, for the log the rest. */
export async function outcomeOf<Value>(
  channel: string,
  args: readonly unknown[],
  handle: () => Promise<Value>,
): Promise<Outcome<Value>> {
  try {
    const value = await handle();
    noteSuccess(channel, args);
    return { value };
  } catch (error) {
    // The page began anew meanwhile, and asks again if it must.
    if (failureKind(error) !== "superseded") logFailure(channel, args, error);
    return { failure: toldFailure(error) };
  }
}
