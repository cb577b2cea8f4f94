import {
  IMAGE_MEDIA_TYPES,
  INPUT_KINDS,
  INPUT_STATES,
  MAX_MESSAGE_IMAGES,
  PROVIDER_AUTH_METHODS,
  PROVIDER_REFRESH_STATES,
  PROVIDER_TOOL_EFFECTS,
} from "../chat-frames.ts";
import {
  allOf,
  apiErrorCode,
  exactly,
  isMobileLegacyRunId,
  isNonnegativeSafeInteger,
  isRfc3339,
  isText,
  listOf,
  nonemptyText,
  numberBetween,
  oneOf,
  orNull,
  textUpTo,
  uuid,
} from "./checks.ts";

/** The records that frames of both directions carry. */

const isMobileImage = exactly({ mediaType: oneOf(IMAGE_MEDIA_TYPES), data: nonemptyText });

export const isImages = listOf(isMobileImage, MAX_MESSAGE_IMAGES);

const shortName = allOf(nonemptyText, (value) => typeof value === "string" && value.length <= 200);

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
    credentialSlot: orNull(textUpTo(128)),
    authMethod: orNull(oneOf(PROVIDER_AUTH_METHODS)),
    credentialRevision: orNull(isNonnegativeSafeInteger),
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
    inputId: uuid,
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
    segmentTurnId: uuid,
    userMessageId: uuid,
    assistantMessageId: uuid,
    failureCode: apiErrorCode,
    failureMessage: nonemptyText,
    deliveredAt: isRfc3339,
    routedBy: oneOf(["auto"]),
  },
);
