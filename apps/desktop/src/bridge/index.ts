import { exposeClerkBridge } from "@clerk/electron/preload";
import { contextBridge, ipcRenderer } from "electron";
import { ACCOUNT_KEY_ARG, COMPANION_WINDOW_ARG } from "../shared/app.ts";
import { bridge, companionBridge } from "../shared/bridge-contract.ts";
import { testLabelFromArgv } from "../shared/test-label.ts";
import { buildBridge } from "./build-bridge.ts";

if (process.argv.includes(COMPANION_WINDOW_ARG)) {
  contextBridge.exposeInMainWorld("api", buildBridge(companionBridge, ipcRenderer));
} else {
  exposeClerkBridge();
  contextBridge.exposeInMainWorld("api", {
    ...buildBridge(bridge, ipcRenderer),
    testLabel: testLabelFromArgv(process.argv),
    accountKey: argument(ACCOUNT_KEY_ARG),
  });
}

function argument(name: string): string {
  return process.argv.find((each) => each.startsWith(name))?.slice(name.length) ?? "";
}
