/*
 * Tells which version is downloading or ready. The button that restarts comes only with `ready`;
 * whether there is an update at all is for the caller to decide.
 */
import { Download } from "lucide-react";
import { restartToUpdate, type Update } from "../../lib/use-update.ts";
import { Banner } from "../../ui/banner.tsx";
import { Button } from "../../ui/button.tsx";

export function UpdateBanner({ version, ready }: Update) {
  return (
    <Banner
      icon={<Download />}
      action={
        ready && (
          <Button size="small" onClick={restartToUpdate}>
            Restart to update
          </Button>
        )
      }
    >
      {ready ? `orvanta ${version} is ready.` : `orvanta ${version} is downloading.`}
    </Banner>
  );
}
