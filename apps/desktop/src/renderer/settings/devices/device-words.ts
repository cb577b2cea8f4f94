import type { PairedDevice } from "../../../shared/account.ts";

export function deviceName({ label, clientKind }: PairedDevice): string {
  if (label?.trim()) return label.trim();
  if (clientKind === "web") return "Web browser";
  return clientKind === "mobile" ? "Phone" : "Unnamed device";
}

const pairedDateFormat = new Intl.DateTimeFormat(undefined, {
  day: "numeric",
  month: "short",
  year: "numeric",
  hour: "2-digit",
  minute: "2-digit",
});

export function pairedLabel(createdAt: string | undefined): string | null {
  const time = Date.parse(createdAt ?? "");
  return Number.isNaN(time) ? null : `Paired ${pairedDateFormat.format(time)}`;
}
