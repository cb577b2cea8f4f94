import {
  IMAGE_MEDIA_TYPES,
  INPUT_KINDS,
  INPUT_STATES,
  MAX_MESSAGE_IMAGES,
  PROVIDER_AUTH_METHODS,
  PROVIDER_REFRESH_STATES,
  PROVIDER_TOOL_EFFECTS,
} from "../chat-frames.ts";
import { isApiErrorCode } from "../hq-error.ts";
import { isNonemptyString, isUuid } from "../records.ts";
import {
  allOf,
  exactly,
  isMobileLegacyRunId,
  isNonnegativeSafeInteger,
  isNullOr,
  isRfc3339,
  isText,
  listOf,
  numberBetween,
  oneOf,
  textUpTo,
} from "./checks.ts";

/** The records that frames of both directions carry. */

const isMobileImage = exactly({ mediaType: oneOf(IMAGE_MEDIA_TYPES), data: isNonemptyString });

export const isImages = listOf(isMobileImage, MAX_MESSAGE_IMAGES);

const shortName = allOf(
  isNonemptyString,
  (value) => typeof value === "string" && value.length <= 200,
);

export const isClientLocation = exactly(
  {
    timezone: shortName,
    utcOffsetMinutes: allOf(Number.isInteger, numberBetween(-840, 840)),
    locale: shortName,
  },
  {
    region: (value) => typeof value === "string" && value.length === 2,
    precise: exactly(
      {
        latitude: numberBetween(-90, 90),
        longitude: numberBetween(-180, 180),
        accuracyMeters: isNonnegativeSafeInteger,
        capturedAt: isRfc3339,
      },
      { place: shortName },
    ),
  },
);

export const isProviderFailure = exactly(
  {
    category: textUpTo(64),
    provider: textUpTo(128),
    model: textUpTo(256),
    credentialSlot: isNullOr(textUpTo(128)),
    authMethod: isNullOr(oneOf(PROVIDER_AUTH_METHODS)),
    credentialRevision: isNullOr(isNonnegativeSafeInteger),
    toolEffects: oneOf(PROVIDER_TOOL_EFFECTS),
  },
  {
    retryAfterMs: isNonnegativeSafeInteger,
    detail: textUpTo(300),
    refresh: exactly({ state: oneOf(PROVIDER_REFRESH_STATES), at: isRfc3339 }),
  },
);

export const isPendingInput = exactly(
  {
    inputId: isUuid,
    kind: oneOf(INPUT_KINDS),
    text: isText,
    state: oneOf(INPUT_STATES),
    revision: isNonnegativeSafeInteger,
    enqueueOrder: isNonnegativeSafeInteger,
    createdAt: isRfc3339,
    updatedAt: isRfc3339,
  },
  {
    targetTurnId: isMobileLegacyRunId,
    images: isImages,
    runId: isMobileLegacyRunId,
    segmentTurnId: isUuid,
    userMessageId: isUuid,
    assistantMessageId: isUuid,
    failureCode: isApiErrorCode,
    failureMessage: isNonemptyString,
    deliveredAt: isRfc3339,
    routedBy: oneOf(["auto"]),
  },
);
