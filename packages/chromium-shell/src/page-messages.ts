import { randomUUID } from "node:crypto";
import type { WebPreferences } from "electron";
import { createBatch } from "./batch.ts";
import type { Session } from "./chromium/connection.ts";
import type { FromPage, ToPage } from "./page/messages.ts";
import { createPieces, type Pieces } from "./page/pieces.ts";
import { pageSource, preloadSource } from "./page/source.ts";

const PRELOAD_WORLD = "preload";
/** Four frames of the screen: a call costs the browser far more than the messages in it. */
const BATCH_MS = 66;
const RECEIVER = "receiveFromMain";

/** Sends to the preload script's world of one document; when that has gone the message is lost. */
export type Send = (message: ToPage) => void;

/** Has the preload script run in every document of the page, and carries messages from and to it. */
export async function openPageMessages(
  page: Session,
  preferences: WebPreferences,
  receive: (message: FromPage, answer: Send) => void,
): Promise<Send> {
  const binding = `tell-${randomUUID()}`;
  const settings = {
    binding,
    receiver: RECEIVER,
    greeting: `greet-${randomUUID()}`,
    opening: `open-${randomUUID()}`,
    process: {
      argv: [process.execPath, "--type=renderer", ...(preferences.additionalArguments ?? [])],
      contextIsolated: true,
      platform: process.platform,
      versions: { ...process.versions },
    },
  };

  let document: { context: number; pieces: Pieces; send: Send } | undefined;
  const openDocument = (context: number) => {
    const pieces = createPieces();
    const deliver = (messages: ToPage[]) => {
      for (const piece of pieces.cut(messages)) {
        page
          .send("Runtime.evaluate", {
            expression: `${RECEIVER}(${JSON.stringify(piece)})`,
            contextId: context,
            silent: true,
          })
          .catch(() => {});
      }
    };
    const batch = createBatch(deliver, BATCH_MS);
    const send: Send = (message) => {
      if (document?.send === send) batch(message, message.type !== "event");
    };
    return { context, pieces, send };
  };

  page.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
    if (name !== binding) return;
    if (payload === "ready") document = openDocument(executionContextId);
    else if (document?.context === executionContextId) {
      const message = document.pieces.join(payload) as FromPage | undefined;
      if (message) receive(message, document.send);
    }
  });

  await Promise.all([
    page.send("Runtime.enable"),
    // It also has the browser find the places in the code of every new error, for which it reads the
    // whole script again. Nobody asks here for that; the error's own stack stays as it is.
    page.send("Runtime.setMaxCallStackSizeToCapture", { size: 0 }),
    page.send("Runtime.addBinding", { name: binding, executionContextName: PRELOAD_WORLD }),
    page.send("Page.addScriptToEvaluateOnNewDocument", { source: pageSource(settings) }),
    page.send("Page.addScriptToEvaluateOnNewDocument", {
      source: preloadSource(settings, preferences.preload),
      worldName: PRELOAD_WORLD,
    }),
  ]);

  return (message) => document?.send(message);
}
