/**
 * Holds the dub languages in one list, from which the type follows.
 */
export const DUB_LANGUAGES = ['mandarin', 'shanghai', 'cantonese', 'minnan', 'ningbo'] as const
export type DubLanguage = (typeof DUB_LANGUAGES)[number]
