import { dialog, shell } from "electron";
import type { BuildInfo } from "../../shared/app.ts";
import { bridge } from "../../shared/bridge-contract.ts";
import { openAddress, openFolder } from "../desktop/open-outside.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

/** What pages ask of the application itself and of the desktop around it. */
export function registerDesktopChannels(
  channels: ChannelRegistry,
  deps: { build: BuildInfo; logsFolder: string },
): void {
  channels.handle(bridge.getVersion, () => deps.build.version);
  channels.handle(bridge.getBuildInfo, () => deps.build);
  channels.handle(bridge.openExternal, (address) => openAddress(address, deps.logsFolder, shell));
  channels.handle(bridge.openPath, (path) => openFolder(path, shell));
  channels.handle(bridge.dialogOpenDirectory, async () => {
    const { filePaths } = await dialog.showOpenDialog({
      properties: ["openDirectory", "createDirectory"],
    });
    return filePaths[0] ?? null;
  });
}
