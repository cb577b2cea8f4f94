import type {
  Session as ElectronSession,
  HeadersReceivedResponse,
  OnHeadersReceivedListenerDetails,
  WebRequest,
} from "electron";
import { closeAllConnections } from "./net.ts";

type Headers = Record<string, string[]>;
type Details = Pick<OnHeadersReceivedListenerDetails, "resourceType" | "url"> & {
  responseHeaders: Headers;
};
type HeadersListener = (
  details: Details,
  callback: (response: HeadersReceivedResponse) => void,
) => void;

let headersListener: HeadersListener | null = null;

const webRequest = {
  onHeadersReceived(...args: unknown[]) {
    headersListener = args.at(-1) as HeadersListener | null;
  },
} satisfies Partial<WebRequest>;

type PermissionCheck = Parameters<ElectronSession["setPermissionCheckHandler"]>[0];

let permissionCheck: PermissionCheck = null;

const rights = {
  setPermissionCheckHandler(check) {
    permissionCheck = check;
  },
  /** Chromium asks nobody: each permission is granted or denied when it starts. */
  setPermissionRequestHandler() {},
  /** It has no dictionary here. */
  setSpellCheckerLanguages() {},
} satisfies Partial<ElectronSession>;

export const session = {
  defaultSession: { webRequest, ...rights },
  /** For requests of the main process, which share nothing with the pages. */
  fromPartition: () => ({ closeAllConnections }),
};

/** Until the application says otherwise its pages may do everything, as in Electron. */
export const isPermitted = (permission: Parameters<NonNullable<PermissionCheck>>[1]) =>
  permissionCheck?.(null, permission, "", { isMainFrame: true }) ?? true;

/** Lets the application's listener change the headers of a response to one of its pages. */
export async function headersReceived(details: Details): Promise<Headers> {
  const listener = headersListener;
  if (!listener) return details.responseHeaders;
  const answer = await new Promise<HeadersReceivedResponse>((resolve) =>
    listener(details, resolve),
  );
  const entries = Object.entries(answer.responseHeaders ?? details.responseHeaders);
  return Object.fromEntries(entries.map(([name, value]) => [name, [value].flat()]));
}
