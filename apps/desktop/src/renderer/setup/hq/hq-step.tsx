import type { AccountHqSummary } from "../../../shared/account.ts";
import { useSignOut } from "../../account/user-sign-out.ts";
import { useRead } from "../../asking/use-read.ts";
import { HqApprovalCard } from "../../connection/approval-card.tsx";
import { adviceFor } from "../../connection/creation-failure.ts";
import { CreationStages } from "../../connection/creation-progress.tsx";
import { KeychainExplanation } from "../../connection/keychain-explanation.tsx";
import { type HqCreate, useHqCreate } from "../../connection/use-hq-create.ts";
import { api } from "../../lib/api.ts";
import { useNow } from "../../lib/use-now.ts";
import { rowsClass } from "../../ui/card.tsx";
import { cx } from "../../ui/cx.ts";
import { HqAtNight } from "../../ui/pixel-scenes.tsx";
import { Screen, ScreenHeading, Waiting } from "../../ui/screen.tsx";
import { plural } from "../../words/plural.ts";
import { localDate } from "../../words/times.ts";
import { HqStartFailure } from "../hq-start-failure.tsx";
import type { StepEnd } from "../setup-steps.ts";
import { Explanation } from "./explanation.tsx";
import { HqReady } from "./hq-ready.tsx";

interface HqStepProps {
  /** The HQ on this Mac belongs to someone else. */
  readonly otherAccount: boolean;
  readonly onEnd: (how: StepEnd) => void;
  readonly onEditConnection: () => void;
}

/** If the account already has an HQ on this Mac, orvanta starts anew with that one. */
export function HqStep(props: HqStepProps) {
  const { value: isLeaving } = useRead(returnToOwnHq);
  return isLeaving === false ? <OwnHqStep {...props} /> : <Waiting>Checking your account…</Waiting>;
}

const returnToOwnHq = () => api.hqReturn().catch(() => false);

/** Makes the HQ on this Mac exist for the account that is signed in. */
function OwnHqStep({ otherAccount, onEnd, onEditConnection }: HqStepProps) {
  const create = useHqCreate(otherAccount);
  switch (create.phase) {
    case "checking":
      return <Waiting>Checking your account…</Waiting>;
    case "explain":
      return (
        <Explanation title={NEXT_TITLE} action="Set up my HQ" onStart={create.start}>
          <p>
            The HQ is the part of orvanta that runs your crewlet. It stays on this Mac. Your account
            has no HQ yet, so we create one now.
          </p>
          <p>Your Mac can show a window like this one:</p>
          <KeychainExplanation />
        </Explanation>
      );
    case "explain-reuse":
      return (
        <Explanation title={NEXT_TITLE} action="Set up my HQ" onStart={create.start}>
          <p>Your account already knows the HQ on this Mac. We start it again now.</p>
          <KeychainExplanation />
        </Explanation>
      );
    case "has-hqs":
      return (
        <Explanation
          title={
            create.gateways.length > 1
              ? "Your account already has HQs"
              : "Your account already has an HQ"
          }
          action="Set up a new HQ on this Mac"
          onStart={create.start}
        >
          <AccountHqs hqs={create.gateways} />
          <p>This Mac becomes a new HQ. Your other HQs stay on your account.</p>
          {create.itemExists && <KeychainExplanation />}
        </Explanation>
      );
    case "creating":
      return <Creating create={create} />;
    case "failed":
      return <Failed create={create} onEditConnection={onEditConnection} />;
    case "ready":
      return <HqReady initialName={create.result?.displayName ?? ""} onEnd={onEnd} />;
  }
}

const NEXT_TITLE = "Next, we set up your HQ on this Mac";

function AccountHqs({ hqs }: { hqs: readonly AccountHqSummary[] }) {
  return (
    <ul className={cx(rowsClass, "px-4 text-left")}>
      {hqs.map(({ gatewayId, displayName, hqVersion, createdAt }) => (
        <li key={gatewayId} className="flex justify-between gap-4 py-2.5">
          <span className="truncate text-ink">
            {displayName?.trim() || `HQ ${gatewayId.slice(0, 8)}`}
          </span>
          <span className="shrink-0 text-ink-faint">
            {hqVersion ? `HQ v${hqVersion}` : createdAt > 0 && localDate(createdAt)}
          </span>
        </li>
      ))}
    </ul>
  );
}

function Creating({ create: { progress, approval, startedAt } }: { create: HqCreate }) {
  const now = useNow();
  const seconds = Math.max(0, Math.floor((now - startedAt) / 1000));
  const done = Object.values(progress).filter((state) => state === "done").length;
  return (
    <Screen wide>
      {!approval && <HqAtNight floorsLit={done} />}
      <ScreenHeading title="Setting up your HQ">
        {approval
          ? "Keep this window open while you approve on your phone."
          : "This takes less than one minute. Keep this window open."}
      </ScreenHeading>
      <CreationStages progress={progress} className="mx-auto text-body" />
      {approval ? (
        <HqApprovalCard approval={approval} />
      ) : (
        <p className="text-center text-ink-faint text-small tabular-nums">
          {plural(seconds, "second")}
        </p>
      )}
    </Screen>
  );
}

function Failed(props: { create: HqCreate; onEditConnection: () => void }) {
  const { create } = props;
  const failure = create.failure ?? { sentence: "" };
  const signOut = useSignOut();
  const { signInLabel } = adviceFor(failure.kind);
  const signInAgain = signInLabel && {
    label: signInLabel,
    run: () =>
      signOut().catch(() => {
        throw new Error("We could not sign you out. Try again.");
      }),
  };

  const isRegistration = !create.failedStage || create.failedStage === "register";
  return (
    <HqStartFailure
      failure={failure}
      title={isRegistration ? "We could not register your HQ" : undefined}
      onRetry={create.start}
      onEditConnection={props.onEditConnection}
      extraAction={signInAgain || undefined}
      showQuit={false}
    />
  );
}
