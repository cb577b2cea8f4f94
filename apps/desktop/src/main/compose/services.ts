import type { HqConnection } from "../hq-connection/hq-connection.ts";
import type { SecretStoreRecovery } from "../hq-lifecycle/secrets/recovery/recovery.ts";
import type { PushToPage } from "../lib/push-to-page.ts";
import type { ReadyUpdate } from "../update/ready-update.ts";
import type { Companion } from "../window/companion-window.ts";
import type { MainWindow } from "../window/main-window.ts";
import type { createAccountServices } from "./account.ts";
import type { createChatTokenRepair } from "./chat-token.ts";
import type { connectControlPlane } from "./control-plane.ts";
import type { openDataHome } from "./data-home.ts";
import type { createHqChoiceServices } from "./hq-choice.ts";
import type { watchHq } from "./hq-watch.ts";
import type { superviseLocalHq } from "./local-hq.ts";
import type { createOwnHqServices } from "./own-hq.ts";
import type { createPhoneServices } from "./phones.ts";
import type { createQuitServices } from "./quit.ts";
import type { createSetupServices } from "./setup.ts";
import type { createDesktopTray } from "./tray.ts";
import type { collectUsageData } from "./usage-data.ts";

/**
 * The lasting services by the names under which they know one another, in the order in which they are
 * built. These run by themselves, and each picks what it needs of those before it.
 */
export interface Running {
  readonly mainWindow: MainWindow;
  readonly companion: Companion;
  readonly push: PushToPage;
  readonly scriptFolder: string;
  readonly keychainOpened: (wasSignedIn: boolean) => Promise<boolean>;

  readonly home: Awaited<ReturnType<typeof openDataHome>>;
  readonly controlPlane: ReturnType<typeof connectControlPlane>;
  readonly usage: ReturnType<typeof collectUsageData>;

  readonly localHq: Awaited<ReturnType<typeof superviseLocalHq>>;
  readonly connection: HqConnection;
  readonly account: ReturnType<typeof createAccountServices>;

  readonly tray: ReturnType<typeof createDesktopTray>;
  readonly watch: ReturnType<typeof watchHq>;
  readonly recovery: SecretStoreRecovery;
  readonly setup: ReturnType<typeof createSetupServices>;
  readonly chatToken: ReturnType<typeof createChatTokenRepair>;
  readonly hqChoice: ReturnType<typeof createHqChoiceServices>;
}

/** With what the user asks for now and then. */
export interface Services extends Running {
  readonly quit: ReturnType<typeof createQuitServices>;
  readonly update: ReadyUpdate;
  readonly ownHq: ReturnType<typeof createOwnHqServices>;
  readonly phones: ReturnType<typeof createPhoneServices>;
}
