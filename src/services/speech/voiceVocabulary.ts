/** What a voice is good for. */
export const VOICE_SCENES = [
  { code: 1, key: 'liveCommerce', i18nKey: 'voiceLibrary.lib.filter.sceneLiveCommerce' },
  { code: 2, key: 'shortVideo', i18nKey: 'voiceLibrary.lib.filter.sceneShortVideo' },
  { code: 3, key: 'education', i18nKey: 'voiceLibrary.lib.filter.sceneEducation' },
  { code: 4, key: 'news', i18nKey: 'voiceLibrary.lib.filter.sceneNews' },
  { code: 5, key: 'drama', i18nKey: 'voiceLibrary.lib.filter.sceneDrama' },
  { code: 6, key: 'audiobook', i18nKey: 'voiceLibrary.lib.filter.sceneAudiobook' },
  { code: 7, key: 'brand', i18nKey: 'voiceLibrary.lib.filter.sceneBrand' },
]

/** The service sends its tags as Chinese words. */
export const IDENTITY_TAG_KEYS: Record<string, string | undefined> = {
  'perceivedAge:儿童': 'voiceLibrary.lib.identityTag.perceivedAge.child',
  'perceivedAge:少年': 'voiceLibrary.lib.identityTag.perceivedAge.teen',
  'perceivedAge:青年': 'voiceLibrary.lib.identityTag.perceivedAge.young',
  'perceivedAge:成熟': 'voiceLibrary.lib.identityTag.perceivedAge.mature',
  'perceivedAge:年长': 'voiceLibrary.lib.identityTag.perceivedAge.senior',
  'pitch:低沉': 'voiceLibrary.lib.identityTag.pitch.low',
  'pitch:均衡': 'voiceLibrary.lib.identityTag.pitch.balanced',
  'pitch:偏高': 'voiceLibrary.lib.identityTag.pitch.high',
  'texture:明亮': 'voiceLibrary.lib.identityTag.texture.bright',
  'texture:清澈': 'voiceLibrary.lib.identityTag.texture.clear',
  'texture:温润': 'voiceLibrary.lib.identityTag.texture.warm',
  'texture:清脆': 'voiceLibrary.lib.identityTag.texture.crisp',
  'texture:醇厚': 'voiceLibrary.lib.identityTag.texture.rich',
  'texture:沙感': 'voiceLibrary.lib.identityTag.texture.husky',
  'texture:颗粒感': 'voiceLibrary.lib.identityTag.texture.grainy',
  'texture:磁性': 'voiceLibrary.lib.identityTag.texture.resonant',
}

export const AGE_RANGE_CODES: Record<number, string | undefined> = {
  1: 'CHILDREN',
  2: 'YOUTH',
  3: 'MIDDLE_AND_THE_OLD',
}

export const EMOTION_CODES: Record<number, string | undefined> = {
  1: 'JOYFUL',
  2: 'HUMOROUS',
  3: 'EXCITED',
  4: 'OBJECTIVE',
  5: 'DYNAMIC',
  6: 'FRIENDLY_AND_WELCOMING',
  7: 'BLANDNESS',
  8: 'FRIENDLY_SUNSHINE',
  9: 'STEADINESS_CRITERION',
  10: 'EXPRESSIVENESS',
  11: 'CALM_AND_FORCEFUL',
  12: 'SOFT_AND_FULL',
  13: 'FRESH_PERSONALITY',
  14: 'TENDER_AND_SWEET',
  15: 'CORDIAL_AND_ENERGETIC',
  16: 'ATMOSPHERIC_MAGNETISM',
  17: 'MILD_MAGNETISM',
  18: 'CONFIDENT_AND_RELAXED',
  19: 'CONFIDENT_AND_POWERFUL',
  20: 'DEEP_AUTHORITY',
  21: 'PASSION_AND_VITALITY',
  22: 'STEADY_TEMPERAMENT',
  23: 'YONG_AND_AND_WELCOMING',
  24: 'FORMAL_AND_GENEROUS',
  25: 'FRESH_AND_ENERGETIC',
  26: 'SWEET_AND_GENTLE',
  27: 'STEADY_STRENGTH',
  28: 'STEADY_MAGNETISM',
}
