import { type ReactNode, useState } from "react";
import type { BrowserStatus } from "../../../shared/hq.ts";
import { useHqReturn } from "../../asking/hq-return.ts";
import { useWrite } from "../../asking/use-write.ts";
import { useBrowserStore, useFollowedBrowser } from "../../hq-state/browser-store.ts";
import { useHqComputer } from "../../hq-state/use-hq-capability.ts";
import { openWebAddress } from "../../lib/web-address.ts";
import { Button } from "../../ui/button.tsx";
import { TitledCard } from "../../ui/card.tsx";
import { FailureNotice } from "../../ui/failure-notice.tsx";
import { Notice } from "../../ui/notice.tsx";
import { BrowserInstallStatus } from "./browser-install-status.tsx";
import { browserNotStartingCopy } from "./browser-words.ts";

const CHROME_DOWNLOAD_PAGE = "https://www.google.com/chrome/";

/** Asks before the HQ downloads a browser of its own, and follows the install while it is shown. */
export function BrowserInstallCard({ onDismiss }: { onDismiss: () => void }) {
  const { status, statusError, loadStatus } = useFollowedBrowser();
  useHqReturn(statusError !== null, loadStatus);

  if (!status) return null;
  return (
    <TitledCard title="Your agent needs a browser">
      <Body status={status} onDismiss={onDismiss} />
    </TitledCard>
  );
}

function Body({ status, onDismiss }: { status: BrowserStatus; onDismiss: () => void }) {
  const [hasBegun, setBegun] = useState(false);
  const installing = useWrite(["The browser", "installed"]);
  const checking = useWrite(["The browser", "checked"]);
  const place = useHqComputer("this computer");
  const statusError = useBrowserStore((store) => store.statusError);

  const download = () => installing.run(useBrowserStore.getState().install, () => setBegun(true));
  const checkAgain = () => {
    installing.clear();
    checking.run(() => useBrowserStore.getState().loadStatus({ refresh: true }));
  };
  const installChrome = () => {
    openWebAddress(CHROME_DOWNLOAD_PAGE);
    onDismiss();
  };

  const { source, install, sizes } = status;
  const showsProgress = hasBegun && install.state !== "idle";
  const failure = <FailureNotice>{installing.failure ?? statusError}</FailureNotice>;

  if (showsProgress ? install.state === "done" : source) {
    const done = (
      <Button size="small" onClick={onDismiss}>
        Done
      </Button>
    );
    return (
      <Notice tone="good" role="status" action={done}>
        Browser ready.
      </Notice>
    );
  }
  if (showsProgress) {
    return (
      <>
        {failure}
        <BrowserInstallStatus
          install={install}
          onRetry={download}
          retryDisabled={installing.busy}
        />
      </>
    );
  }
  if (status.unverifiedPath) {
    return (
      <Offer text={browserNotStartingCopy(status)} failure={failure}>
        <Button disabled={checking.busy || installing.busy} onClick={checkAgain}>
          {checking.busy ? "Checking…" : "Check again"}
        </Button>
        <Button wraps disabled={installing.busy} onClick={download}>
          Download a browser anyway (about {sizes.downloadMb} MB)
        </Button>
      </Offer>
    );
  }
  return (
    <Offer
      text={`orvanta didn't find Google Chrome or Microsoft Edge on ${place}. It can download a browser for your agents — about ${sizes.downloadMb} MB, about ${sizes.diskMb} MB on disk.`}
      failure={failure}
    >
      <Button wraps look="primary" disabled={installing.busy} onClick={download}>
        Download browser (about {sizes.downloadMb} MB)
      </Button>
      <Button disabled={installing.busy} onClick={installChrome}>
        I'll install Chrome myself
      </Button>
    </Offer>
  );
}

function Offer(props: { text: string; failure: ReactNode; children: ReactNode }) {
  return (
    <>
      <p className="wrap-anywhere text-ink-muted">{props.text}</p>
      {props.failure}
      <div className="flex flex-wrap gap-2">{props.children}</div>
    </>
  );
}
