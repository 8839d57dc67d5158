/** The host of all sample pictures and videos. It exists only in browsers that run the media worker. */
export const MEDIA_ORIGIN = 'https://media.tavlo.test'

export const KEPT_FILES = 'posed-phone-files'
export const KEPT_FOLDER = '/_doc/'
export const TEMPORARY_FOLDER = '/_tmp/'
