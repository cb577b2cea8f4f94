import type { BridgeEnd, createBridgeEnd } from "./context-bridge.ts";
import type { watchLinks } from "./links.ts";
import type { FromPage, ToPage } from "./messages.ts";
import type { createPieces } from "./pieces.ts";
import type { createWire } from "./wire.ts";

export interface PreloadSettings {
  /** The name of the function through which the preload script's world reaches the main process. */
  binding: string;
  /** The name of the function through which the main process reaches that world. */
  receiver: string;
  /** The names of the events by which the page's own world reaches the preload script's. */
  greeting: string;
  opening: string;
  process: {
    argv: string[];
    contextIsolated: boolean;
    platform: string;
    versions: NodeJS.ProcessVersions;
  };
}

type Listener = (event: { sender: unknown }, ...args: unknown[]) => void;
type Script = (
  require: (id: string) => unknown,
  process: object,
  module: object,
  exports: object,
) => void;

/**
 * Sets the preload script's world up and runs the script in it.
 *
 * The function is sent into pages as source text and refers to nothing outside itself.
 */
export function runPreload(
  parts: {
    createPieces: typeof createPieces;
    createWire: typeof createWire;
    createBridgeEnd: typeof createBridgeEnd;
    watchLinks: typeof watchLinks;
  },
  settings: PreloadSettings,
  script: Script,
) {
  const world = globalThis as unknown as Record<string, unknown>;
  const post = world[settings.binding] as (text: string) => void;
  delete world[settings.binding];
  const pieces = parts.createPieces();
  const tell = (message: FromPage) => {
    for (const piece of pieces.cut(message)) post(piece);
  };

  const wire = parts.createWire();
  const listeners = new Map<string, Listener[]>();
  const calls = new Map<
    number,
    { resolve: (value: unknown) => void; reject: (error: Error) => void }
  >();
  let lastCall = 0;

  const ipcRenderer = {
    on(channel: string, listener: Listener) {
      listeners.set(channel, [...(listeners.get(channel) ?? []), listener]);
      return ipcRenderer;
    },
    removeListener(channel: string, listener: Listener) {
      const rest = [...(listeners.get(channel) ?? [])];
      const at = rest.lastIndexOf(listener);
      if (at >= 0) rest.splice(at, 1);
      listeners.set(channel, rest);
      return ipcRenderer;
    },
    send: (channel: string, ...args: unknown[]) =>
      tell({ type: "send", channel, args: wire.encode(args) }),
    async invoke(channel: string, ...args: unknown[]) {
      const id = ++lastCall;
      const text = wire.encode(args);
      return new Promise((resolve, reject) => {
        calls.set(id, { resolve, reject });
        tell({ type: "invoke", id, channel, args: text });
      });
    },
  };

  const receive = (message: ToPage) => {
    if (message.type === "event") {
      const args = wire.decode(message.args) as unknown[];
      for (const listener of listeners.get(message.channel) ?? []) {
        // A listener that throws is reported and keeps neither the others nor later messages away.
        try {
          listener({ sender: ipcRenderer }, ...args);
        } catch (error) {
          reportError(error);
        }
      }
      return;
    }
    const call = calls.get(message.id);
    calls.delete(message.id);
    if (message.type === "answer") call?.resolve(wire.decode(message.value));
    else call?.reject(new Error(message.message));
  };
  world[settings.receiver] = (piece: string) =>
    (pieces.join(piece) as ToPage[] | undefined)?.forEach(receive);

  let bridge: BridgeEnd | undefined;
  const openBridge = () => {
    const channel = new EventTarget();
    const end = parts.createBridgeEnd(channel, "preload", () => {});
    document.dispatchEvent(new FocusEvent(settings.greeting, { relatedTarget: channel }));
    return end;
  };
  const contextBridge = {
    exposeInMainWorld(key: string, api: unknown) {
      bridge ??= openBridge();
      bridge.expose(key, api);
    },
  };

  const electron = { ipcRenderer, contextBridge };
  const require = (id: string) => {
    if (id === "electron" || id === "electron/renderer") return electron;
    throw new Error(`module not found: ${id}`);
  };

  post("ready");
  try {
    const module = { exports: {} };
    script(
      require,
      { ...settings.process, type: "renderer", sandboxed: true, env: {} },
      module,
      module.exports,
    );
  } catch (error) {
    console.error("Unable to load the preload script", error);
  }

  parts.watchLinks(settings.opening, tell);
  // The browser has no keys for them in an application's window.
  addEventListener("keydown", ({ key, ctrlKey, repeat, defaultPrevented }) => {
    if (repeat || defaultPrevented) return;
    if (key === "F11") tell({ type: "menuKey", role: "togglefullscreen" });
    if (key === "q" && ctrlKey) tell({ type: "menuKey", role: "quit" });
  });
  // The browser asks before it closes the window only when the page wants to be asked.
  addEventListener("beforeunload", (event) => event.preventDefault());
}
