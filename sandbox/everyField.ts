/**
 * The fields that a record may lack, by the fields that tell it from all others. The service writes every field of a
 * record, and null for what it has no value for.
 */
const RECORDS: [sign: string, optional: string][] = [
  // Works, assets and voices
  [
    'taskType assetName',
    `progress timeSpan createTime errorMessage coverS3Id originalFileS3Id destFileS3Id deletable format projectId
    textPreview destRtasrInfo compositeProgressInfo castStatus failureInfo retryInfo failReason asyncMsg workMode needLipSync
    lipSyncVisualS3Id anFileS3Id sourceDurationMs outputDurationMs subtitleInfo originalRtasrInfo editorManifestV2
    editorManifestStaleAudio destTrackInfo bgmMapInfo videoClipInfo srtJsonInfo textOverlayInfo wavInfo mediaInnerParam timbre
    timbreName timbreNameEn singleSliceType originalLang translateOriginLang destLang detectedLang tailExtended tailVisualMode
    tailFreezeFramePts tailVisualSourceBgMs tailVisualSourceEgMs tailTransitionMs renderTimelineRevision
    renderTimelinePlanSha256`,
  ],
  ['retryable', 'category userActionRequired specificMessage messageEn'],
  [
    'langName',
    `nameEn lang supportedLanguages activationRequired auditionUrl status tag type timbreUserId remark remarkEn collected
    collectCount useCount gender ageRange ageRangeStr emotion emotionStr perceivedAgeTag pitchTag textureTags identityVersion
    sceneList newArrival categoryStrList soonToExpire lastUsedTime expireTime deleteTime retentionExpired failureReason
    failureCode canActivate avatarUrl audioS3Id supportsEmotionOverride`,
  ],
  ['settled usable', 'activationRequired canActivate originalAudioUrl failureCode'],
  ['generatedVoiceId', 'artifactId audioUrl audioBase64 mediaType'],
  ['timbreId gender', 'timbreName timbreNameEn auditionUrl timbreSource usableForDestLang'],

  // The editor's project
  [
    'originalText targetText',
    `cueId subtitleEventId segmentId sourceUnitIds translationUnitIds audioRunIds audioBindingIds relatedDestTrackS3Ids
    relatedTrackS3Ids relatedTrackIds timingUserEdited manualCreated timingGroupId timingGroupIndex timingGroupSize ttsText
    originalParts targetParts role timbre timbreName timbreNameEn destTrackS3Id structureEdited displayLines displayCues
    targetDisplayCues originalDisplayCues`,
  ],
  [
    'bg eg ttsDuration',
    `destTrackS3Id segments startPlayingTime playingDuration sourceStart sourceEnd renderSpeed ttsSpeed ttsText volume
    fadeInDuration fadeOutDuration sourceBg sourceEg actualPlacementMode placementPolicyVersion placementUserEdited groupId
    children audioRunId bindingIds assetSha256 dubUnitId relatedSubtitleEventIds translationUnitIds relatedSegmentIds`,
  ],
  ['entityId', 'charStart charEnd'],
  ['sourceRefs translationRefs', 'timingUserEdited'],
  ['lifecycle', 'decisionStatus placementOutcomeJson actionPayloadJson'],

  // Generation
  [
    'code displayName',
    `provider tier description modes resolutions defaultResolution defaultImageCount maxImages resolutionOptions aspectRatios
    referenceModes promptMaxChars maxReferenceImages defaultForTextToVideo defaultForImageToVideo defaultForVideoEditing
    aspectRatioFollowsFirstFrame supportedOptionalParams`,
  ],
  [
    'taskId genModel',
    `drawId destFileS3Id imageCount aspectRatio duration selectedIndex referencePolicy refImageAssetId genMode
    endFrameAssetId elementImageAssetIds referenceAssetIds videoUrl coverUrl failReason failureInfo artifacts`,
  ],

  // The canvas and the agent
  ['nodes edges', 'schemaVersion'],
  ['key kind', 'capability intent labelKey params resource x y'],
  ['from to', 'fromPort toPort'],
  ['bindingMode', 'assetIds name'],
  ['capability inputSchema', 'intents inputPorts outputPort requiredKeys imageResolutionCredits'],
  ['key mediaTypes', 'maxCount required resourceOnly argumentKey taskKey'],
  [
    'nodeKey state',
    'detectedLang detectedLangProbability detectedLangLowConfidence selectedIndex selectedIndices images artifacts',
  ],
  ['seq role', 'toolName toolArgs toolResult proposalStatus taskId planCanvasId planCanvasRunId'],
  ['conversationId title', 'projectId'],
  ['senderType', 'senderId messageType imageUrl'],

  // The account
  ['rewardType', 'batchTitle rewardDescription points amountFen minOrderFen specCode specLevel'],
  ['requestNo', 'invoiceCode invoiceNumber issuedTime statusDesc invoicePdfUrl invoiceUrl'],
  ['titleType', 'taxNumber address phone bankName bankAccount'],
  ['reallyPrice', 'category priceUsdCents canBuy userCurrentSpec'],
  ['purchaseAction', 'platformDiscounts inviteCodeDiscounts entitlementEffectiveAt'],
  ['remainingQuota', 'hasActiveSubscription expireTime specType specInfo'],
  ['consumeQuota', 'billingStatus consumeType taskName updateTime operatorType'],
  ['productSpecInfo', 'currency currencyAmount'],
  ['appKey id', 'lastUsedTime'],
  ['portraitItemKey', 'selected'],
]

/**
 * The table is taken apart once, when the module loads, and its order is kept, because the lookup
 * below takes the first match. Signs are split on a single space, so exactly one must stand
 * between two names; the optional names may run over several indented lines, so those are split on
 * any run of whitespace. 'settled usable' becomes the sign ['settled', 'usable'] with the fields
 * activationRequired, canActivate, originalAudioUrl and failureCode, each null.
 */
const EMPTY = RECORDS.map(([sign, optional]) => ({
  sign: sign.split(' '),
  fields: Object.fromEntries(optional.split(/\s+/).map((field) => [field, null])),
}))

/** For `JSON.stringify`: writes each record whole. */
export function everyField(_: string, value: unknown) {
  // `JSON.stringify` would leave out a property whose value is undefined, so it is turned into
  // null here. This also covers a field that a record names but sets to undefined: in the merge
  // below it replaces the null from the table, and becomes null again when `JSON.stringify` comes
  // to that property.
  if (value === undefined) return null
  // Only plain records go on from here. `in` throws on a primitive, so this check has to come
  // before the search for a sign. A list is returned untouched, and `JSON.stringify` then calls
  // this function for each of its elements, so records inside lists are still filled in.
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return value
  // A record is known by its keys and not by their values: a sign field that holds null or
  // undefined still counts. All fields of a sign must be there, and the first entry that fits
  // wins, so an object with `key`, `kind` and `mediaTypes` gets the fields of 'key kind' and none
  // of 'key mediaTypes'. A new sign must therefore not fit other records that come later in the
  // table.
  const record = EMPTY.find(({ sign }) => sign.every((field) => field in value))
  // The value is spread last, so what it holds wins over the nulls. { settled: true, usable:
  // false, failureCode: 'x' } keeps its failureCode and gains activationRequired, canActivate and
  // originalAudioUrl as null. The merge makes a new object, which leaves both the caller's record
  // and the shared table unchanged. `JSON.stringify` then walks the new object, so nested records
  // pass through here in turn. A value without a known sign goes out as it is.
  return record ? { ...record.fields, ...value } : value
}
