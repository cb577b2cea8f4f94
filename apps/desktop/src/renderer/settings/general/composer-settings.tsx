import { useUIStore } from "../../lib/ui-store.ts";
import { TitledCard } from "../../ui/card.tsx";
import { Checkbox } from "../../ui/checkbox.tsx";

export function ComposerSettings() {
  const sends = useUIStore((state) => state.composerReturnKeySends);
  const setSends = useUIStore((state) => state.setComposerReturnKeySends);
  return (
    <TitledCard
      level={3}
      title="Composer"
      description="What the Return key does in the message composer. Cmd+Return always sends and Shift+Return always starts a new line."
    >
      <Checkbox checked={sends} onChange={setSends}>
        Pressing Return sends the message
      </Checkbox>
    </TitledCard>
  );
}
