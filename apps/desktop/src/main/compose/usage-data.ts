import { app } from "electron";
import { createAccountAnalytics } from "../analytics/account-analytics.ts";
import { createDesktopAnalytics, type Track } from "../analytics/desktop-analytics.ts";
import { setErrorSpoolAllowed } from "../analytics/errors/crash-reports.ts";
import {
  buildProcessGoneReport,
  buildRendererErrorReport,
} from "../analytics/errors/error-report.ts";
import { replayErrorSpool } from "../analytics/errors/error-spool.ts";
import { createLiveReports } from "../analytics/errors/live-reports.ts";
import { createLaunchAnalyticsSession } from "../analytics/launch-session.ts";
import { desktopLocationRoots, type LocationRoots } from "../analytics/scrub/location-roots.ts";
import { DESKTOP_ENVIRONMENT, RENDERER_CHANNEL } from "../launch/build-identity.ts";
import { hqAnalyticsChannel } from "../launch/environment-defaults.ts";
import { inBackground } from "../lib/in-background.ts";
import { devServerUrl } from "./pages.ts";
import type { Services } from "./services.ts";

/** The events and error reports that go to the control plane, as far as the account allows it. */
export function collectUsageData({ client, token, baseUrl }: Services["controlPlane"]) {
  const analytics = createDesktopAnalytics({
    client,
    isSignedIn: async () => (await token.getToken()) !== null,
    channel: channelFor(app.isPackaged, baseUrl),
    appVersion: app.getVersion(),
    onConsentChange: setErrorSpoolAllowed,
  });
  const session = createLaunchAnalyticsSession({
    analytics,
    replayErrors: () =>
      inBackground(
        replayErrorSpool(app.getPath("userData"), analytics.deliver),
        "[km] could not clear the crash spool:",
      ),
  });

  return {
    analytics,
    track: analytics.track,
    forAccount: createAccountAnalytics(analytics, session),
    reportPageError: registerErrorReports(analytics.track),
    startSession: () => void session.start(),
    /** No quit waits for the last batch. */
    end(): void {
      session.stop();
      void analytics.flush();
    },
  };
}

export const appLocationRoots = (): LocationRoots =>
  desktopLocationRoots({
    appPath: app.getAppPath(),
    rendererOrigin: RENDERER_CHANNEL.origin,
    devServerUrl: devServerUrl(),
  });

const channelFor = (isPackaged: boolean, controlPlaneUrl: string) =>
  isPackaged ? hqAnalyticsChannel(DESKTOP_ENVIRONMENT, controlPlaneUrl) : "dev";

/** Reports the processes that the shell loses, and answers where a page's errors go. */
function registerErrorReports(track: Track): (pageError: unknown) => void {
  const report = createLiveReports(track);
  const roots = appLocationRoots();
  app.on("render-process-gone", (_event, _page, { reason }) =>
    report(buildProcessGoneReport("renderer_gone", reason)),
  );
  app.on("child-process-gone", (_event, { reason }) =>
    report(buildProcessGoneReport("child_process_gone", reason)),
  );
  return (pageError) => report(buildRendererErrorReport(pageError, roots));
}
