import { useNavigate } from "@tanstack/react-router";
import { DeploymentBanner } from "../connection/deployment-banner.tsx";
import { LeftHqBanners } from "../connection/running-hqs.tsx";
import { api } from "../lib/api.ts";
import { late } from "../lib/late.tsx";
import { type Update, useUpdate } from "../lib/use-update.ts";
import { TestWindowBanner } from "./banners/test-window-banner.tsx";
import { CloseSheet } from "./close-sheet.tsx";
import { LaunchStatus } from "./launch/launch-status.tsx";
import { type Launch, useLaunch } from "./launch/use-launch.ts";
import { splitHref } from "./routes/split-href.ts";
import { Shell } from "./shell.tsx";
import { UndoToast } from "./sidebar/undo-toast.tsx";
import { useCompanion } from "./use-companion.ts";
import { useHqSwitch } from "./use-hq-switch.ts";
import { useReadyApp } from "./use-ready-app.ts";

const SetupScreen = late(async () => (await import("../setup/setup-screen.tsx")).SetupScreen);

/** Around everything that the window shows; what that is depends on how far the start has come. */
export function RootLayout() {
  const launch = useLaunch();
  const update = useUpdate();
  const hqSwitches = useHqSwitch();
  useReadyApp(launch.ready, hqSwitches);
  const isStarting = !launch.status || (launch.ready && !launch.accountChecked);
  useCompanion(isStarting ? undefined : launch.ready);

  /** With an HQ elsewhere nobody has to finish the set-up of this computer. */
  const leaveSetup = async () => {
    if (launch.ready) return;
    await api.setupCompleteLater().catch(() => {});
    await launch.askAgain();
  };

  return (
    <div className="flex h-full flex-col">
      <TestWindowBanner />
      <DeploymentBanner onUsed={leaveSetup} />
      <LeftHqBanners />
      <div className="relative min-h-0 flex-1">
        <Screen launch={launch} update={update} hqSwitches={hqSwitches} />
        <UndoToast hasSidebar={launch.ready} />
      </div>
      <CloseSheet />
    </div>
  );
}

interface ScreenProps {
  launch: Launch;
  update: Update | null;
  hqSwitches: number;
}

function Screen({ launch, update, hqSwitches }: ScreenProps) {
  const navigate = useNavigate();
  const { status, accountChecked, askAgain, becomeReady } = launch;
  const openApp = (path?: string) => {
    if (path) navigate(splitHref(path));
    becomeReady();
  };

  if (!status) return <LaunchStatus />;
  switch (status.state) {
    case "waiting-secure-storage":
      return <LaunchStatus waiting />;
    case "ready":
      return accountChecked ? <Shell key={hqSwitches} update={update} /> : <LaunchStatus />;
    default:
      return (
        <SetupScreen
          status={status}
          onRecovered={askAgain}
          onComplete={openApp}
          meanwhile={<LaunchStatus />}
        />
      );
  }
}
