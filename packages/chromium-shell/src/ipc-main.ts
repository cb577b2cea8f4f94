import { EventEmitter } from "node:events";
import type { IpcMain, IpcMainInvokeEvent } from "electron";

type Handler = Parameters<IpcMain["handle"]>[1];

const handlers = new Map<string, Handler>();

const registry = {
  handle(channel, handler) {
    if (handlers.has(channel)) {
      throw new Error(`Attempted to register a second handler for '${channel}'`);
    }
    handlers.set(channel, handler);
  },
  removeHandler(channel) {
    handlers.delete(channel);
  },
} satisfies Partial<IpcMain>;

export const ipcMain = Object.assign(new EventEmitter(), registry);

/** The channels that have a handler, and those that have a listener. */
export const openChannels = () => ({
  answered: [...handlers.keys()],
  heard: ipcMain.eventNames().map(String),
});

export async function answerInvoke(channel: string, event: IpcMainInvokeEvent, args: unknown[]) {
  const handler = handlers.get(channel);
  if (!handler) throw new Error(`No handler registered for '${channel}'`);
  return handler(event, ...args);
}
