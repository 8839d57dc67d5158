/** The host of all sample pictures and videos. It exists only in browsers that run the media worker. */
export const MEDIA_ORIGIN = 'https://media.tavlo.test'

/** The machine that stitches videos together for a test. The media worker answers for it, too. */
export const STITCHING_ORIGIN = 'http://localhost:8017'

/** Legal documents must come over https, so the local ones are served where the pictures are. */
export const LEGAL_MANIFEST_URL = `${MEDIA_ORIGIN}/legal/mobile/manifest.json`

export const KEPT_FILES = 'posed-phone-files'
export const KEPT_FOLDER = '/_doc/'
export const TEMPORARY_FOLDER = '/_tmp/'
