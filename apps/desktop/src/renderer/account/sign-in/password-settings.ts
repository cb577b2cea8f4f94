import { isRecord } from "../../../shared/records.ts";
import { listInWords } from "../../words/list-in-words.ts";

/** What the account service asks of a new password. */
export interface PasswordSettings {
  readonly min_length: number;
  readonly require_numbers?: boolean;
  readonly require_uppercase?: boolean;
  readonly require_lowercase?: boolean;
  readonly require_special_char?: boolean;
  readonly min_zxcvbn_strength?: number;
  readonly disable_hibp?: boolean;
}

/** The SDK keeps them in its copy of the service's environment, once it has one. */
export function readPasswordSettings(clerk: object): PasswordSettings | null {
  const environment: unknown = Reflect.get(clerk, "__internal_environment");
  const userSettings = isRecord(environment) ? environment.userSettings : null;
  const settings = isRecord(userSettings) ? userSettings.passwordSettings : null;
  const isKnown = isRecord(settings) && typeof settings.min_length === "number";
  return isKnown ? (settings as unknown as PasswordSettings) : null;
}

export function passwordRule(settings: PasswordSettings): string {
  const kinds = [
    settings.require_numbers && "a number",
    settings.require_uppercase && "an uppercase letter",
    settings.require_lowercase && "a lowercase letter",
    settings.require_special_char && "a special character",
  ].filter((kind) => typeof kind === "string");
  const needed = listInWords(kinds);
  const refusesCommon = (settings.min_zxcvbn_strength ?? 0) > 0 || settings.disable_hibp === false;
  return [
    `Use at least ${settings.min_length} characters${needed && `, with ${needed}`}.`,
    refusesCommon && "Do not use a common password.",
  ]
    .filter(Boolean)
    .join(" ");
}
