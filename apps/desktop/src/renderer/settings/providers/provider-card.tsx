/*
 * Draws one provider's card: its name, a badge that sums up its keys, buttons to add a key, and
 * the rows that the parent passes as children. It saves nothing itself; each button describes
 * through onConnect how the connect dialog should open. The key rows use the same shape to update
 * an existing key, so isNew is what sets an addition apart from a replacement.
 */
import { Plus } from "lucide-react";
import { type ReactNode, useId } from "react";
import { BUNDLED_PROVIDERS_PLUGIN } from "../../../shared/integrations.ts";
import type { RuntimeProvider } from "../../../shared/models.ts";
import { oauthConfig } from "../../providers/provider-catalog.ts";
import { Badge } from "../../ui/badge.tsx";
import { Button } from "../../ui/button.tsx";
import { Card } from "../../ui/card.tsx";
import { SectionHeading } from "../../ui/section-heading.tsx";
import { providerBadge, suggestLabel } from "./provider-keys.ts";
import type { CheckedKey } from "./use-provider-keys.ts";

/** How the connect dialog opens. */
export interface Connecting {
  /**
   * Undefined when no name is proposed, as when the list of keys is unknown or stale. For an
   * update it is the name of the key being replaced.
   */
  readonly keyName: string | undefined;
  readonly methods: "key" | "oauth";
  /** For one more key, which replaces none. */
  readonly isNew?: boolean;
}

interface ProviderCardProps {
  provider: RuntimeProvider;
  /** Null while they aren't known. */
  keys: readonly CheckedKey[] | null;
  /** The HQ may hold other keys by now. */
  isStale: boolean;
  /**
   * Both buttons here pass isNew. With a single key called default, the login button proposes
   * default-2, while Add Key proposes nothing and leaves the naming to the dialog. Only for a
   * provider's first key does Add Key propose default.
   */
  onConnect: (connecting: Connecting) => void;
  /** The keys' rows. */
  children: ReactNode;
}

export function ProviderCard({ provider, keys, isStale, onConnect, children }: ProviderCardProps) {
  const { id, label, pluginName, keyless, ui } = provider;
  // Several cards share the page, so each needs its own id to tie the card to its heading.
  const headingId = useId();
  // Undefined for a provider without sign-in, and the login button is then left out.
  const signIn = oauthConfig(id);
  // Stays null while the keys are unknown, so the card doesn't claim that there is no key. An
  // empty list does get a badge.
  const badge =
    keys &&
    providerBadge(
      keys.map(({ check }) => check),
      keyless,
    );
  // Saving under a taken name replaces that key, so a name is proposed only from a sure list.
  const freeName = keys && !isStale ? suggestLabel(keys) : undefined;

  return (
    <Card labelledBy={headingId} className="flex flex-col gap-3">
      <header className="flex @2xl:flex-row flex-col @2xl:items-center justify-between gap-x-4 gap-y-3">
        <div className="flex min-w-0 flex-col gap-0.5">
          <div className="flex flex-wrap items-center gap-2">
            <SectionHeading as="h3" id={headingId}>
              {label}
            </SectionHeading>
            {pluginName && pluginName !== BUNDLED_PROVIDERS_PLUGIN && (
              <Badge tone="accent">{pluginName}</Badge>
            )}
            {badge && (
              <Badge tone={badge.tone} title={badge.title}>
                {badge.text}
              </Badge>
            )}
          </div>
          {ui?.description && <p className="text-ink-muted">{ui.description}</p>}
        </div>
        <div className="flex @2xl:shrink-0 flex-wrap gap-2">
          {signIn && (
            <Button
              size="small"
              onClick={() => onConnect({ keyName: freeName, methods: "oauth", isNew: true })}
            >
              Add {signIn.badgeLabel} Login Key
            </Button>
          )}
          <Button
            size="small"
            aria-label={`Add key for ${label}`}
            onClick={() =>
              onConnect({
                keyName: keys?.length ? undefined : freeName,
                methods: "key",
                isNew: true,
              })
            }
          >
            <Plus />
            Add Key
          </Button>
        </div>
      </header>
      {keys && keys.length > 0 && (
        <ul className="-mx-4 -mb-4 divide-y divide-line border-line border-t">{children}</ul>
      )}
    </Card>
  );
}
