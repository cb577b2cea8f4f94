import { useState } from "react";
import { useKeptFresh } from "../../asking/use-kept-fresh.ts";
import { useRead } from "../../asking/use-read.ts";
import { useWrite } from "../../asking/use-write.ts";
import { settle } from "../../hq-state/settle.ts";
import { api } from "../../lib/api.ts";
import { TitledCard } from "../../ui/card.tsx";
import { FailureLine } from "../../ui/failure-line.tsx";
import { ReadFailure } from "../../ui/read-state.tsx";
import { Select, type SelectOption } from "../../ui/select.tsx";

const LANGUAGES = "en zh es hi ar pt fr de ja ko ru it id ms".split(" ");
const AUTO_DETECT = "";
const LOADING = [{ value: AUTO_DETECT, label: "Loading…" }];

export function VoiceInputSettings() {
  const { value: stored, failure, reload, refresh, put } = useRead(api.speechGetLanguage);
  useKeptFresh(refresh);
  const [chosen, setChosen] = useState<string | null>(null);
  const saving = useWrite(
    ["The voice language", "saved"],
    "The language was not saved. Try again.",
  );
  const language = saving.busy ? chosen : stored;

  const choose = (code: string) => {
    const next = code === AUTO_DETECT ? null : code;
    setChosen(next);
    saving.run(async () => {
      const { language } = await settle(
        async () => ({ language: await api.speechSetLanguage(next) }),
        async () => (await api.speechGetLanguage()) === next && { language: next },
      );
      put(language);
    });
  };

  return (
    <TitledCard
      level={3}
      title="Voice input"
      description="The language you speak when you use voice in the orvanta phone apps. It applies to every device on this HQ."
    >
      {failure !== null ? (
        <ReadFailure onRetry={reload}>
          orvanta could not read the voice settings from your HQ.
          <span className="wrap-anywhere block text-small">{failure}</span>
        </ReadFailure>
      ) : (
        <Select
          compact
          label="Language"
          className="max-w-72"
          value={language ?? AUTO_DETECT}
          options={language === undefined ? LOADING : languageOptions(language)}
          disabled={language === undefined || saving.busy}
          onChange={choose}
        />
      )}
      {language === null && (
        <p className="text-ink-faint text-small">
          Short voice messages can be misread when the language is detected automatically.
        </p>
      )}
      <FailureLine>{saving.failure}</FailureLine>
    </TitledCard>
  );
}

/** Another device may have set a language that isn't offered here. */
function languageOptions(current: string | null): SelectOption[] {
  const codes = new Set(current ? [...LANGUAGES, current] : LANGUAGES);
  return [
    { value: AUTO_DETECT, label: "Auto-detect" },
    ...Array.from(codes, (code) => ({ value: code, label: languageName(code) })),
  ];
}

const NAMES = new Intl.DisplayNames("en", { type: "language", fallback: "none" });

function languageName(code: string): string {
  try {
    return NAMES.of(code) ?? code;
  } catch {
    return code;
  }
}
