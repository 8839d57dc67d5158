/**
 * The version and digest of the built-in statement, as they travel with an acceptance. The service must hold the same.
 * They stand apart from the statement, so that the start doesn't load its text.
 */
export const aiConsentAcceptance = {
  version: 'ai.login.v1',
  sha256: '414de57c2bf0e1a94ff59145769ff06129ec5f38fdf5609ffa1fae24440bee37',
} as const
