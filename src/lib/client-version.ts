/** What this build calls itself, to its users and to the server. */
export const CLIENT_VERSION = '1.0.0'
export const CLIENT_BUILD = '139'

export const formatVersionLabel = (): string => `v${CLIENT_VERSION}(${CLIENT_BUILD})`
