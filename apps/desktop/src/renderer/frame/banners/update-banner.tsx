import { Download } from "lucide-react";
import { api } from "../../lib/bridge.ts";
import type { Update } from "../../lib/use-update.ts";
import { Banner } from "../../ui/banner.tsx";
import { Button } from "../../ui/button.tsx";

export function UpdateBanner({ version, ready }: Update) {
  const restart = () => {
    api()
      .updateRestart()
      .catch((error) => console.warn("Could not restart to update", error));
  };
  return (
    <Banner
      icon={<Download />}
      action={
        ready && (
          <Button size="small" onClick={restart}>
            Restart to update
          </Button>
        )
      }
    >
      {ready ? `orvanta ${version} is ready.` : `orvanta ${version} is downloading.`}
    </Banner>
  );
}
