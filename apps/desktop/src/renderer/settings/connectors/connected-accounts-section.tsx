/*
 * Lists the services a user can sign in to, each with its own accounts. A watch that starts on
 * mount goes with the store that this section reads, and the section draws whatever the store
 * holds: a placeholder before the first snapshot, a failure with a retry, or the service cards. It
 * disappears altogether when the store says `missing`.
 */
import { useEffect, useId } from "react";
import { useConnectedAccountsStore } from "../../hq-state/connected-accounts-store.ts";
import { watchConnectedAccounts } from "../../hq-state/connected-accounts-watch.ts";
import { useSignsInHere } from "../../hq-state/use-hq-capability.ts";
import { REMOTE_LINE } from "../../integrations/account-words.ts";
import { ServiceCard } from "../../integrations/service-card.tsx";
import { Card } from "../../ui/card.tsx";
import { Notice } from "../../ui/notice.tsx";
import { ReadFailure } from "../../ui/read-state.tsx";
import { SectionHeading } from "../../ui/section-heading.tsx";

export function ConnectedAccountsSection() {
  // `readError` and `snapshot` are independent, so a failed read leaves the cards of an earlier
  // snapshot standing below the failure.
  const { snapshot, missing, readError, load } = useConnectedAccountsStore();
  // Compared with false further down, so the notice stays away while the answer is still undefined
  // or null.
  const signsInHere = useSignsInHere();
  const titleId = useId();
  // Passed directly, so that what the watch returns is React's cleanup on unmount.
  useEffect(watchConnectedAccounts, []);
  // Must stay below the hooks, which have to run in the same order on every render.
  if (missing) return null;

  return (
    <section aria-labelledby={titleId} className="mb-4 flex flex-col gap-3">
      <header>
        <SectionHeading as="h3" id={titleId}>
          Accounts
        </SectionHeading>
        <p className="text-ink-muted">
          Sign in to your services. Give each account a label, for example Work or Personal.
        </p>
      </header>
      {signsInHere === false && <Notice>{REMOTE_LINE}</Notice>}
      {readError && <ReadFailure onRetry={load}>{readError}</ReadFailure>}
      {!snapshot && !readError && <Placeholder />}
      {snapshot?.services.map((service) => (
        <ServiceCard
          key={service.id}
          service={service}
          accounts={snapshot.accounts.filter(({ serviceId }) => serviceId === service.id)}
        />
      ))}
    </section>
  );
}

/**
 * Hidden from screen readers, since its two bars are only shapes. The card's child selectors give
 * them their height, colour and animation.
 */
const Placeholder = () => (
  <div aria-hidden="true">
    <Card className="flex flex-col gap-3 *:h-4 *:animate-breathe *:rounded-small *:bg-pressed">
      <div className="w-32" />
      <div className="w-56" />
    </Card>
  </div>
);
