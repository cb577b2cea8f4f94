import { useWrite } from "../../asking/use-write.ts";
import { useConnectedAccountsWatch } from "../../hq-state/connected-accounts-watch.ts";
import { createKeptRow } from "../../hq-state/kept-place.ts";
import { useNeedsYouStore } from "../../hq-state/needs-you-store.ts";
import { Page } from "../../ui/page.tsx";
import { HqAtNight } from "../../ui/pixel-scenes.tsx";
import { ReadFailure } from "../../ui/read-state.tsx";
import { plural } from "../../words/plural.ts";
import { NeedsYouCard } from "./needs-you-card.tsx";
import { useInboxFocus } from "./use-inbox-focus.ts";
import { useInboxItems } from "./use-inbox-items.ts";

const keepRow = createKeptRow();

/** Everything that waits for the user, with what settles it. The sidebar keeps the list fresh. */
export function NeedsYouPage() {
  const { items, waiting, release } = useInboxItems();
  const loaded = useNeedsYouStore((store) => store.loaded);
  const available = useNeedsYouStore((store) => store.available);
  const error = useNeedsYouStore((store) => store.error);
  const focus = useInboxFocus(items);
  useConnectedAccountsWatch();

  return (
    <Page
      ref={keepRow}
      title="Needs you"
      description={
        waiting > 0
          ? `${plural(waiting, "item")}. Oldest first.${error === null ? " Everything else runs on its own." : ""}`
          : items.length > 0 && NOTHING_WAITS
      }
    >
      {error !== null && <RefreshFailure error={error} />}
      {!loaded && <Placeholder />}
      {loaded && error === null && items.length === 0 && (
        <div className="m-auto flex max-w-64 flex-col items-center gap-5 pb-16 text-center text-body text-ink-muted">
          {available && <HqAtNight />}
          <p role="status">
            {available ? NOTHING_WAITS : "This HQ does not show items that need you yet."}
          </p>
        </div>
      )}
      {items.length > 0 && (
        <>
          <p className="sr-only">Use the up and down arrows to move. Press Enter to act.</p>
          <ul ref={focus.list} aria-label="Needs you" className="flex flex-col gap-3">
            {items.map((item, index) => (
              <NeedsYouCard
                key={item.id}
                item={item}
                isCurrent={focus.isCurrent(index)}
                onFocus={focus.onFocus}
                onRelease={release}
              />
            ))}
          </ul>
        </>
      )}
    </Page>
  );
}

const NOTHING_WAITS = "Nothing needs you now. Your agents keep working on their own.";

function RefreshFailure({ error }: { error: string }) {
  const { busy: isTrying, run } = useWrite(["“Needs you”", "read"]);
  const retry = () => run(useNeedsYouStore.getState().load);
  return (
    <ReadFailure
      retryLabel={isTrying ? "Trying…" : "Try again"}
      isTrying={isTrying}
      onRetry={retry}
    >
      Could not refresh this list. {error}
    </ReadFailure>
  );
}

const SHAPE = "h-28 rounded-card bg-panel ring-1 ring-line ring-inset motion-safe:animate-breathe";

const Placeholder = () => (
  <div role="status" aria-busy aria-label="Loading items" className="flex flex-col gap-3">
    <div className={SHAPE} />
    <div className={SHAPE} />
  </div>
);
